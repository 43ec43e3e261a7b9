#include "runtime/json/reader.h"

#include "runtime/unbuilt.h"

namespace yul::json::parser {

#define LATER(name) \
  { unbuilt("yul::json::parser::" name); }
std::ostream& operator<<(std::ostream&, Kind::type) LATER("Kind");
std::ostream& operator<<(std::ostream&, const Place&) LATER("Place");
Place::Place(const Place& other) noexcept : tree_(other.tree_), cell_(other.cell_) {}
Place& Place::operator=(const Place&) noexcept = default;
Place::~Place() = default;
Place::Place(const Tree* tree, uint32_t cell) noexcept : tree_(tree), cell_(cell) {}
std::string Place::path() const LATER("Place::path");
void Place::write(std::string&) const LATER("Place::write");
Value::Value(std::string_view) : Place(nullptr, 0) LATER("Value");
Kind::type Value::kind() const LATER("Value::kind");
std::string_view Value::text() const LATER("Value::text");
template <Basic T>
T Value::as() const LATER("Value::as");
template <Basic T>
T Value::asFromString() const LATER("Value::asFromString");
#define READ(type)                       \
  template type Value::as<type>() const; \
  template type Value::asFromString<type>() const;
READ(bool)
READ(signed char)
READ(unsigned char)
READ(short)
READ(unsigned short)
READ(int)
READ(unsigned)
READ(long)
READ(unsigned long)
READ(long long)
READ(unsigned long long)
READ(float)
READ(double)
READ(long double)
template std::string Value::as<std::string>() const;
void Value::prv_throwNotConverted(const char*) const LATER("Value");
void Value::prv_extract(const std::string&, void*, void (*)(std::istream&, void*)) LATER("Value");
bool Node::isValue() const LATER("Node::isValue");
bool Node::isObject() const LATER("Node::isObject");
bool Node::isArray() const LATER("Node::isArray");
Value Node::asValue() const LATER("Node::asValue");
Object Node::asObject() const LATER("Node::asObject");
Array Node::asArray() const LATER("Node::asArray");
Node parse(std::string_view) LATER("parse");
Object::Object(std::string_view) : Place(nullptr, 0) LATER("Object");
Node Object::get(std::string_view) const LATER("Object::get");
std::optional<Node> Object::find(std::string_view) const LATER("Object::find");
Object::Iterator Object::begin() const LATER("Object::begin");
Object::Iterator Object::end() const LATER("Object::end");
std::size_t Object::size() const LATER("Object::size");
Object::Member Object::Iterator::operator*() const LATER("Object::Iterator");
Array::Array(std::string_view) : Place(nullptr, 0) LATER("Array");
Node Array::at(std::size_t) const LATER("Array::at");
Array::Iterator Array::begin() const LATER("Array::begin");
Array::Iterator Array::end() const LATER("Array::end");
std::size_t Array::size() const LATER("Array::size");
Node Array::Iterator::operator*() const LATER("Array::Iterator");

}  // namespace yul::json::parser
