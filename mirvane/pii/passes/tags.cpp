// See tags.h.
#include "pii/passes/tags.h"

namespace talvo::nn {

// Writes a name in square brackets and reads such names back; the pattern takes only capitals,
// digits and underscores, so "[name]" can be written but isn't found.
std::string Bracketed(std::string_view name) {
  return "[" + std::string(name) + "]";
}

const Pattern& TagPattern() {
  static const Pattern& tag = Pattern::Lasting(R"(\[([A-Z_0-9]+)\])");
  return tag;
}

std::vector<std::string> TagNames(std::string_view text, const Pattern& tag) {
  std::vector<std::string> names;
  for (const Pattern::Match& match : tag.FindAll(text)) names.emplace_back(match.Text(1));
  return names;
}

}  // namespace talvo::nn
