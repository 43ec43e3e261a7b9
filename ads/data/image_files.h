#pragma once

#include <string_view>

#include "ads/data/record.h"

// Names of images and of their folders come from the ad server and from the user interface.
namespace kmxads::data {

// Whether the name, joined to a folder's path, means something inside that very folder.
bool isPlainFileName(std::string_view name);

// A column in which early versions stored whole paths.
struct PathColumn {
  std::string_view record, label;  // for the log
  yul::db::Sql table, key, column;
  bool keepUrls;
};
// Cuts them to their file names, unless there is a file name already. Logs errors.
void cutToFileNames(AdsDb& db, const PathColumn& paths);

}  // namespace kmxads::data
