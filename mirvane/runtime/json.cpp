// See json.h.
#include "runtime/json.h"

#include <algorithm>
#include <cstdint>
#include <stdexcept>

#include <nlohmann/json.hpp>

namespace talvo::nn {
namespace {

// Whoever walks through a document recurses once per level.
constexpr int kDeepest = 64;

// How deep arrays and objects lie in one another. Text that is not JSON gives any number.
int Depth(std::string_view text) {
  int depth = 0;
  int deepest = 0;
  bool in_string = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (in_string) {
      if (c == '\\') ++i;
      if (c == '"') in_string = false;
    } else if (c == '"') {
      in_string = true;
    } else if (c == '[' || c == '{') {
      deepest = std::max(deepest, ++depth);
    } else if (c == ']' || c == '}') {
      --depth;
    }
  }
  return deepest;
}

}  // namespace

nlohmann::json ParseJson(std::string_view text) {
  if (text.size() > kLongestJson) throw std::runtime_error("JSON text is too long");
  if (Depth(text) > kDeepest) throw std::runtime_error("JSON is nested too deeply");
  return nlohmann::json::parse(text);
}

void ReadMember(const nlohmann::json& object, const char* name, std::string& field) {
  field = object.value(name, field);
}

// Asked for an int or a float, the JSON library would take true and false as well.
void ReadMember(const nlohmann::json& object, const char* name, int& field) {
  field = static_cast<int>(object.value(name, std::int64_t{field}));
}

void ReadMember(const nlohmann::json& object, const char* name, float& field) {
  field = static_cast<float>(object.value(name, double{field}));
}

}  // namespace talvo::nn
