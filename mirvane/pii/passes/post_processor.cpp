// The passes by their names, and one text's way through them.
#include "pii/passes/post_processor.h"

#include <string_view>
#include <vector>

#include "pii/passes/classification.h"
#include "pii/passes/credentials.h"
#include "pii/passes/filters.h"
#include "pii/passes/finders.h"
#include "pii/passes/redaction.h"
#include "pii/passes/spelling.h"
#include "pii/passes/split_words.h"
#include "pii/passes/tag_cleanup.h"
#include "pii/passes/type_cleanup.h"

namespace talvo::nn {
namespace {

// Takes a text from the network's entities to its redacted form, by passes that the rules name or
// by this default order. Entity passes change the list of entities in place, then a redaction
// writes a working text from the input and that list, and text passes rewrite the working text. An
// entity pass that is named after the last redaction therefore no longer shows in the result. The
// run stops at the first of the closing names, after which tags are tidied and fillers restored in
// a fixed way.
constexpr std::string_view kDefaultPipelineOrder[] = {"entity_type_cleanup",
                                                      "year_absorption",
                                                      "context_aware_classify",
                                                      "pure_number_rescue",
                                                      "never_redact_filter",
                                                      "reference_id_filter",
                                                      "version_context_filter",
                                                      "compact_quantity_filter",
                                                      "entity_guards",
                                                      "phonetic_span_expansion",
                                                      "password_repeat_redaction",
                                                      "redact_with_kept_date_sentinel",
                                                      "cleanup",
                                                      "email_catchall",
                                                      "spelled_pii",
                                                      "date_apply",
                                                      "strip_kept_date_sentinel",
                                                      "tag_normalize",
                                                      "tag_collapse",
                                                      "filler_restore"};

using EntityPass = void (*)(const PIIRules&, std::string_view, Entities&);
using TextPass = std::string (*)(const PIIRules&, std::string);

// A name that stands here several times runs all its passes, from top to bottom.
constexpr std::pair<std::string_view, EntityPass> kEntityPasses[] = {
    {"entity_type_cleanup", apply_entity_type_cleanup},
    {"year_absorption", apply_year_absorption},
    {"context_aware_classify", classify_entities},
    {"pure_number_rescue", apply_cc_number_rescue},
    {"pure_number_rescue", apply_pure_number_rescue},
    {"cc_number_rescue_filter", apply_cc_number_rescue},
    {"cc_number_rescue", apply_cc_number_rescue},
    {"sensitive_numeric_context_booster", apply_sensitive_numeric_context_booster},
    {"sensitive_numeric_context_booster", apply_cc_number_rescue},
    {"sensitive_numeric_context_booster", apply_pure_number_rescue},
    {"never_redact_filter", apply_never_redact},
    {"reference_id_filter", apply_reference_id_filter},
    {"version_context_filter", apply_version_context_filter},
    {"compact_quantity_filter", apply_compact_duration_filter},
    {"entity_guards", apply_entity_guards},
    {"phonetic_span_expansion", expand_phonetic_spans},
    {"password_repeat_redaction", apply_password_repeat_redaction},
};

// These need a redacted text, so one that is named before the redaction is skipped. The exception
// is "cleanup", which brings about the redaction itself.
constexpr std::pair<std::string_view, TextPass> kTextPasses[] = {
    {"cleanup", apply_cleanup},
    {"email_catchall", apply_email},
    {"spelled_pii", apply_spelled_pii},
    {"date_apply", apply_date_catchall},
    {"password_fallback", apply_password_fallback},
};

// These always run last, wherever the document names them. What it names after them doesn't run.
bool EndsThePasses(std::string_view name) {
  return name == "tag_normalize" || name == "tag_collapse" || name == "filler_restore";
}

std::vector<std::string_view> OrderOf(const PIIRules& rules) {
  // An empty list in the rules means the default order, not that no pass runs. The views point
  // into the constants or into the rules, which must outlive them.
  if (rules.pipeline_order.empty())
    return {std::begin(kDefaultPipelineOrder), std::end(kDefaultPipelineOrder)};
  return {rules.pipeline_order.begin(), rules.pipeline_order.end()};
}

// One text on its way through the passes.
class Passage {
 public:
  Passage(const PIIRules& rules, std::string_view text, Entities entities)
      : rules_(rules), text_(text), entities_(std::move(entities)), split_words_(rules, text, entities_) {}

