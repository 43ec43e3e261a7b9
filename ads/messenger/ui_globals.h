#pragma once

#include "ads/data/settings.h"

namespace kmxads::ads {

// An element of the list "global".
struct Global {
  Global(std::string_view name, bool value);
  Global(std::string_view name, std::int64_t value);
  Global(std::string_view name, std::uint32_t value) : Global(name, std::int64_t{value}) {}
  Global(std::string_view name, const std::string& value);

  void send(kmx::kmxds::MessageSender& ui) const;  // as a change

  std::string_view name;
  std::string element;
};

// Those that the user interface is shown of the settings.
std::vector<Global> globalsOf(const data::Settings& settings);
void sendChangedGlobals(kmx::kmxds::MessageSender& ui, const std::vector<Global>& before,
                        const std::vector<Global>& after);

}  // namespace kmxads::ads
