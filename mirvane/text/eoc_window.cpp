// See eoc_window.h.
#include "text/eoc_window.h"

#include <cstddef>

namespace talvo::nn {
namespace {

// Must be spelled like the special token that the tokenizer looks for. The blanks around it are
// dropped there as white space.
constexpr char kSeparator[] = " [SEP] ";
// For the speaker and the separator, with room to spare.
constexpr std::size_t kAroundText = 24;

void render_utterance(std::string& window, const EOCUtterance& utterance) {
  window += utterance.channel == EOCChannel::Agent ? "agent: " : "customer: ";
  window += utterance.text;
}

}  // namespace

std::string build_eoc_window(const std::vector<EOCUtterance>& past, const EOCUtterance& current,
                             const std::vector<EOCUtterance>& future, const std::string& marker) {
  std::string window;
  // An utterance adds at most "customer: " and a separator, 10 + 7 = 17 bytes. The sum only spares
  // reallocations; the string grows if it is too small.
  std::size_t length = current.text.size() + kAroundText;
  for (const auto* utterances : {&past, &future}) {
    for (const EOCUtterance& utterance : *utterances) length += utterance.text.size() + kAroundText;
  }
  window.reserve(length);

  for (const EOCUtterance& utterance : past) {
    render_utterance(window, utterance);
    window += kSeparator;
  }
  render_utterance(window, current);
  // The loop below puts another separator in front of each utterance, so the marker stands between
  // two. Past utterances have theirs behind them, so the window never ends with one.
  if (!future.empty()) window += kSeparator + marker;
  for (const EOCUtterance& utterance : future) {
    window += kSeparator;
    render_utterance(window, utterance);
  }
  return window;
}

}  // namespace talvo::nn
