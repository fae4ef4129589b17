// See json.h.
#include "runtime/json.h"

#include <stdexcept>

#include <nlohmann/json.hpp>

namespace talvo::nn {
namespace {

// Whoever walks through a document recurses once per level.
constexpr int kDeepest = 64;
// A document in memory takes many times the room of its text.
constexpr std::size_t kLongest = 16 << 20;

}  // namespace

nlohmann::json ParseJson(std::string_view text) {
  if (text.size() > kLongest) throw std::runtime_error("JSON text is too long");
  using Event = nlohmann::json::parse_event_t;
  return nlohmann::json::parse(text, [](int depth, Event event, const nlohmann::json&) {
    const bool opens = event == Event::array_start || event == Event::object_start;
    if (opens && depth >= kDeepest) throw std::runtime_error("JSON is nested too deeply");
    return true;
  });
}

}  // namespace talvo::nn