  // Skips a name that it doesn't know.
  void Run(std::string_view name) {
    for (const auto& [known, pass] : kEntityPasses)
      if (known == name) pass(rules_, text_, entities_);
    // Both names do the same, as a switch in the rules decides whether kept dates are hidden.
    // Naming one again redacts anew, while "cleanup" does so just when nothing has yet.
    if (name == "redact" || name == "redact_with_kept_date_sentinel" || (name == "cleanup" && !redacted_))
      Redact();
    if (!redacted_) return;
    for (const auto& [known, pass] : kTextPasses)
      if (known == name) working_ = pass(rules_, std::move(working_));
    // Naming this early lets the passes after it see the kept dates again.
    if (name == "strip_kept_date_sentinel") working_ = kept_dates_.Restore(std::move(working_));
  }

  // The text is redacted even when no name has asked for that.
  std::string Result() && {
    // With an order that names no redaction, the entities still count.
    if (!redacted_) Redact();
    // Dates come back here even if the order has no step for it. The rests of split words are
    // hidden last, on the text with its dates in place. The working text is moved out, so this can
    // be called once.
    return split_words_.HideRests(kept_dates_.Restore(std::move(working_)));
  }

 private:
  // Always starts from the input: what text passes did before is lost.
  void Redact() {
    // Hidden dates stay out of the way of the text passes until they are restored; otherwise the
    // date catch-all, which runs in between by default, could write tags over dates that were kept
    // on purpose.
    working_ = rules_.date_rules.kept_date_dob_sentinel_wrap ? kept_dates_.RedactAndHide(text_, entities_)
                                                             : redact(text_, entities_);
    // From here on text passes run.
    redacted_ = true;
  }

  const PIIRules& rules_;
  // Not a copy: the input has to live as long as the passage, since a redaction may read it at a
  // late step.
  const std::string_view text_;
  Entities entities_;
  bool redacted_ = false;
  std::string working_;  // the redacted text, once there is one
  KeptDates kept_dates_;
  // Must stand after the entities, because members are built in the order of their declaration and
  // this one is built from that list.
  const SplitWords split_words_;
};

}  // namespace

void PIIPostProcessor::apply_password_lookback(std::string& text) const {
  // Without "nn::" the name would mean this method itself, which hides the free function. Neither
  // this pass nor the next is in the tables of names, so an order in the rules can't call for
  // them.
  text = nn::apply_password_lookback(impl_, std::move(text));
}

void PIIPostProcessor::apply_credential_deglue(std::string& text) const {
  text = nn::apply_credential_deglue(impl_, std::move(text));
}

std::pair<std::string, std::string> PIIPostProcessor::run_postprocess(const std::string& text,
                                                                      Entities entities) const {
  // An empty text gives two empty strings, whatever entities came with it.
  if (text.empty()) return {};
  // The offsets of the entities refer to this very text, so it must not be changed between the
  // network and here.
  Passage passage(impl_, text, FindAllEntities(impl_, text, std::move(entities)));
  for (const std::string_view name : OrderOf(impl_)) {
    // Leaves the loop instead of skipping the name, so "date_apply" after "tag_collapse" has no
    // effect.
    if (EndsThePasses(name)) break;
    passage.Run(name);
  }
  const std::string redacted = std::move(passage).Result();
  // Tags are normalized first, so that the collapse works on their final spelling.
  const std::string tidy = apply_tag_collapse(impl_, normalize_tags(impl_, redacted));
  // The first string has its tags tidied, the second has them as the passes left them. Fillers are
  // restored in both with the help of the input.
  return {restore_fillers(impl_, text, tidy), restore_fillers(impl_, text, redacted)};
}

}  // namespace talvo::nn
