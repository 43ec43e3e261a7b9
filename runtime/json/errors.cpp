/*
 * Composes the messages of the JSON exceptions from class name, detail and place. Since the bases
 * are virtual, each constructor has to initialise std::runtime_error itself, and those below
 * access_exception also pass it the path that path() returns. A new class that left either out
 * wouldn't compile, or would lose its text or path to a base's default constructor.
 */
#include "runtime/json/errors.h"

#include "runtime/json/reader.h"

// The most derived class makes the text of `what()`; the initialisers of its bases are skipped.
namespace yul::json::parser {

namespace {

std::string named(const char* name, const std::string& text) {
  return std::string("yul::json::parser::") + name + ": " + text;
}

std::string located(const char* name, const std::string& path, const std::string& detail = "") {
  // An empty path is the document itself: "at root". With detail "no number" and path ["a"] the
  // text is: no number at ["a"].
  return named(name, detail + (detail.empty() ? "at " : " at ") + (path.empty() ? "root" : path));
}

}  // namespace

exception::exception() : std::runtime_error("yul::json::parser::exception") {}
exception::exception(const std::string& text) : std::runtime_error(named("exception", text)) {}

access_exception::access_exception(const std::string& path)
    : std::runtime_error(located("access_exception", path)), path_(path) {}

// Also runs as the base of no_such_key and no_such_index, where the empty path here is skipped and
// theirs stays.
invalid_path::invalid_path()
    : std::runtime_error("yul::json::parser::invalid_path"), access_exception("") {}
invalid_path::invalid_path(const std::string& path)
    : std::runtime_error(located("invalid_path", path)), access_exception(path) {}

no_such_key::no_such_key(const std::string& path)
    : std::runtime_error(located("no_such_key", path)), access_exception(path) {}

no_such_index::no_such_index(const std::string& path)
    : std::runtime_error(located("no_such_index", path)), access_exception(path) {}

wrong_type::wrong_type(const std::string& detail, const Place& place)
    : std::runtime_error(located("wrong_type", place.path(), detail)),
      access_exception(place.path()) {}

null_value::null_value(const std::string& path)
    : std::runtime_error(located("null_value", path)), access_exception(path) {}

invalid_json::invalid_json(const std::string& text)
    : std::runtime_error(named("invalid_json", text)) {}

// invalid_json has no default constructor and must be named, though its own message is skipped.
incomplete_json::incomplete_json(const std::string& text, const char* resume)
    : std::runtime_error(named("incomplete_json", text)), invalid_json(text), resume_(resume) {}

}  // namespace yul::json::parser
