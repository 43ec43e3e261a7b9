#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>

#include "runtime/http/headers.h"

namespace yul::http {

// What came of a request. A transfer that failed has a result, status 0 and no entity.
struct Response {
  std::string entity;  // the body, unless it went to a file
  bool completed = false;
  int32_t result = 0;        // of libcurl: 0 success, 23 write error, 28 timeout …
  uint32_t status = 0;       // of HTTP
  Headers headers;           // when the options ask for them
  std::string effectiveUrl;  // the last one after redirects, when the options ask for it

  bool isTooLarge = false;  // the entity, for the limit in the options: the transfer has failed

  bool collectHeaders = false;
  bool entityToFile = false;
  bool lengthSeen = false;  // the announced length of the entity was looked at
  bool timeoutPhaseKnown = false;
  bool timedOutInNameLookup = false;

  // 200, and no page for people: a network that wants a login answers everything with one, and so
  // does a service under repair. For services that don't speak HTML or XML.
  bool isGood() const;
  // There was no answer, or one that says nothing of the thing itself.
  bool isLater() const {
    return status == 0 || status == 408 || status == 429 || status >= 500 ||
           (status == 200 && !isGood());
  }
  bool timedOut() const;
  const char* errorText() const;  // empty while the transfer runs
};

std::ostream& operator<<(std::ostream& out, const Response& response);  // never the entity

}  // namespace yul::http
