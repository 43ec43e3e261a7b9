/*
 * Judges a response by its status, result and first visible character, and words it for the log.
 */
#include "runtime/http/response.h"

#include <curl/curl.h>

#include <ostream>

namespace yul::http {

bool Response::isGood() const {
  // "\n <html>" is no good answer, but an empty or blank entity with status 200 is.
  const auto start = entity.find_first_not_of(" \t\r\n");
  return status == 200 && (start == entity.npos || entity[start] != '<');
}

bool Response::timedOut() const { return completed && result == CURLE_OPERATION_TIMEDOUT; }

const char* Response::errorText() const {
  if (!completed) return "";
  // Without a known phase a timeout gets libcurl's general text.
  if (timedOut() && timeoutPhaseKnown) {
    return timedOutInNameLookup ? "Timeout was reached; DNS lookup"
                                : "Timeout was reached; HTTP request";
  }
  return curl_easy_strerror(static_cast<CURLcode>(result));
}

std::ostream& operator<<(std::ostream& out, const Response& response) {
  out << "yul::http::Response[" << &response << ' ';
  if (!response.completed) {
    out << "progressing";
  } else if (response.status) {
    // A status of 0 means no answer, so the result explains it below.
    out << response.status;
    if (!response.entityToFile) out << " size=" << response.entity.size();
  } else {
    out << response.errorText() << " (" << response.result << ')';
  }
  return out << ']';
}

}  // namespace yul::http
