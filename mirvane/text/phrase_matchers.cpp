// Phrases that tell a transfer or a voicemail greeting from the words of one utterance.
//
// Each expression is compiled when it is first needed. Transcripts come from outside and have any length: one
// that takes a search too far counts as not matching.
#include <fmt/ranges.h>

#include "mirvane/mirvane.h"
#include "text/pattern.h"

namespace talvo::nn {
namespace {

// Shorter requests to stay on the line are too often about something else.
constexpr std::size_t kMinStayOnLineLength = 30;

// Nothing but consent.
constexpr char t4_accept_rx[] =
    R"(^\s*(?:yes|yeah|yep|ya|sure|okay|ok|alright|alrighty|please|go\s+ahead|that(?:'?s| is)\s+fine|)"
    R"(sounds?\s+(?:good|great)|let'?s\s+do\s+(?:it|that)|of\s+course)\b\s*[.!?]?\s*$)";

constexpr char t4_decline_rx[] =
    R"(\b(?:no|nope|not\s+(?:really|now|today)|i'?d\s+rather\s+not|that(?:'?s| is)\s+(?:okay|alright|)"
    R"(fine|all)|i'?m\s+(?:good|fine|okay|ok)|don'?t\s+(?:need|want)|skip|pass)\b)";

// What sounds like a transfer and is none.
constexpr char excluded_phrase_rx[] =
    R"(\bplace\s+(?:you\s+|a\s+call\s+)?on\s+hold\b|\b(?:do|did)\s+(?:you|i)\s+(?:transfer|connect)\b)";

// The object is required: "transferring you" counts and "transferring" alone doesn't. Adjacent
// literals are joined without anything between them, so the "|" that ends a piece is what
// separates "patching" from "escalating" on the next.
constexpr char t1_gerund_rx[] =
    R"(\b(?:i'?m\s+)?(?:now\s+|just\s+|gonna\s+(?:be\s+)?)?(?:transferring|connecting|routing|patching|)"
    R"(escalating|forwarding)\s+(?:you|the\s+(?:call|customer))\b)";

// Asks to wait. That is for a transfer when the call speaks of one and not of a survey.
constexpr char t3_stay_on_line_rx[] =
    R"(\b(?:please|kindly|just)?\s*(?:stay|remain|hold)\s+on\s+(?:the\s+)?line\b)";

// Searched in the utterance together with what the agent said, so the word may have come in an
// earlier sentence. The word boundaries at both ends keep it to the listed forms.
constexpr char t3_transfer_keyword_rx[] =
    R"(\b(?:transfer(?:ring|red)?|connect(?:ing|ed)?|specialist|retention|cancellation|escalat(?:e|)"
    R"(ion))\b)";

// One of these anywhere in the same context outweighs a transfer word, even when the two stand in
// different utterances.
constexpr char t3_survey_rx[] =
    R"(\b(?:survey|questionnaire|opt(?:ed)?\s+in|(?:quick|short|brief)\s+(?:survey|questions|)"
    R"(few questions)|new\s+offer|special\s+offer|rate\s+(?:your|the)\s+(?:experience|call|service)|)"
    R"(after-?call\s+survey|customer\s+satisfaction|loyalty\s+(?:member|customer|program)|)"
    R"(could\s+receive\s+up\s+to|about\s+your\s+experience)\b)";

constexpr char t4_permission_rx[] =
    R"(\b(?:may|can|could|shall)\s+i\s+(?:please\s+|just\s+)?(?:transfer|connect|route|forward|)"
    R"(patch)\s+(?:you|the\s+call)\b)";

// An intention, any number of filler words, then the verb; no object is needed. In "let me just go
// ahead and transfer", "let me" is the intention, and "just" and "go ahead and" are two rounds of
// the filler group. Each filler brings the white space before it, so the verb needs its own.
constexpr char t2_verb_rx[] =
    R"(\b(?:i'?ll|i\s+will|i\s+am\s+going\s+to|i'?m\s+going\s+to|i'?m\s+gonna|gonna|i\s+need\s+to|)"
    R"(i'?d\s+like\s+to|let\s+me|let's|we\s+(?:can|will|need\s+to))(?:\s+(?:just|now|then|uh|um|also|)"
    R"(gladly|kindly|quickly|go\s+ahead\s+and))*\s+(?:transfer(?:r?ing)?|connect(?:ing)?|route|forward|)"
    R"(escalat(?:e|ing)|hand\s+(?:you\s+)?off|patch\s+(?:you\s+)?(?:through|over))\b)";

constexpr char t2_subordinate_rx[] =
    R"(\b(?:while|as|before)\s+i\s+(?:transfer|connect|route|forward|escalat(?:e|ing)|patch|)"
    R"(hand\s+off)\s+(?:you|the\s+call)\b)";

constexpr char voicemail_rx[] =
    R"(\bis\s+(?:currently\s+|presently\s+)?not\s+available\b|)"
    R"(\bat the (?:tone|beep)[,.]?\s+(?:please\s+)?(?:record|leave)\b|)"
    R"(\bleave\s+(?:a |your )?(?:detailed |brief |quick )?message\s+after the (?:tone|beep)\b|)"
    R"(\b(?:please )?(?:record|leave)\s+(?:a |your )?(?:detailed |brief )?(?:message|name|)"
    R"(number)\s+(?:after|when|at|now)\b|)"
    R"(\bleave\s+your\s+(?:name|message)(?:,\s*(?:number|address|message))+\b|)"
    R"(\b(?:forwarded to (?:an )?)?automatic voice\s+(?:message|mail|response)\s+system\b|)"
    R"(\b(?:i'?m|i am)\s+not\s+available\s+(?:right\s+now|to\s+(?:take|answer))\b|)"
    R"(\bi'?ll\s+get\s+back\s+to\s+you\s+as\s+soon\s+as\s+possible\b|)"
    R"(\b(?:please\s+)?(?:leave|save|record)\s+(?:a\s+|your\s+)?message\s+for\b|)"
    R"(^\s*message\s+for\s+[<\w(]|)"
    R"(\bleave\s+(?:your\s+)?name\s+and\s+message\b|)"
    R"(\b(?:i\s+am|i'?m|she\s+is|he\s+is)\s+not\s+in(?:\s+(?:the\s+(?:office|store)|right\s+now|today|)"
    R"(at\s+the\s+moment)\b|\s*[.!?])|)"
    R"(\bmailbox\s+is\s+full\b|)"
    R"(\b(?:i'?ll|i\s+will)\s+be\s+returning\s+(?:shortly|soon)\b|)"
    R"(\bthis\s+message\s+is\s+intended\s+for\b|)"
    R"(\bto (?:replay|delete|cancel|re-?record|send)\s+(?:this |your |the )?(?:message|recording)\b|)"
    R"(\bwhen you (?:have|are|'?ve) finished recording\b|)"
    R"(\byou may hang up,?\s+or press\b|)"
    R"(\bfor delivery options,?\s+press\b|)"
    R"(\bis not accepting calls at this time\b|)"
    R"(\bplease try your call again later\b|)"
    R"(\bpress\s+(?:one|two|three|four|five|six|seven|eight|nine|zero|\d)\s+(?:to\s+(?:leave\s+(?:a\s+|)"
    R"(your\s+)?(?:voice\s*mail|message)|record)|for\s+voice\s*mail)\b|)"
    R"(\bpress\s+(?:one|two|three|four|five|six|seven|eight|nine|zero|)"
    R"(\d)\b[^.!?\n]{0,80}\bpress\s+(?:one|two|three|four|five|six|seven|eight|nine|zero|\d)\b|)"
    R"(\b(?:reached|got|hit)\s+(?:the\s+|our\s+|your\s+|a\s+)?voice\s*mail\b|)"
    R"(\bvoice\s*mail\s+(?:box|system|service|inbox|greeting)\b|)"
    R"(\bto\s+leave\s+(?:a\s+|your\s+)?voice\s*mail\b)";

// The expression is a template argument so that each one gets its own instance of the function,
// and with it a static pattern of its own. An ordinary parameter would leave all callers with the
// pattern of the first call.
template <const auto& expression>
bool Says(const std::string& text) {
  // Compiled on the first call, which the language makes safe between threads. It stands outside
  // the try, so an expression that doesn't compile isn't mistaken for one that doesn't match.
  static const Pattern& phrase = Pattern::Lasting(expression, Pattern::Case::kIgnore);
  try {
    return phrase.Find(text).has_value();
  } catch (const PatternError&) {
    return false;
  }
}

// A transfer can be spoken of long before the agent asks to wait for it.
bool WaitsForTransfer(const std::string& text, const std::vector<std::string>& agent_texts) {
  // The length is in bytes and 30 itself is enough. "stay on the line" has 16 and is turned away
  // before any search.
  if (text.size() < kMinStayOnLineLength || !Says<t3_stay_on_line_rx>(text)) return false;
  // The blanks keep the last word of one utterance and the first of the next apart; joined
  // directly, neither would have its word boundary.
  const std::string context = fmt::format("{} {}", text, fmt::join(agent_texts, " "));
  return Says<t3_transfer_keyword_rx>(context) && !Says<t3_survey_rx>(context);
}

}  // namespace

// The first expression that fits decides, so the order of the checks is their priority. The
// earlier texts matter only for the request to stay on the line.
TransferMatch::Hit MatchTransfer(const EOCUtterance& utterance, const std::vector<std::string>& agentTexts) {
  using Hit = TransferMatch::Hit;
  const std::string& text = utterance.text;
  if (text.empty()) return Hit::None;
  // Every channel but the agent's is heard as the customer's here, whereas MatchVoicemail takes
  // the customer's alone.
  if (utterance.channel != EOCChannel::Agent) {
    if (Says<t4_accept_rx>(text)) return Hit::T4_Accept;
    if (Says<t4_decline_rx>(text)) return Hit::T4_Decline;
    return Hit::None;
  }
  if (Says<excluded_phrase_rx>(text)) return Hit::None;
  if (Says<t1_gerund_rx>(text)) return Hit::T1_Commit;
  if (WaitsForTransfer(text, agentTexts)) return Hit::T3_StayOnLine;
  if (Says<t4_permission_rx>(text)) return Hit::T4_PermissionAsk;
  if (Says<t2_verb_rx>(text)) return Hit::T2_VerbCommit;
  if (Says<t2_subordinate_rx>(text)) return Hit::T2_Subordinate;
  return Hit::None;
}

VoicemailMatch::Hit MatchVoicemail(const EOCUtterance& utterance) {
  const bool heard = utterance.channel == EOCChannel::Customer && !utterance.text.empty() &&
                     Says<voicemail_rx>(utterance.text);
  return heard ? VoicemailMatch::Hit::Voicemail : VoicemailMatch::Hit::None;
}

std::string_view to_string(TransferMatch::Hit hit) {
  switch (hit) {
    case TransferMatch::Hit::None:
      return "-";
    case TransferMatch::Hit::T1_Commit:
      return "T1_Commit";
    case TransferMatch::Hit::T2_VerbCommit:
      return "T2_VerbCommit";
    case TransferMatch::Hit::T2_Subordinate:
      return "T2_Subordinate";
    case TransferMatch::Hit::T3_StayOnLine:
      return "T3_StayOnLine";
    case TransferMatch::Hit::T4_PermissionAsk:
      return "T4_PermissionAsk";
    case TransferMatch::Hit::T4_Accept:
      return "T4_Accept";
    case TransferMatch::Hit::T4_Decline:
      return "T4_Decline";
  }
  // Reached by a value that is none of the enumerators, such as one cast from a number.
  return "?";
}

std::string_view to_string(VoicemailMatch::Hit hit) {
  switch (hit) {
    case VoicemailMatch::Hit::None:
      return "-";
    case VoicemailMatch::Hit::Voicemail:
      return "Voicemail";
  }
  return "?";
}

}  // namespace talvo::nn
