// See type_cleanup.h.
#include "pii/passes/type_cleanup.h"

#include <algorithm>
#include <utility>

#include "text/ascii.h"

namespace talvo::nn {
namespace {

// `correct` may change an entity, and tells whether it stays.
template <typename Correct>
void CorrectOrDrop(Entities& entities, Correct correct) {
  // The kept entities are moved out one by one and keep their order. While this runs the earlier
  // elements of `entities` may be moved-from, so `correct` must work from its own entity and the
  // text, not from neighbours in the list.
  Entities kept;
  for (PIIEntity& entity : entities)
    if (correct(entity)) kept.push_back(std::move(entity));
  entities = std::move(kept);
}

// Long numbers come in groups, "+1 (555) 123-4567", and among the marks of a sentence.
bool IsNumber(std::string_view value) {
  // Without the count of digits an empty value or a bare "-" would pass, as neither holds a
  // character outside the list. "$4.50" fails on its dollar sign.
  return CountDigits(value) > 0 && value.find_first_not_of("0123456789 -()+.,?!") == std::string_view::npos;
}

// The section "entity_type_cleanup" at work on one text.
class TypeCleanup {
 public:
  TypeCleanup(const PIIRules& rules, const EntityTypeCleanup& cleanup, std::string_view text)
      : rules_(rules), cleanup_(cleanup), text_(text) {}

  // False when the entity is to be dropped.
  bool Correct(PIIEntity& entity) const {
    // Tag and value are taken before any change. The test for a date of birth below still goes by
    // this first tag and value.
    const std::string tag = UpperTag(entity);
    const std::string value = TrimmedText(entity, text_);
    if (cleanup_.name_tags.contains(tag)) {
      // This must come before IsNoName, which also judges numbers. With a minimum of 4 here and a
      // drop limit of 3, "123" is neither renamed nor dropped and stays a name.
      if (IsNumber(value) && CountDigits(value) >= cleanup_.pure_digit_name_to_number_min) {
        entity.tag_ = "NUMBER";
      } else if (IsNoName(value)) {
        return false;
      }
    } else if (tag == "PHONENUMBER" && IsNoPhoneNumber(value)) {
      entity.tag_ = cleanup_.phonenumber_below_min_reclassify_tag;
    } else if (tag == "CREDITCARDNUMBER" && IsNoCardNumber(SpanOf(entity, text_))) {
      entity.tag_ = cleanup_.creditcard_below_min_without_context_reclassify_tag;
    }
    // The tag is asked for anew, since a branch above may have changed it. An entity of periods
    // alone shrinks to an empty span, where the loop stops, and it still stays in the list.
    if (cleanup_.strip_trailing_period_tags.contains(UpperTag(entity)))
      while (SpanOf(entity, text_).In(text_).ends_with('.')) --entity.end_;
    const std::optional<DobNumberReclassify>& dob = cleanup_.dob_number_reclassify;
    // This runs last and so overrides the tags given above: a name "05031990" that has just become
    // NUMBER can still turn into a date of birth.
    if (dob && tag != "DATE" && tag != "DOB" && IsDateOfBirth(*dob, entity, value))
      entity.tag_ = dob->reclassify_to;
    return true;
  }

 private:
  bool IsNoName(std::string_view value) const {
    // A number is judged by its digits alone and returns here, so the test for a missing letter
    // never sees it.
    if (IsNumber(value)) return CountDigits(value) < cleanup_.drop_pure_digit_name_below;
    if (cleanup_.drop_name_no_alpha && std::ranges::none_of(value, is_letter)) return true;
    // The size is in bytes, and the value must be letters throughout: "Jo" goes, but "J." stays
    // because of its period.
    if (cleanup_.drop_name_two_chars_or_less_alpha && value.size() <= 2 && IsLetters(value)) return true;
    if (cleanup_.drop_name_single_repeated_letter && IsOneLetterRepeated(value)) return true;
    const std::optional<Pattern>& filler = rules_.filler_words_pattern;
    if (!filler) return false;
    if (cleanup_.drop_name_filler_match && filler->MatchWhole(value)) return true;
    return std::ssize(tokenize_words(value)) >= cleanup_.drop_name_long_span_with_filler_min_words &&
           filler->Find(value);
  }

  bool IsNoPhoneNumber(std::string_view value) const {
    return cleanup_.phonenumber_below_min_to_number && CountDigits(value) < cleanup_.phonenumber_min_digits;
  }

