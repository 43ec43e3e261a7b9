/*
 * Calls `load` for each element in turn and handles its failures by exception type, so that one
 * bad element doesn't keep the rest from being looked up. Exceptions of other types leave the loop
 * and end the lookup.
 */
#include "ports/ui/element_keys.h"

#include "runtime/json/errors.h"
#include "runtime/json/logged_json.h"
#include "runtime/log/log.h"
#include "store/record.h"

namespace kmx::kmxds {

namespace parser = yul::json::parser;
using yul::json::loggedJson;

void lookUp(std::string_view logName, const parser::Array& elements,
            const std::function<void(const parser::Object& element)>& load) {
  // Filled at the first parser error and kept for later ones, so the whole array is turned into
  // text at most once.
  std::string array;
  for (const auto& element : elements) {
    try {
      // The conversion stands inside the try, so that an element that is no object is skipped too.
      load(element.asObject());
    } catch (const data::not_found&) {
      YUL_LOG(5) << logName << ": Object not found; ignoring JSON object=" << loggedJson(element);
    } catch (const yul::db::db_error& error) {
      YUL_LOG(3) << logName
                 << ": Failed to construct data object from JSON object: " << error.what()
                 << "; ignoring JSON object=" << loggedJson(element);
    } catch (const parser::exception& error) {
      // Cut, or a long request of bad elements would be logged in its length squared.
      if (array.empty()) array = loggedJson(elements).substr(0, 1000);
      YUL_LOG(3) << logName
                 << ": Failed to interpret JSON array element as Object: " << error.what()
                 << "; ignoring JSON array element=" << loggedJson(element)
                 << " from array=" << array;
    }
  }
}

}  // namespace kmx::kmxds
