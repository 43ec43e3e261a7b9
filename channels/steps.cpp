#include "channels/steps.h"

#include "protocol/name_table.h"

namespace kmx::channels {

std::optional<std::uint32_t> notFoundCode(const std::string& entity) try {
  return JsonReader(entity).get("code").asUint32();
} catch (const json_error& e) {
  YUL_LOG(2) << messengerName << ": Can't parse body of 404 Not Found response:" << e.what();
  return std::nullopt;
}

std::optional<std::uint32_t> forbiddenCode(const std::string& entity, int logLevel) try {
  return JsonReader(entity).getOptionalUint32("code");
} catch (const json_error& e) {
  YUL_LOG(logLevel) << messengerName << ": Can't parse body of 403 response:" << e.what();
  return std::nullopt;
}

const char* failureOf(const Response& response, const char* other) {
  return response.status == 401 ? "AuthorizationFailure" : other;
}

std::string channelIdOf(const JsonReader& object, const char* key) {
  return object.get(key).as<ChannelExternalUri>().value();
}

std::string uriOf(const std::string& channelId) { return ChannelExternalUri(channelId).text(); }

SendArgs replyTo(const UiRequest& request) {
  return {.destination = request.source, .cookie = request.body.getOptionalString("cookie")};
}

SendArgs at(const std::string& sequence, SendArgs args) {
  args.minId = args.maxId = sequence;
  return args;
}

SendArgs unbounded(SendArgs args) {
  args.minId = args.maxId = std::nullopt;
  return args;
}

void sendNone(kmxds::MessageSender& ui, kmxds::ListMessage::type kind, std::string_view listType,
              const SendArgs& args) {
  kmxds::sendList(ui, kind, listType, std::span<const Emittable>(), args);
}

void Skipping::log(const std::exception& error) const {
  YUL_LOG(level) << messengerName << before << error.what() << after;
}

void forEachObject(const JsonArray& elements, const std::function<void(const JsonReader&)>& take,
                   const Skippings& skippings) {
  for (const auto& element : elements) {
    try {
      take(element.asObject());
    } catch (const json_error& e) {
      skippings.unreadable.log(e);
    } catch (const db_error& e) {
      skippings.unloadable.log(e);
    } catch (const data::exception& e) {
      skippings.unreadable.log(e);
    }
  }
}

bool isSameId(const std::string& a, const std::string& b) { return core::equalsNoCase(a, b); }

std::optional<std::uint64_t> countOf(const JsonReader& object, const char* key) {
  const auto count = object.getOptionalInt64(key);
  return count ? std::optional(atLeastZero(*count)) : std::nullopt;
}

std::string inQuotes(const std::string& text) { return '"' + text + '"'; }

std::string sizeOf(const std::string& text) { return std::to_string(text.size()) + " bytes"; }

std::string sizeOf(const yul::json::parser::Place& value) { return sizeOf(printed(value)); }

}  // namespace kmx::channels
