// See section.h.
#include "pii/rules/section.h"

#include <algorithm>
#include <limits>
#include <utility>

#include <nlohmann/json.hpp>

namespace talvo::nn {
namespace {

// Turns the values of a parsed JSON document into texts, numbers, sets and compiled patterns. A
// Section is just a pointer into that document, or to a shared empty object when Optional finds no
// key. Set builds on Texts, Texts on List and List on Optional, so they agree on missing keys and
// single values. Integers are read as doubles and clamped before the cast, which would be
// undefined out of range: 1e99 gives 2147483647.
std::int32_t ToInteger(double number) {
  using Limits = std::numeric_limits<std::int32_t>;
  return static_cast<std::int32_t>(std::clamp<double>(number, Limits::min(), Limits::max()));
}

}  // namespace

bool Section::Has(const char* key) const {
  // False for a value that is no object, so the tests below reach at() just for keys that exist.
  return value_->contains(key);
}

bool Section::HasObject(const char* key) const {
  return Has(key) && value_->at(key).is_object();
}

bool Section::HasArray(const char* key) const {
  return Has(key) && value_->at(key).is_array();
}

bool Section::HasText(const char* key, std::string_view text) const {
  return Has(key) && value_->at(key).is_string() && Text(key) == text;
}

Section Section::Required(const char* key) const {
  return Section(value_->at(key));
}

Section Section::Optional(const char* key) const {
  // Never freed, so a section that points to it stays valid until the program ends.
  static const auto* const empty = new nlohmann::json(nlohmann::json::value_t::object);
  // A value that is no object goes to Required and throws there, instead of passing for an object
  // without the key.
  return value_->is_object() && !Has(key) ? Section(*empty) : Required(key);
}

std::vector<std::string> Section::Keys() const {
  std::vector<std::string> keys;
  for (const auto& member : value_->get<nlohmann::json::object_t>()) keys.push_back(member.first);
  return keys;
}

std::string Section::AsText() const {
  return value_->get<std::string>();
}

// Asked for an int, the JSON library would take true and false as well.
std::int32_t Section::AsInteger() const {
  return ToInteger(value_->get<double>());
}

std::string Section::Text(const char* key, const std::string& absent) const {
  // The default covers a missing key alone; a null under the key throws.
  return value_->value(key, absent);
}

bool Section::Flag(const char* key, bool absent) const {
  return value_->value(key, absent);
}

void Section::Read(const char* key, std::int32_t& integer) const {
  integer = ToInteger(value_->value(key, static_cast<double>(integer)));
}

std::vector<Section> Section::List(const char* key) const {
  std::vector<Section> list;
  // The library iterates over a single value as one element and over null as none. The elements
  // are pointed to, not copied.
  for (const nlohmann::json& element : *Optional(key).value_) list.emplace_back(element);
  return list;
}

std::vector<std::string> Section::Texts(const char* key) const {
  std::vector<std::string> texts;
  for (const Section& element : List(key)) texts.push_back(element.AsText());
  return texts;
}

StringSet Section::Set(const char* key, std::string (*change)(std::string)) const {
  StringSet set;
  for (const std::string& text : Texts(key)) set.insert(change ? change(text) : text);
  return set;
}

Pattern Compile(std::string expression, CaseMode mode) {
  const bool knows_marker = mode == CaseMode::kMarkerRule || mode == CaseMode::kMarkerRemoval;
  // Cuts out the first marker wherever it stands, and case is then ignored for the whole pattern:
  // "a(?i)b" becomes "ab". A second marker would stay in and not compile.
  const bool marked = knows_marker && ReplaceFirst(expression, "(?i)", "");
  const bool ignore = marked || mode == CaseMode::kPlainIgnoring || mode == CaseMode::kMarkerRemoval;
  return Pattern(expression, ignore ? Pattern::Case::kIgnore : Pattern::Case::kDistinguish);
}

RegexRule CompileStripped(std::string expression, CaseMode mode) {
  StrippedPattern stripped = strip_lookbehinds(std::move(expression));
  return {.pattern = Compile(stripped.pattern, mode),
          .lb_type = stripped.lb_type,
          .lb_words = std::move(stripped.lb_words)};
}

std::optional<Pattern> CompileIfPresent(const Section& section, const char* key, CaseMode mode) {
  // A key that holds null counts as present, and Text throws.
  if (!section.Has(key)) return std::nullopt;
  return Compile(section.Text(key), mode);
}

std::vector<RegexRule> ReadRegexRules(const std::vector<Section>& list, CaseMode mode,
                                      const char* replacement_key) {
  std::vector<RegexRule> rules;
  for (const Section& element : list) {
    rules.push_back(CompileStripped(element.Text("pattern"), mode));
    rules.back().replacement = element.Text(replacement_key);
  }
  return rules;
}

}  // namespace talvo::nn
