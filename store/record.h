#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/enumeration.h"
#include "protocol/uri.h"
#include "runtime/db/errors.h"
#include "runtime/pin/pin.h"
#include "store/sql.h"

// What the records of the master database have in common.
//
// A record is a plain value: its constructors load or create it and throw not_found when there is
// none, toJson writes its element for the user interface. Functions that answer whether they
// succeeded log a database error and go on; all others throw it. What takes more than one statement
// joins the open transaction, or is one of its own. Change sets are called Changes: a member that
// isn't set keeps its column. Stored enumerations write their numbers out: SQL texts and the files
// that are out there know them by these.
namespace yul::json {
class Object;
}
namespace yul::json::parser {
class Object;
class Node;
}  // namespace yul::json::parser
namespace yul::crypto {
class KpCrypto;
}
namespace yul::yul_im {
struct RecipientAddress;
}
namespace kmx::db {
class MasterDb;
}

namespace kmx::data {

using db::MasterDb;
using protocol::AppUri;
using protocol::ConversationUri;
using protocol::UserUri;
using yul::pin::Pin;
using JsonReader = yul::json::parser::Object;
using JsonWriter = yul::json::Object;

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("kmx::data::exception") {}
};

// A record that isn't stored.
struct not_found : virtual exception, virtual yul::db::db_error {
  explicit not_found(const std::string& text)
      : std::runtime_error("kmx::data::not_found: " + text) {}
};

// A request of the user interface for elements of a list.
struct ListRequest {
  MasterDb& db;
  std::optional<std::string> id = {};  // of the list, where a type has several
  std::string source = {};
  std::optional<std::string> cookie = {};
  const JsonReader* criteria = nullptr;  // of a request for matching elements
};

// Whom nothing refers to any more. The user interface knew him by his PIN too.
struct RemovedUser : UserUri {
  std::optional<Pin> pin;
};

// Since the epoch, in seconds.
std::int64_t now();
std::int64_t nowInMilliseconds();
std::int64_t certainNow();  // in seconds, for what is thrown away by its age

// Letters and digits that nobody can guess.
std::string randomText(const yul::crypto::KpCrypto& crypto, std::size_t length);

// Whether the body ran without a database error; the error is logged as record, text and error.
template <class Body>
bool succeeds(std::string_view record, const std::string& text, Body&& body, int logLevel = 2);
// The same, without a log line.
template <class Body>
bool succeeds(Body&& body);

// Enumerations print their values' names, and read them back from a stream or a JSON text.
using yul::yul_im::nameOf;

// The id in an element's member: a decimal number in a string.
std::int64_t idMember(const JsonReader& element, const char* key = "id");

namespace detail {
void logFailure(int level, std::string_view record, const std::string& text,
                const std::exception& error);
}  // namespace detail

template <class Body>
bool succeeds(std::string_view record, const std::string& text, Body&& body, int logLevel) {
  try {
    body();
    return true;
  } catch (const yul::db::db_error& e) {
    detail::logFailure(logLevel, record, text, e);
    return false;
  }
}

template <class Body>
bool succeeds(Body&& body) {
  try {
    body();
    return true;
  } catch (const yul::db::db_error&) {
    return false;
  }
}

}  // namespace kmx::data
