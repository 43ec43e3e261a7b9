#pragma once

#include <functional>
#include <string_view>

namespace yul::json::parser {
class Array;
class Object;
}  // namespace yul::json::parser

namespace kmx::kmxds {

// Has each element that a request names looked up. What isn't there, or can't be read, is logged
// under the name and left out.
void lookUp(std::string_view logName, const yul::json::parser::Array& elements,
            const std::function<void(const yul::json::parser::Object& element)>& load);

}  // namespace kmx::kmxds
