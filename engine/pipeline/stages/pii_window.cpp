// Joins turns for the model, and takes its answer apart.
#include "pipeline/stages/pii_window.h"

#include <algorithm>
#include <new>
#include <optional>
#include <utility>

#include "common/log.h"

namespace talvo::pipeline {
namespace {

using PiiModel = ModelManager<nn::IPIIRedaction>;

constexpr std::string_view kSeparator = " [<DEL>] ";
constexpr const char* kAllHidden = "[REDACTED]";
constexpr std::size_t kShortestCredential = 3;  // digits

std::string Join(const PiiWindow& window) {
  std::string text;
  for (const std::string& turn : window.past) text.append(turn).append(kSeparator);
  text += window.held;
  for (const std::string& turn : window.future) text.append(kSeparator).append(turn);
  return text;
}

std::vector<std::string> Split(std::string_view text) {
  std::vector<std::string> pieces;
  for (std::size_t end = text.find(kSeparator); end != text.npos; end = text.find(kSeparator)) {
    pieces.emplace_back(text.substr(0, end));
    text.remove_prefix(end + kSeparator.size());
  }
  pieces.emplace_back(text);
  return pieces;
}

// Empty when the model fails. The log doesn't get an exception's text, which may quote the turn.
std::string AskModel(PiiModel& shared, const std::string& text, const std::stop_token& abandoned) {
  try {
    nn::Result<std::string> answer = shared.Execute([&](nn::IPIIRedaction& model) {
      if (abandoned.stop_requested()) return nn::Result(std::string());  // while other calls had it
      return model.Redact(text);
    });
    if (answer.ok()) return std::move(answer).value();
    Log().warn("PiiContext: Redact failed: {}", nn::to_string(answer.error()));
  } catch (...) {
    Log().warn("PiiContext: Redact threw an exception");
  }
  return {};
}

std::optional<RedactedWindow> RedactTogether(PiiModel& model, const PiiWindow& window,
                                             const std::stop_token& abandoned) {
  const std::string input = Join(window);
  const std::size_t past_segs = window.past.size();
  Log().debug("PII input (past+current+future context): {} [past_segs={}]", input.size(), past_segs);
  const std::vector<std::string> pieces = Split(AskModel(model, input, abandoned));
  if (pieces.size() != past_segs + 1 + window.future.size()) return std::nullopt;
  const auto held = pieces.begin() + static_cast<std::ptrdiff_t>(past_segs);
  if (held->empty()) return std::nullopt;
  return RedactedWindow{*held, {held + 1, pieces.end()}};
}

// Calls `visit` with each longest run of characters that belong to it.
template <typename Belongs, typename Visit>
void ForEachRun(std::string_view text, Belongs belongs, Visit visit) {
  for (auto start = std::ranges::find_if(text, belongs); start != text.end();) {
    const auto end = std::find_if_not(start, text.end(), belongs);
    visit(std::string_view(start, end));
    start = std::find_if(end, text.end(), belongs);
  }
}

}  // namespace

RedactedWindow Redact(PiiModel& model, const PiiWindow& window, const std::stop_token& abandoned) {
  try {
    if (std::optional<RedactedWindow> together = RedactTogether(model, window, abandoned))
      return std::move(*together);
  } catch (const std::bad_alloc&) {  // the turn alone needs less
  }
  if (std::string alone = AskModel(model, window.held, abandoned); !alone.empty())
    return {.held = std::move(alone)};
  if (!abandoned.stop_requested()) {
    Log().error("PiiContext: A turn of {} bytes could not be redacted, and is hidden whole",
                window.held.size());
  }
  return {.held = kAllHidden};
}

std::size_t CountWords(std::string_view text) {
  constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";
  std::size_t words = 0;
  ForEachRun(
      text, [=](char c) { return kWhiteSpace.find(c) == kWhiteSpace.npos; },
      [&](std::string_view) { ++words; });
  return words;
}

std::size_t CredentialLeakScore(std::string_view text, std::string_view candidate) {
  std::size_t leaks = 0;
  ForEachRun(
      text, [](char c) { return c >= '0' && c <= '9'; },
      [&](std::string_view number) {
        if (number.size() >= kShortestCredential && candidate.find(number) != candidate.npos) ++leaks;
      });
  return leaks;
}

}  // namespace talvo::pipeline
