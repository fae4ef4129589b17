// Rules documents for tests: the required keys, and what a test adds to them.
#pragma once

#include <string>

#include <nlohmann/json.hpp>

namespace talvo::nn {

// `changes` are members of a JSON object, without its braces. They are merged in; null removes a key.
inline std::string TestDocument(const std::string& changes = "") {
  nlohmann::json document = nlohmann::json::parse(R"~({
      "cleanup_rules": {"adjacent_collapse": {"pattern": "\\[[A-Z_]+\\](?:\\.\\[[A-Z_]+\\])+"}},
      "date_rules": {},
      "number_rules": {"dollar_amount_pattern": "\\d+", "standalone_number": {"pattern": "(?<!\\w)\\d{4,}"}},
      "context_aware": {},
      "spelled_pii": {"connector": "as\\s+in\\s+", "patterns": {
          "P2_comma_letters": {"pattern": "(?<!\\w)((?:\\w+,\\s*)+\\w\\b)"},
          "P3_spaced_letters": {"pattern": "(?<!\\w)((?:[A-Z]\\s+)+[A-Z])\\b"},
          "P4_single_phonetic": {"pattern": "(?<!\\w)([A-Z]) as in (\\w+)"}}}})~");
  document.merge_patch(nlohmann::json::parse("{" + changes + "}"));
  return document.dump();
}

}  // namespace talvo::nn
