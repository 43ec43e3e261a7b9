#include "groups/core/requests/handle_request.h"

#include "groups/common/constants.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"

namespace kgx::core {

std::optional<data::Group> HandleRequest::group() const {
  return core.db.getGroupByUri(text("groupUri"));
}

std::string HandleRequest::shortened(std::string text, const char* what) const {
  if (text.size() > longestText) {
    YUL_LOG(2) << logName << "::" << name << ": "
               << "Found " << what << " that is too big, truncating. Size=" << text.size();
    yul::string::utf8::truncate(text, longestText);
  }
  return text;
}

}  // namespace kgx::core
