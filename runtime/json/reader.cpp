/*
 * Implements the reader's values as places in a tree of cells. A document is read once, and its
 * tree then belongs jointly to the places that point into it, which are counted in the tree
 * itself. Objects and arrays find what they hold by walking cells: a key stands just before its
 * value, and next leads past a value with all its contents. Scalars keep their text; a typed read
 * checks the kind and then converts.
 */
#include "runtime/json/reader.h"

#include <boost/lexical_cast/try_lexical_convert.hpp>
#include <limits>
#include <memory>
#include <sstream>

#include "runtime/json/tree.h"
#include "runtime/json/writer.h"
#include "runtime/log/names.h"

namespace yul::json::parser {

namespace {

constexpr const char* badCast =
    "bad lexical cast: source type value could not be interpreted as target";

// Reads a whole document; the place that takes the tree owns it.
const Tree* readDocument(std::string_view text, const char* open = nullptr) {
  // requireMore has to come before the bracket test, which looks at the current character.
  Cursor cursor(text);
  cursor.skipSpace();
  cursor.requireMore();
  if (open && *cursor.current != *open) cursor.fail(std::string("expected '") + *open + "'");
  // The unique_ptr frees the tree if expectEnd finds text behind the value. Once released, the
  // tree must go straight to a Place, which counts itself as a user.
  auto tree = std::make_unique<Tree>(cursor, open != nullptr);
  cursor.expectEnd();
  return tree.release();
}

}  // namespace

std::ostream& operator<<(std::ostream& out, Kind::type kind) {
  return log::printName(out, kind,
                        {{Kind::String, "String"},
                         {Kind::Number, "Number"},
                         {Kind::Boolean, "Boolean"},
                         {Kind::Null, "Null"}});
}

// Places

Place::Place(const Tree* tree, uint32_t cell) noexcept : tree_(tree), cell_(cell) {
  ++tree_->users;
}
Place::Place(const Place& other) noexcept : Place(other.tree_, other.cell_) {}

Place::~Place() {
  // Each constructor counts its place in, so the last one to go brings the count to zero and frees
  // the document.
  if (--tree_->users == 0) delete tree_;
}

std::string Place::path() const { return tree_->path(cell_); }

void Place::write(std::string& output) const {
  switch ((*tree_)[cell_].type) {
    case Cell::Object: {
      // The writer adds the closing bracket when it is destroyed at the end of the block.
      json::Object writer(output);
      for (const auto& [key, value] : parser::Object(tree_, cell_)) writer.add(key, value);
      break;
    }
    case Cell::Array: {
      json::Array writer(output);
      for (const Node& element : parser::Array(tree_, cell_)) writer.add(element);
      break;
    }
    case Cell::String:
      // The tree holds a string unescaped, so quotes and escapes are added anew; the scalars below
      // are copied as they stood, so 1.0 stays 1.0.
      writeValue(output, tree_->text(cell_));
      break;
    default:
      output += tree_->text(cell_);
  }
}

std::ostream& operator<<(std::ostream& out, const Place& place) {
  std::string text;
  place.write(text);
  return out << text;
}

// Scalars

Value::Value(std::string_view text) : Value(parse(text).asValue()) {}

// The cast needs the scalar cell types to have the same numbers as Kind. Node::asValue refuses
// objects and arrays, which have no Kind.
Kind::type Value::kind() const { return static_cast<Kind::type>((*tree_)[cell_].type); }
std::string_view Value::text() const { return tree_->text(cell_); }

void Value::prv_expect(Kind::type expected) const {
  if (kind() == expected) return;
  // Null is told apart from a wrong kind, so a caller can catch null_value alone.
  if (kind() == Kind::Null) throw null_value(path());
  std::ostringstream detail;
  detail << "scalar type is " << kind();
  throw wrong_type(detail.str(), *this);
}

void Value::prv_throwNotConverted(const char* reason) const {
  std::ostringstream detail;
  detail << "can't convert " << kind() << " scalar \"" << text() << '"';
  if (*reason) detail << " (" << reason << ')';
  throw wrong_type(detail.str(), *this);
}

// Reads bytes as numbers, not as characters.
template <class T>
T Value::prv_convert() const {
  using Wide = std::conditional_t<sizeof(T) == 1,
                                  std::conditional_t<std::is_signed_v<T>, int16_t, uint16_t>, T>;
  const std::string_view text = this->text();
  // A lexical conversion to an unsigned type takes a minus and wraps around, so -1 would come out
  // as 4294967295 for uint32_t.
  if (std::is_unsigned_v<T> && text.starts_with('-')) prv_throwNotConverted("");
  Wide number;
  if (!boost::conversion::try_lexical_convert(text.data(), text.size(), number)) {
    prv_throwNotConverted(badCast);
  }
  if constexpr (sizeof(T) == 1) {
    // The number was read through a two-byte type. 300 cut to uint8_t is 44, which differs from
    // 300, so it is refused.
    if (static_cast<T>(number) != number) prv_throwNotConverted("");
  }
  return static_cast<T>(number);
}

template <Basic T>
T Value::as() const {
  if constexpr (std::same_as<T, std::string>) {
    prv_expect(Kind::String);
    return std::string(text());
  } else if constexpr (std::same_as<T, bool>) {
    prv_expect(Kind::Boolean);
    // A Boolean's token is either true or false, so the first letter decides.
    return text().starts_with('t');
  } else {
    prv_expect(Kind::Number);
    return prv_convert<T>();
  }
}

template <Basic T>
T Value::asFromString() const {
  prv_expect(Kind::String);
  if constexpr (std::same_as<T, bool>) {
    // A String may hold anything, so the whole text is compared; "True" and "1" are refused.
    if (text() != "true" && text() != "false") throw wrong_type("scalar type is String", *this);
    return text() == "true";
  } else {
    return prv_convert<T>();
  }
}

template std::string Value::as<std::string>() const;
// The templates are defined here, so other sources can link only against the types listed. The
// built-in names cover int64_t and its like whether they stand for long or long long.
#define READS(type)                      \
  template type Value::as<type>() const; \
  template type Value::asFromString<type>() const;
READS(bool)
READS(signed char)
READS(unsigned char)
READS(short)
READS(unsigned short)
READS(int)
READS(unsigned)
READS(long)
READS(unsigned long)
READS(long long)
READS(unsigned long long)
READS(float)
READS(double)
READS(long double)
#undef READS

void Value::prv_extract(const std::string& text, void* to, void (*read)(std::istream&, void*)) {
  std::istringstream in(text);
  read(in, to);
  // The failed state is tested first, because peek reports the end on a failed stream too.
  // Anything left over, even a blank, is refused; Value::as turns the exception into a wrong_type.
  if (!in || in.peek() != std::istream::traits_type::eof()) throw std::runtime_error(badCast);
}

// Nodes

bool Node::isObject() const { return (*tree_)[cell_].type == Cell::Object; }
bool Node::isArray() const { return (*tree_)[cell_].type == Cell::Array; }
bool Node::isValue() const { return !isObject() && !isArray(); }

Value Node::asValue() const {
  if (!isValue()) throw wrong_type("not a scalar", *this);
  return Value(tree_, cell_);
}

Object Node::asObject() const {
  if (!isObject()) throw wrong_type("not an object", *this);
  return Object(tree_, cell_);
}

Array Node::asArray() const {
  if (!isArray()) throw wrong_type("not an array", *this);
  return Array(tree_, cell_);
}

Node parse(std::string_view text) { return Node(readDocument(text)); }

// Objects and arrays

uint32_t nextCell(const Tree& tree, uint32_t cell) { return tree.next(cell); }

Object::Member::Member(const Tree* tree, uint32_t cell)
    : key(tree->text(cell)), value(tree, cell + 1) {}

Object::Object(std::string_view text) : Object(readDocument(text, "{")) {}

// Goes through the members in order, so the first of equal keys wins. For {"a":[2],"b":3} the
// cells are the object, a, the array, 2, b and 3: from a at cell 1, next of its value at 2 leads
// to 4, where b is found with its value at 5.
std::optional<Node> Object::find(std::string_view key) const {
  for (uint32_t cell = cell_ + 1; cell != tree_->next(cell_); cell = tree_->next(cell + 1)) {
    if (tree_->text(cell) == key) return Node(tree_, cell + 1);
  }
  return {};
}

Node Object::get(std::string_view key) const {
  if (auto node = find(key)) return *node;
  throw no_such_key(path() + "[\"" + std::string(key) + "\"]");
}

std::size_t Object::size() const { return (*tree_)[cell_].size; }
Iterator<Object::Member, 1> Object::begin() const { return {tree_, cell_ + 1}; }
// Iteration stops at the cell behind the object; for an empty one that equals begin.
Iterator<Object::Member, 1> Object::end() const { return {tree_, tree_->next(cell_)}; }

Array::Array(std::string_view text) : Array(readDocument(text, "[")) {}

Node Array::at(std::size_t index) const {
  // The range test comes before the cast, so an index of 4294967296 is refused rather than cut to
  // 0.
  if (index < size()) return Node(tree_, tree_->element(cell_, static_cast<uint32_t>(index)));
  throw no_such_index(path() + "[" + std::to_string(index) + "]");
}

std::size_t Array::size() const { return (*tree_)[cell_].size; }
Iterator<Node, 0> Array::begin() const { return {tree_, cell_ + 1}; }
Iterator<Node, 0> Array::end() const { return {tree_, tree_->next(cell_)}; }

}  // namespace yul::json::parser
