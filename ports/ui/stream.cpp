/*
 * Splits bytes into slices and passes each on as Base64 in a JSON message of its own, in order and
 * under the same id.
 */
#include "ports/ui/stream.h"

#include "ports/ui/message_sender.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/base64.h"

namespace kmx::kmxds {

bool Stream::send(const std::string& streamId, std::string_view bytes,
                  const std::function<void(const std::string& json)>& pass, bool markLast) {
  constexpr std::string_view frame = R"({"stream":{"id":"","value":"","last":true}})";
  const auto overhead = streamId.size() + frame.size();
  // Base64 makes 4 characters of 3 bytes. The comparison comes first because the unsigned
  // subtraction would wrap around for a long id.
  const auto sliceSize = overhead < maxMessageSize ? 3 * (maxMessageSize - overhead) / 4 : 0;
  if (!sliceSize) {
    YUL_LOG(2) << "kmx::kmxds::Stream: The streamId size=" << streamId.size()
               << " is too large to fit in a single TQP message; no stream will be sent";
    return false;
  }

  // Empty input still gives one message. The last slice may be shorter than sliceSize, and
  // remove_prefix must not go past the end.
  for (bool isLast = false; !isLast; bytes.remove_prefix(std::min(sliceSize, bytes.size()))) {
    isLast = bytes.size() <= sliceSize;
    std::string json;
    {
      yul::json::Object message(json);
      auto stream = message.addObject("stream");
      stream.add("id", streamId);
      // Raw quotes open and close the value, because encode appends straight to json.
      stream.addRaw("value", "\"");
      if (!yul::string::base64::encode(yul::string::base64::standard, json, bytes, 0, sliceSize)) {
        YUL_LOG(2) << "kmx::kmxds::Stream: base64 encoding failed: " << bytes.size() << " bytes";
        return false;
      }
      json += '"';
      if (markLast && isLast) stream.add("last", true);
    }
    pass(json);
  }
  return true;
}

}  // namespace kmx::kmxds
