/*
 * Turns settings into JSON elements for the user interface and sends those that have changed. A
 * Global writes its JSON when it is built, so two of them can be compared by their text alone. To
 * announce a change of settings, take globalsOf before and after it and hand both lists to
 * sendChangedGlobals.
 */
#include "ads/messenger/ui_globals.h"

#include "ports/ui/message_sender.h"
#include "runtime/json/writer.h"

namespace kmxads::ads {

// A plain string literal as value would land here, because a pointer converts to bool in
// preference to std::string.
Global::Global(std::string_view name, bool value) : name(name) {
  JsonWriter(element).add("name", name).add("value", value);
}

Global::Global(std::string_view name, std::int64_t value) : name(name) {
  JsonWriter(element).add("name", name).addNumber("value", value);
}

Global::Global(std::string_view name, const std::string& value) : name(name) {
  JsonWriter(element).add("name", name).add("value", value);
}

void Global::send(kmx::kmxds::MessageSender& ui) const { ui.sendGlobal(name, element); }

std::vector<Global> globalsOf(const data::Settings& settings) {
  // Durations count milliseconds, and the division drops the rest: 90999 becomes 90. viewThreshold
  // below goes out undivided.
  const auto seconds = [](Duration duration) { return std::int64_t{duration.count() / 1000}; };
  // The names are literals, so the views of them stay valid. Number and order of the entries don't
  // depend on the settings, which sendChangedGlobals relies on.
  return {
      {"adsEnabled", settings.isEnabledGlobal()},
      {"postFrequency", settings->postFrequency},
      {"viewThreshold", std::int64_t{settings->viewThreshold.count()}},
      {"enablePostAdPrefetch", settings->enablePostAdPrefetch},
      {"scrollEnabled", settings->scrollEnabled},
      {"scrollBatchSize", settings->scrollBatchSize},
      {"scrollFrequency", settings->scrollFrequency},
      {"scrollOpenSpaceFetchThreshold", settings->scrollOpenSpaceFetchThreshold},
      {"scrollUnrenderedFetchThreshold", settings->scrollUnrenderedFetchThreshold},
      {"featuredChannelsFeedEnabled", settings->featuredChannelsFeedEnabled},
      {"featuredChannelsFeedIndex", settings->featuredChannelsFeedIndex},
      {"featuredChannelsFeedHighActivityTimeFreq",
       seconds(settings->featuredChannelsFeedHighActivityTimeFreq)},
      {"featuredChannelsFeedHighActivityFreq", settings->featuredChannelsFeedHighActivityFreq},
      {"featuredChannelsFeedLowActivityTimeFreq",
       seconds(settings->featuredChannelsFeedLowActivityTimeFreq)},
      {"enableChatListAds", settings->enableChatListAds},
      {"enableInChatAds", settings->enableInChatAds},
      {"inChatAdFreq", seconds(settings->inChatAdFreq)},
      {"adUISettings", settings->uiSettings.value_or("{}")},
  };
}

void sendChangedGlobals(kmx::kmxds::MessageSender& ui, const std::vector<Global>& before,
                        const std::vector<Global>& after) {
  // Pairs entries by position, so before needs at least as many as after, in the same order.
  for (std::size_t i = 0; i < after.size(); ++i) {
    if (after[i].element != before[i].element) after[i].send(ui);
  }
}

}  // namespace kmxads::ads
