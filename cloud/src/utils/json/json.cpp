// Reads one whole text into a value of a type known only by its table of functions.
#include "utils/json/json.h"

namespace talvo_sdk::json {

std::optional<Error> read(std::string_view text, const Type& type, void* value) {
  Document document(text);
  if (!document.error()) type.read(document.root(), value);
  return document.error();
}

Any parse_written(std::string_view text) {
  return Any::parse(text);
}

}  // namespace talvo_sdk::json
