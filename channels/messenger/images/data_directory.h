#pragma once

#include <filesystem>

namespace kmx::db {
class MasterDb;
}

namespace kmx::channels {

// At start: makes the folder of the channels' images, with a folder for each record in it. Where an
// earlier version kept them elsewhere, that folder is moved there, or else removed. Logs failures.
void prepareDataDirectory(db::MasterDb& db, const std::filesystem::path& previous);

}  // namespace kmx::channels
