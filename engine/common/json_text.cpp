// The JSON library does the escaping.
#include "common/json_text.h"

#include <nlohmann/json.hpp>

namespace talvo {

std::string Quoted(const std::string& text) {
  return nlohmann::json(text).dump(-1, ' ', false, nlohmann::json::error_handler_t::replace);
}

}  // namespace talvo
