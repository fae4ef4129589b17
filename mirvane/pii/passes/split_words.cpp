// See split_words.h.
#include "pii/passes/split_words.h"

#include <algorithm>
#include <utility>

#include "text/ascii.h"
#include "text/pattern.h"

namespace talvo::nn {
namespace {

constexpr std::string_view kTagName = "NUMBER_IN_WORD";
constexpr std::string_view kTag = "[NUMBER_IN_WORD]";
constexpr std::string_view kDigits = "9030907050903";  // if somebody says just this number, it is only hidden

bool LiesInWord(const PIIEntity& digits, std::string_view text) {
  constexpr std::string_view kEnds = " \t\n\v\f\r[]";
  const Span span = SpanOf(digits, text);
  const std::string_view before = text.substr(0, span.start), after = text.substr(span.end);
  return std::ranges::any_of(before.substr(before.find_last_of(kEnds) + 1), is_letter) ||
         std::ranges::any_of(after.substr(0, after.find_first_of(kEnds)), is_letter);
}

void ReplaceAll(std::string& text, std::string_view part, std::string_view by) {
  while (ReplaceFirst(text, part, by)) {
  }
}

}  // namespace

Entities MarkSplitWords(std::string_view text, Entities entities) {
  for (PIIEntity& entity : entities) {
    if (entity.source_ == "model" && UpperTag(entity) == "NUMBER" && LiesInWord(entity, text))
      entity.tag_ = kTagName;
  }
  return entities;
}

std::string WithWholeWords(std::string text, const std::function<std::string(std::string)>& pass) {
  ReplaceAll(text, kTag, kDigits);
  text = pass(std::move(text));
  ReplaceAll(text, kDigits, kTag);
  return text;
}

std::string HideSplitWords(std::string text) {
  static const Pattern& word = Pattern::Lasting(R"((?:\w[^\s\[\]]*)?\[NUMBER_IN_WORD\](?:[^\s\[\]]*\w)?)");
  return word.Replace(text, "[NUMBER]");
}

}  // namespace talvo::nn
