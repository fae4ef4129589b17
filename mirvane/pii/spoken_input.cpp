// normalize_pii_input: a transcript has digits, symbols and passwords as they were spoken. The network and
// the rules know them as they are written.
#include <algorithm>
#include <array>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "mirvane/mirvane.h"
#include "pii/rules/words.h"
#include "text/ascii.h"
#include "text/pattern.h"

namespace talvo::nn {
namespace {

constexpr Pattern::Case kAnyCase = Pattern::Case::kIgnore;

// ---- Abbreviations ---------------------------------------------------------------------------------------

std::string pass_id_comma(std::string_view text) {
  static const Pattern& spelled_id = Pattern::Lasting(R"(\bI,\s*D\b)", kAnyCase);
  return spelled_id.Replace(text, "ID");
}

// Punctuation models give these a capital as if they were names.
std::string pass_acronym_uppercase(std::string_view text) {
  static const Pattern& acronym =
      Pattern::Lasting(R"(\b(Otp|Cvv|Cvc|Ssn|Pin|Sms|Atm|Dob|Iban|Bic|Url|Id)\b)");
  return acronym.ReplaceEach(text,
                             [](const Pattern::Match& match) { return to_upper(std::string(match.Text())); });
}

// ---- Passwords -------------------------------------------------------------------------------------------

constexpr const char* kCredKeywords =
    R"(secret\s+code|secret\s+word|security\s+key|access\s+code|code\s+word|login\s+credentials|pass\s+key|)"
    "password|passcode|passphrase|username";

bool MentionsCredentials(std::string_view text) {
  static const Pattern& kCredTriggerRe =
      Pattern::Lasting(fmt::format(R"(\b(?:{})\b)", kCredKeywords), kAnyCase);
  return kCredTriggerRe.Find(text).has_value();
}

// "a pound 1" becomes "a#1".
std::string spoken_symbol_sub(std::string_view text) {
  static const Pattern& kSpokenSymRe =
      Pattern::Lasting(R"(([A-Za-z0-9])\s+(pound|plus|star|asterisk)\s+([A-Za-z0-9]))", kAnyCase);
  return kSpokenSymRe.ReplaceEach(text, [](const Pattern::Match& match) {
    const std::string word = to_lower(std::string(match.Text(2)));
    return match.Format(word == "pound" ? "$1#$3" : word == "plus" ? "$1+$3" : "$1*$3");
  });
}

// Closes the gaps in the three words that follow "the password is", as far as they are of the same turn: a
// marker ends it.
std::string pass_password_intro(std::string_view text) {
  constexpr const char* verbs =
      R"(is|was|now\s+is|to|and\s+it\s+is\s+now|has\s+been\s+(?:set|changed|updated)\s+to)";
  static const Pattern& kIntroRe = Pattern::Lasting(
      fmt::format(R"((\b(?:{})\s+(?:{})\s+)((?!\[)\S+(?:\s+(?!\[)\S+){{0,2}}))", kCredKeywords, verbs),
      kAnyCase);
  static const Pattern& kAtRe = Pattern::Lasting(R"(([A-Za-z0-9])\s+at\s+([A-Za-z0-9]))", kAnyCase);
  static const Pattern& kSymCollapseRe = Pattern::Lasting(R"(\s*([_@#\-/!])\s*)");
  static const Pattern& kWordDigitRe = Pattern::Lasting(R"(^([A-Za-z]+)\s+(\d+))");
  return kIntroRe.ReplaceEach(text, [](const Pattern::Match& match) {
    const std::string value = kSymCollapseRe.Replace(kAtRe.Replace(match.Text(2), "$1@$2"), "$1");
    return std::string(match.Text(1)) + kWordDigitRe.Replace(value, "$1$2");
  });
}

// "Plus" and "at the rate" are symbols only where the talk is of credentials.
std::string WriteCredentials(std::string text) {
  static const Pattern& kAtTheRateRe = Pattern::Lasting(R"(\bat\s+the\s+rate\s*[,.]?\s*)", kAnyCase);
  static const Pattern& kAtCollapseRe = Pattern::Lasting(R"(\s*@\s*)");
  if (MentionsCredentials(text)) text = spoken_symbol_sub(kAtTheRateRe.Replace(text, "@"));
  text = pass_password_intro(text);
  return MentionsCredentials(text) ? kAtCollapseRe.Replace(text, "@") : text;
}

// ---- Digits ----------------------------------------------------------------------------------------------

constexpr const char* kDigitAlt = R"(zero|one|two|three|four|five|six|seven|eight|nine|\d+)";
constexpr std::array<std::string_view, 10> kDigitWords = {"zero", "one", "two",   "three", "four",
                                                          "five", "six", "seven", "eight", "nine"};
// Spoken digits belong together when at most so many bytes lie between them: ", " but not " and ".
constexpr std::size_t kLongestGap = 3;

// Every "number five" and "digit 5".
std::vector<Pattern::Match> FindSpokenDigits(std::string_view text) {
  static const Pattern& kNumWordRe =
      Pattern::Lasting(fmt::format(R"(\b(?:number|digit)\s+({})\b)", kDigitAlt), kAnyCase);
  return kNumWordRe.FindAll(text);
}

// Digits stand for themselves.
std::string word_to_digit(std::string_view word) {
  const auto found = std::ranges::find(kDigitWords, to_lower(std::string(word)));
  return found == kDigitWords.end() ? std::string(word) : std::to_string(found - kDigitWords.begin());
}

// "a-b-number one number two" becomes "AB12".
std::string WriteLettersWithDigits(std::string_view text) {
  static const Pattern& kHyphenPrefixRe = Pattern::Lasting(
      fmt::format(R"(\b((?:[a-zA-Z]-)+)(\b(?:\s*(?:number|digit)\s+(?:{})\b)+))", kDigitAlt), kAnyCase);
  return kHyphenPrefixRe.ReplaceEach(text, [](const Pattern::Match& match) {
    std::string written = to_upper(std::string(match.Text(1)));
    std::erase(written, '-');
    for (const Pattern::Match& digit : FindSpokenDigits(match.Text(2)))
      written += word_to_digit(digit.Text(1));
    return written;
  });
}

// "number one, number two" becomes "12". A single "number one" is no digit.
std::string WriteDigitRuns(std::string_view text) {
  const std::vector<Pattern::Match> digits = FindSpokenDigits(text);
  const auto continues_run = [&digits](std::size_t i) {
    return i > 0 && i < digits.size() && digits[i].Start() - digits[i - 1].End() <= kLongestGap;
  };
  std::string written;
  std::size_t copied = 0;
  for (std::size_t i = 0; i < digits.size(); ++i) {
    if (!continues_run(i)) {
      if (!continues_run(i + 1)) continue;
      written += Span{copied, digits[i].Start()}.In(text);
    }
    written += word_to_digit(digits[i].Text(1));
    copied = digits[i].End();
  }
  return written += text.substr(copied);
}

}  // namespace

std::string normalize_pii_input(const std::string& text) {
  std::string written = pass_acronym_uppercase(pass_id_comma(text));
  written = WriteCredentials(std::move(written));
  return WriteDigitRuns(WriteLettersWithDigits(written));
}

}  // namespace talvo::nn
