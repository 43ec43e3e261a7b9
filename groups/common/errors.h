#pragma once

#include <stdexcept>
#include <string>

#include "runtime/db/errors.h"

// What the groups engine throws.
namespace kgx::utils {

struct kgx_error : virtual std::runtime_error {
  kgx_error() : std::runtime_error("kgx::utils::kgx_error") {}
};

// A group operation can't go on.
struct group_error : virtual kgx_error {
  explicit group_error(const std::string& text)
      : std::runtime_error("kgx::utils::group_error: " + text) {}
};

// The groups engine can't start.
struct fatal_startup_error : virtual kgx_error {
  explicit fatal_startup_error(const std::string& text)
      : std::runtime_error("kgx::utils::fatal_startup_error: " + text) {}
};

struct invalid_uri : virtual kgx_error {
  invalid_uri(const std::string& uri, const std::string& reason)
      : std::runtime_error("kgx::utils::invalid_uri: " + uri + ": " + reason) {}
};

// Bytes that aren't what they should be; all that reading a DataBuffer throws.
struct io_error : virtual kgx_error {
  io_error() : std::runtime_error("kgx::utils::io_error") {}
};

struct eof_error : virtual io_error {
  explicit eof_error(const std::string& text)
      : std::runtime_error("kgx::utils::eof_error: " + text) {}
};

struct serialization_error : virtual io_error {
  explicit serialization_error(const std::string& text)
      : std::runtime_error("kgx::utils::serialization_error: " + text) {}
};

// Stored data that can't be read. Handlers of database errors catch these, too.
struct data_error : virtual yul::db::db_error {
  explicit data_error(const std::string& text)
      : std::runtime_error("kgx::utils::data_error: " + text) {}
};

struct corrupt_record_error : virtual yul::db::db_error {
  explicit corrupt_record_error(const std::string& text)
      : std::runtime_error("kgx::utils::corrupt_record_error: " + text) {}
};

}  // namespace kgx::utils