  // A few digits may still be a part of a card's number when the talk is of cards.
  bool IsNoCardNumber(Span span) const {
    if (!cleanup_.creditcard_below_min_without_context_to_number) return false;
    // The digits are counted in the span, so blanks and dashes between them don't matter: "1 2 3"
    // has three.
    if (CountDigits(span.In(text_)) >= cleanup_.creditcard_min_digits) return false;
    const std::string_view context = BytesAround(text_, span, cleanup_.creditcard_context_chars_before,
                                                 cleanup_.creditcard_context_chars_after);
    // Without a pattern nothing can count as talk of cards, so a number with too few digits always
    // loses its card tag.
    return !rules_.cc_context_pattern || !rules_.cc_context_pattern->Find(context);
  }

  bool IsDateOfBirth(const DobNumberReclassify& dob, const PIIEntity& entity, std::string_view value) const {
    // Closing commas and periods are cut, so "05031990," counts as eight digits. If nothing else
    // is there, npos + 1 wraps to 0 and leaves an empty view.
    const std::string_view digits = value.substr(0, value.find_last_not_of(",.") + 1);
    return IsDigits(digits) && std::ssize(digits) >= dob.min_digits && std::ssize(digits) <= dob.max_digits &&
           dob.context_pattern.Find(WordsBefore(entity, text_, dob.window));
  }

  // Both references and the view of the text are borrowed, so an object of this class must not
  // outlive the call that made it.
  const PIIRules& rules_;
  const EntityTypeCleanup& cleanup_;
  const std::string_view text_;
};

bool FailsAGuard(const EntityGuards& guards, const std::string& tag, std::string_view value) {
  // An empty value has a length of 0, which must not be weighed against the limit for short names.
  if (value.empty()) return false;
  if (guards.numeric_guard_tags.contains(tag) && guards.only_words_pattern.MatchWhole(value)) return true;
  if (guards.short_name_guard_tags.contains(tag) && std::ssize(value) <= guards.short_name_max_chars &&
      IsLetters(value)) {
    return true;
  }
  return guards.repeated_letter_tags && guards.repeated_letter_tags->contains(tag) &&
         IsOneLetterRepeated(value);
}

}  // namespace

void apply_entity_type_cleanup(const PIIRules& rules, std::string_view text, Entities& entities) {
  if (!rules.entity_type_cleanup) return apply_name_number_cleanup(rules, text, entities);
  const TypeCleanup cleanup(rules, *rules.entity_type_cleanup, text);
  CorrectOrDrop(entities, [&cleanup](PIIEntity& entity) { return cleanup.Correct(entity); });
}

void apply_name_number_cleanup(const PIIRules& rules, std::string_view text, Entities& entities) {
  const NameNumberCleanup& cleanup = rules.name_number_cleanup;
  CorrectOrDrop(entities, [&](PIIEntity& entity) {
    const std::string name = TrimmedText(entity, text);
    // This form asks for bare digits, so a grouped number such as "4111 1111" remains a name here,
    // though IsNumber would accept it.
    if (!cleanup.name_tags.contains(UpperTag(entity)) || !IsDigits(name)) return true;
    entity.tag_ = cleanup.reclassify_tag;
    // The tag has been changed by now even if the entity is dropped. With a minimum of 3, "12"
    // goes and "123" stays under its new tag.
    return std::ssize(name) >= cleanup.min_digits_to_keep;
  });
}

void apply_entity_guards(const PIIRules& rules, std::string_view text, Entities& entities) {
  if (!rules.entity_guards) return;
  const EntityGuards& guards = *rules.entity_guards;
  std::erase_if(entities, [&](const PIIEntity& entity) {
    return FailsAGuard(guards, UpperTag(entity), TrimmedText(entity, text));
  });
}

void apply_year_absorption(const PIIRules& rules, std::string_view text, Entities& entities) {
  if (!rules.year_absorption) return;
  const YearAbsorption& rule = *rules.year_absorption;
  // Years are changed in place from front to back, so one that has become DATE can serve as the
  // date for the next, if date_tags lists DATE.
  for (auto year = entities.begin(); year != entities.end(); ++year) {
    if (!rule.numeric_tags.contains(UpperTag(*year)) ||
        !rule.year_pattern.MatchWhole(TrimmedText(*year, text)))
      continue;
    const auto is_its_date = [&](const PIIEntity& date) {
      return rule.date_tags.contains(UpperTag(date)) && DirectlyFollows(*year, date, text);
    };
    // Only entities earlier in the list are searched, so a date has to stand before its year there
    // as well as in the text.
    if (std::any_of(entities.begin(), year, is_its_date)) year->tag_ = "DATE";
  }
}

bool IsNamedNumber(const PIIRules& rules, std::string_view text, const PIIEntity& entity) {
  // The choice of section must match that of apply_entity_type_cleanup, or the two would disagree
  // on which tags are names.
  const StringSet& name_tags =
      rules.entity_type_cleanup ? rules.entity_type_cleanup->name_tags : rules.name_number_cleanup.name_tags;
  return name_tags.contains(UpperTag(entity)) && IsNumber(TrimmedText(entity, text));
}

}  // namespace talvo::nn
