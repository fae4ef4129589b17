// Reads, writes and orders semantic versions.
#include "utils/text/version.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <optional>
#include <tuple>
#include <vector>

namespace talvo_sdk::text {
namespace {

constexpr std::string_view kDigits = "0123456789";
constexpr std::string_view kIdentifierCharacters =
    "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-";

// Gives one part more than there are dots, empty ones included: "1..3" becomes "1", "", "3", and
// an empty text one empty part. The parser relies on this to refuse empty identifiers.
std::vector<std::string_view> split_at_dots(std::string_view text) {
  std::vector<std::string_view> parts;
  for (std::size_t dot; (dot = text.find('.')) != std::string_view::npos; text.remove_prefix(dot + 1)) {
    parts.push_back(text.substr(0, dot));
  }
  parts.push_back(text);
  return parts;
}

// Removes the first `mark` and all behind it from `text` and returns what stood behind it.
std::optional<std::string_view> cut_at(char mark, std::string_view& text) {
  const std::size_t position = text.find(mark);
  if (position == std::string_view::npos) return std::nullopt;
  const std::string_view behind = text.substr(position + 1);
  text = text.substr(0, position);
  return behind;
}

// Also true for an empty text. Parsing rules that out separately, while the ordering uses it to
// put missing build metadata before any other.
bool is_number(std::string_view text) {
  return text.find_first_not_of(kDigits) == std::string_view::npos;
}

bool has_leading_zero(std::string_view number) {
  return number.size() > 1 && number.starts_with('0');
}

bool is_identifier(std::string_view text) {
  return !text.empty() && text.find_first_not_of(kIdentifierCharacters) == std::string_view::npos;
}

bool is_pre_release_identifier(std::string_view text) {
  return is_identifier(text) && !(is_number(text) && has_leading_zero(text));
}

bool read_number(std::string_view text, std::uint64_t& number) {
  const char* end = text.data() + text.size();
  // An empty text, a sign or a number beyond 64 bits gives an error; comparing `stop` with `end`
  // refuses trailing characters, as in "3 ".
  const auto [stop, error] = std::from_chars(text.data(), end, number);
  return error == std::errc() && stop == end && !has_leading_zero(text);
}

std::strong_ordering compare_identifiers(std::string_view left, std::string_view right) {
  // Numbers come before words. The operands are swapped because false orders before true.
  if (is_number(left) != is_number(right)) return is_number(right) <=> is_number(left);
  if (!is_number(left)) return left <=> right;
  // Numbers of any length. Zeros in front, which build metadata may have, only break a tie.
  const auto rank = [](std::string_view number) {
    // Without zeros in front, the longer number is the larger, and equal lengths compare digit by
    // digit: "2" is before "10", and "1" before "01" by the last member. The minimum covers a text
    // of zeros only, where nothing else is found.
    const std::string_view value = number.substr(std::min(number.find_first_not_of('0'), number.size()));
    return std::tuple(value.size(), value, number.size());
  };
  return rank(left) <=> rank(right);
}

std::strong_ordering compare_lists(std::string_view left, std::string_view right) {
  const auto a = split_at_dots(left);
  const auto b = split_at_dots(right);
  // When one list begins with the whole of the other, the shorter comes first: "alpha" before
  // "alpha.1".
  return std::lexicographical_compare_three_way(a.begin(), a.end(), b.begin(), b.end(), compare_identifiers);
}

}  // namespace

Expected<Version, std::string> Version::parse(std::string_view text) {
  const Unexpected<std::string> failure("not a semantic version");
  // "+" has to be cut first, since build metadata may contain "-": "2.0.1+b-1" has no pre-release.
  // Only the first "-" then separates, so "beta.1-x" stays whole.
  const auto build = cut_at('+', text);
  const auto pre_release = cut_at('-', text);
  const auto numbers = split_at_dots(text);

  Version version;
  // The count is checked before the parts are indexed.
  if (numbers.size() != 3 || !read_number(numbers[0], version.major) ||
      !read_number(numbers[1], version.minor) || !read_number(numbers[2], version.patch)) {
    return failure;
  }
  // A mark with nothing behind it, as in "1.2.3-", is present but empty and fails here. That is
  // why an empty member can mean "none" below.
  if (pre_release && !std::ranges::all_of(split_at_dots(*pre_release), is_pre_release_identifier))
    return failure;
  if (build && !std::ranges::all_of(split_at_dots(*build), is_identifier)) return failure;
  version.pre_release = pre_release.value_or("");
  version.build = build.value_or("");
  return version;
}

std::string Version::to_string() const {
  return fmt::format("{}.{}.{}{}{}{}{}", major, minor, patch, pre_release.empty() ? "" : "-", pre_release,
                     build.empty() ? "" : "+", build);
}

std::strong_ordering Version::operator<=>(const Version& other) const {
  if (const auto order = std::tie(major, minor, patch) <=> std::tie(other.major, other.minor, other.patch);
      order != 0) {
    return order;
  }
  // Exactly one side is a release here. Its empty pre-release gives true, which orders after
  // false, so 1.0.0 follows 1.0.0-beta.
  if (pre_release.empty() != other.pre_release.empty())
    return pre_release.empty() <=> other.pre_release.empty();
  if (const auto order = compare_lists(pre_release, other.pre_release); order != 0) return order;
  return compare_lists(build, other.build);
}

}  // namespace talvo_sdk::text
