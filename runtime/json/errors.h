#pragma once

#include <stdexcept>
#include <string>

// What the JSON reader throws, with texts that are fit for a log. `exception` covers all of it,
// `access_exception` a document that parses but doesn't hold what was asked for.
namespace yul::json::parser {

class Place;

class exception : public virtual std::runtime_error {
 public:
  exception();
  explicit exception(const std::string& text);
};

// Carries the place in the document, such as ["members"][2]["name"].
class access_exception : public virtual exception {
 public:
  explicit access_exception(const std::string& path);
  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

class invalid_path : public virtual access_exception {
 public:
  invalid_path();
  explicit invalid_path(const std::string& path);
};

class no_such_key : public virtual invalid_path {
 public:
  explicit no_such_key(const std::string& path);
};

class no_such_index : public virtual invalid_path {
 public:
  explicit no_such_index(const std::string& path);
};

// The value is of another kind, or its text doesn't convert to what was asked for.
class wrong_type : public virtual access_exception {
 public:
  wrong_type(const std::string& detail, const Place& place);
};

class null_value : public virtual access_exception {
 public:
  explicit null_value(const std::string& path);
};

class invalid_json : public virtual exception {
 public:
  explicit invalid_json(const std::string& text);
};

// The text ended too early.
class incomplete_json : public virtual invalid_json {
 public:
  incomplete_json(const std::string& text, const char* resume);

  // Where in the text to start again when more of it has arrived; null when that can't help, as for
  // the number in [1.,2].
  const char* resume() const { return resume_; }
  void setResume(const char* position) { resume_ = position; }

 private:
  const char* resume_;
};

}  // namespace yul::json::parser
