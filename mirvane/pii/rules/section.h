// One value of a rules document, and the ways in which its keys are read.
//
//   const Section numbers = document.Required("number_rules");
//   numbers.Read("min_digits", min_digits);  // stays as it is without the key
//   for (const Section& rule : numbers.List("rules")) tags.push_back(rule.Text("tag"));
//
// A missing required key or a value of the wrong type throws the JSON library's error; so does reading a key
// of what is no object. The document must outlive its sections.
#pragma once

#include <cstdint>
#include <exception>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <nlohmann/json_fwd.hpp>

#include "pii/rules/rules.h"
#include "runtime/log.h"

namespace talvo::nn {

class Section {
 public:
  explicit Section(const nlohmann::json& value) : value_(&value) {}

  // These tests never throw.
  bool Has(const char* key) const;
  bool HasObject(const char* key) const;
  bool HasArray(const char* key) const;
  bool HasText(const char* key, std::string_view text) const;

  Section Required(const char* key) const;
  // An empty object without the key.
  Section Optional(const char* key) const;
  // In ascending order.
  std::vector<std::string> Keys() const;

  std::string AsText() const;
  // A fraction is cut off, and what is too large becomes the largest.
  std::int32_t AsInteger() const;

  std::string Text(const char* key) const { return Required(key).AsText(); }
  std::string Text(const char* key, const std::string& absent) const;
  bool Flag(const char* key, bool absent) const;
  void Read(const char* key, std::string& text) const { text = Text(key, text); }
  void Read(const char* key, bool& flag) const { flag = Flag(key, flag); }
  void Read(const char* key, std::int32_t& integer) const;

  // The elements of an array or the values of an object. A single value is a list of one; null and a missing
  // key are an empty list.
  std::vector<Section> List(const char* key) const;
  std::vector<std::string> Texts(const char* key) const;
  // The texts as they are written, or each changed by to_upper or to_lower.
  StringSet Set(const char* key, std::string (*change)(std::string) = nullptr) const;

 private:
  const nlohmann::json* value_;
};

// What becomes of letter case, and of the marker "(?i)" that asks to ignore it. A marker that is left in
// doesn't compile.
enum class CaseMode {
  kPlain,          // distinguished
  kPlainIgnoring,  // ignored
  kMarkerRule,     // ignored if there is a marker; the marker is removed
  kMarkerRemoval,  // ignored; a marker is removed
};

Pattern Compile(std::string expression, CaseMode mode);
// For an expression that may have look-behinds.
RegexRule CompileStripped(std::string expression, CaseMode mode);
// The pattern under a key that may be missing.
std::optional<Pattern> CompileIfPresent(const Section& section, const char* key, CaseMode mode);
// A list of objects, each with a "pattern" that may have look-behinds and with its replacement under that
// key.
std::vector<RegexRule> ReadRegexRules(const std::vector<Section>& list, CaseMode mode,
                                      const char* replacement_key);

// Reads a section that may be missing.
template <typename Rule>
std::optional<Rule> ReadIfPresent(const Section& parent, const char* key, Rule (*read)(const Section&)) {
  if (!parent.Has(key)) return std::nullopt;
  return read(parent.Required(key));
}

// Reads a section whose faults don't end the load. It counts only when it is an object.
template <typename Rule>
std::optional<Rule> ReadGuarded(const Section& parent, const char* key, Rule (*read)(const Section&)) {
  if (!parent.HasObject(key)) return std::nullopt;
  try {
    return read(parent.Required(key));
  } catch (const std::exception& error) {
    LogWarning("PIIPostProcessor: failed to load {}: {}", key, error.what());
    return std::nullopt;
  }
}

// The same for one with the switch "enabled". A switch of the wrong type does end the load.
template <typename Rule>
std::optional<Rule> ReadGuardedIfEnabled(const Section& parent, const char* key,
                                         Rule (*read)(const Section&)) {
  if (!parent.HasObject(key) || !parent.Required(key).Flag("enabled", true)) return std::nullopt;
  return ReadGuarded(parent, key, read);
}

}  // namespace talvo::nn
