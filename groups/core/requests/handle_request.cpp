#include "groups/core/requests/handle_request.h"

#include "groups/common/constants.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"

namespace kgx::core {

std::optional<data::Group> HandleRequest::group() const {
  return core.db.getGroupByUri(text("groupUri"));
}

std::optional<std::string> HandleRequest::ifWritten(std::string_view key) const {
  auto text = body.getOptionalString(key);
  if (text) text = shortened(std::move(*text), key);
  return text;
}

std::string HandleRequest::shortened(std::string text, std::string_view what) const {
  if (text.size() > longestText) {
    YUL_LOG(2) << logName << "::" << name << ": "
               << "Found " << what << " that is too big, truncating. Size=" << text.size();
    yul::string::utf8::truncate(text, longestText);
  }
  return text;
}

}  // namespace kgx::core
