// Reads the directives of the filter and finds the one for a target.
#include "utils/log/filter.h"

#include <algorithm>
#include <array>
#include <optional>

#include "utils/text/unicode.h"

namespace talvo_sdk::logging {
namespace {

std::optional<Level> parse_level(std::string_view text) {
  constexpr std::array<std::string_view, 6> kNames = {"trace", "debug", "info", "warn", "error", "off"};
  const auto name = std::ranges::find(kNames, text::to_lower(text));
  if (name == kNames.end()) return std::nullopt;
  return static_cast<Level>(name - kNames.begin());
}

}  // namespace

Filter::Filter(std::string_view directives) {
  for (std::size_t begin = 0, end = 0; end != std::string_view::npos; begin = end + 1) {
    end = directives.find(',', begin);
    const std::string directive = text::trim(directives.substr(begin, end - begin));
    const std::size_t equals = directive.find('=');
    const bool has_prefix = equals != std::string::npos;
    const auto level = parse_level(has_prefix ? directive.substr(equals + 1) : directive);
    if (!level || equals == 0) {
      directives_ = {{"", Level::Info}};
      return;
    }
    directives_.push_back({has_prefix ? directive.substr(0, equals) : "", *level});
  }
}

Level Filter::least(std::string_view target) const {
  const Directive* best = nullptr;
  for (const Directive& directive : directives_) {
    if (!target.starts_with(directive.prefix)) continue;
    if (!best || directive.prefix.size() >= best->prefix.size()) best = &directive;
  }
  return best ? best->least : Level::Off;
}

}  // namespace talvo_sdk::logging
