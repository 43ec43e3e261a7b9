#pragma once

#include <iosfwd>
#include <map>
#include <string>
#include <string_view>

namespace yul::http {

struct HeaderNameLess {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const;  // in any case
};

// Headers by name, whatever its case. Values lose the white space at both ends.
class Headers {
 public:
  using Map = std::map<std::string, std::string, HeaderNameLess>;

  std::string get(std::string_view name) const;  // empty when there is none
  // An empty value removes the header.
  void set(std::string_view name, std::string_view value);
  // A header that is there already gets a comma and the value; an empty one is ignored.
  void add(std::string_view name, std::string_view value);

  void clear() { map_.clear(); }
  bool empty() const { return map_.empty(); }
  Map::const_iterator begin() const { return map_.begin(); }
  Map::const_iterator end() const { return map_.end(); }

 private:
  Map map_;
};

std::ostream& operator<<(std::ostream& out, const Headers& headers);  // a line for each

}  // namespace yul::http
