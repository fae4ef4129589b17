// What people say in calls, with the marks of a network in it, and what is left of it. "[]" parts two turns.
#include <nlohmann/json.hpp>

#include "mirvane/mirvane.h"
#include "pii/call_centre_rules.h"
#include "pii/passes/test_cases.h"

namespace talvo::nn {
namespace {

// Takes a text the model's way, with the labels in place of its network.
std::string Redact(const PIIPostProcessor& rules, const std::string& labelled) {
  // Splits a line with marks such as {DOB:May} into the plain text and the entities that a network
  // would have found in it.
  LabelledText input(labelled);
  // These three steps can change the length of the text: "4821and" becomes "4821 and", for
  // instance. The entities' offsets are therefore worked out only after them, on the text that
  // run_postprocess gets.
  std::string text = normalize_pii_input(input.text);
  rules.apply_password_lookback(text);
  rules.apply_credential_deglue(text);
  std::size_t end = 0;
  for (PIIEntity& entity : input.entities) {
    // The search goes on from the end of the entity before, so that equal words find their own
    // places: in "{AMOUNT:12500}, or {AMOUNT:12500} per month" the second would otherwise land on
    // the first. This needs the entities in the order of the text, and their words unchanged by
    // the steps above.
    const std::size_t start = text.find(entity.text_, end);
    end = start + entity.text_.size();
    entity.start_ = static_cast<std::int32_t>(start);
    // The end is the offset just after the last byte: "John" found at 7 gets 7 and 11.
    entity.end_ = static_cast<std::int32_t>(end);
  }
  return rules.run_postprocess(text, input.entities).first;
}

// Runs whole sentences through the full set of rules and compares all of the text, so a case fails
// as much for a word lost as for a number left in. The tags expected are the categories of the
// rules document: FIRSTNAME and LASTNAME both come out as [NAME], PIN and CREDITCARDCVV as [CODE].
// Tags that no category lists, such as SSN, IPV4 and PASSWORD, keep their own names. Neighbours of
// one category become a single tag, as "John Smith" does.
TEST(CallLines, LoseWhatIsPersonalAndNothingElse) {
  // One processor serves all cases, so the document is read once, and a case must not depend on
  // those before it.
  const PIIPostProcessor rules(kCallCentreRules);
  // Many labels are too short, too long or of the wrong kind, like LASTNAME on a card number, and
  // the expected text shows what the rules make of them. Other cases set the same words in two
  // contexts: "July 4th" goes after "born" and stays after "called", and three digits go in "the
  // back is 123" but stay after "extension" or before "minutes", words that the document lists.
  // "Sunshine42" goes because "sunshine 42" was given as the password earlier, although case and
  // spacing differ. Where "[]" is expected in the result, the border between two turns has to
  // survive.
  const RedactionCase cases[] = {
      {"my card number is {CREDITCARDNUMBER:4111 1111 1111 1111} or 378282246310005, and the code on the "
       "back is 123",
       "my card number is [CARD] or [CARD], and the code on the back is [NUMBER]"},
      {"I need to update my card, the number {CREDITCARDNUMBER:is 4111 1111} 1111 1111",
       "I need to update my card, the number [CARD]"},
      {"my card number is {LASTNAME:4111 1111 1111 1111}, call {FIRSTNAME:+1 (555) 123-4567}",
       "my card number is [NUMBER], call [NUMBER]"},
      {"it expires {DATE:04/27 4111} 1111 1111 1111, that card", "it expires [CARD], that card"},
      {"the card ending in {CREDITCARDNUMBER:4242}, then {AMOUNT:317}. That's all I have here, and it was "
       "{CREDITCARDNUMBER:42}",
       "the card ending in [CARD], then [AMOUNT]. That's all I have here, and it was [CODE]"},
      {"my account is 123456789012, the IBAN is DE89 3704 0044 0532 0130 00",
       "my account is [ACCOUNT], the IBAN is [ACCOUNT]"},
      {"it's 123-45-6789, or read slowly 4 1 1 2", "it's [SSN], or read slowly [NUMBER]"},
      {"you can reach me at (555) 123-4567 or 5551234567, extension 204",
       "you can reach me at [PHONE] or [PHONE], extension 204"},
      {"that's area code 212, {PHONENUMBER:555 018 7222}", "that's area code [PHONE]"},
      {"my PIN is {AMOUNT:21}, and I pay {AMOUNT:5551234}", "my PIN is [AMOUNT], and I pay [NUMBER]"},
      {"Ticket 12345678 is about error 404, and I waited 300 minutes for 5000 points",
       "Ticket 12345678 is about error 404, and I waited 300 minutes for 5000 points"},
      {"my confirmation number is {ID_NUMBER:AB1234}", "my confirmation number is AB1234"},
      {"I'm on version 10.0.19045, the IP {IPV4:is 192.168.1.20}, not {IPV4:300.1.1.1}",
       "I'm on version 10.0.19045, the IP [IPV4], not 300.1.1.1"},
      {"my name is {FIRSTNAME:Al} {LASTNAME:Smith.}", "my name is [NAME]."},
      {"{FIRSTNAME:my name is Ann}, {FIRSTNAME:okay}, {PREFIX:Mr.} {LASTNAME:Smith} has {NUMBER:128 gb}",
       "my name is [NAME], okay, Mr. [NAME] has 128 gb"},
      {"Yes, I like {FIRSTNAME:John} {LASTNAME:Smith}.", "Yes, I like [NAME]."},
      {"I like it, I like that, I like this one", "I like it, I like that, I like this one"},
      {"I need Part B for {FIRSTNAME:John} {LASTNAME:Smith}", "I need Part B for [NAME]"},
      {"It's {LASTNAME:Smith}, S as in sugar [] M as in {FIRSTNAME:Mary} [] that's a D as in {CITY:Denver}",
       "It's [NAME] [] [NAME] [] that's a [NAME]"},
      {"P like {FIRSTNAME:Peter}, T like {FIRSTNAME:Tom}, thanks", "[NAME], thanks"},
      {"it was S as in sugar, M as in money, I as in ice", "it was [NAME]"},
      {"smith, s as in sugar, m as in money, i as in ice", "[NAME]"},
      {"it's J, O, H, N or J O H N", "it's [NAME] or [NAME]"},
      {"J for Juliet, {FIRSTNAME:John}", "[NAME]"},
      {"a-b-number one number two {FIRSTNAME:John}", "AB12 [NAME]"},
      {"I was born on July 4th, 1976 at 9 am, and I called on July 4th",
       "I was born on [DATE], and I called on July 4th"},
      {"I was born {DOB:July 4} 1976, in {DOB:May} 1976, and it's due on {DOB:June 5}",
       "I was born [DATE], in [DATE], and it's due on June 5"},
      {"born in 1976, or 07/04/1976, or on a {DOB:Monday}", "born in [NUMBER], or [DATE], or on a Monday"},
      {"the {DOB:5th} is good, the {DOB:June 5} appointment too",
       "the 5th is good, the June 5 appointment too"},
      {"my date of birth is 07041976", "my date of birth is [DATE]"},
      {"{DATE:born July 4}, or so", "[DATE], or so"},
      {"I live in apartment 12 {STREET:March Street}", "I live in apartment [ADDRESS]"},
      {"I live at {BUILDINGNUMBER:42} {STREET:Main Street.} It's {ZIPCODE:62704}-1234",
       "I live at [ADDRESS]. It's [ADDRESS]"},
      {"my salary is $85,000, the fee is {AMOUNT:12500}, or {AMOUNT:12500} per month, that's 12,500",
       "my salary is $[AMOUNT], the fee is 12500, or 12500 per month, that's 12,500"},
      {"{CURRENCY:EUR}{AMOUNT:50}, or {CITY:Rome}{AMOUNT:50}", "EUR50, or [ADDRESS][AMOUNT]"},
      {"{FIRSTNAME:12345} and {FIRSTNAME:12}, {FIRSTNAME:Z}, {FIRSTNAME:aaa}, {NUMBER:twenty five}",
       "[NUMBER] and 12, Z, aaa, twenty five"},
      {"{FIRSTNAME:john} at gmail dot com, or {FIRSTNAME:John}, john@gmail.com", "[EMAIL], or [EMAIL]"},
      {"{FIRSTNAME:john}.{USERNAME:smith}", "[USERNAME]"},
      {"My email is tiger.{LASTNAME:12-85}@gmail.com, not lion{FIRSTNAME:1285}@gmail.com.",
       "My email is [NUMBER], not [NUMBER]."},
      {"my password is tiger-{LASTNAME:42-17}-blue [] Tiger-42-17-blue",
       "my password is [PASSWORD][NUMBER][] [PASSWORD]"},
      {"I log in as tiger.{LASTNAME:42-17}.blue, not as \"{LASTNAME:4111 1111}\"",
       "I log in as [NUMBER], not as \"[NUMBER]\""},
      {"my password is sunshine 42! [] yes, Sunshine42", "my password is [PASSWORD]! [] yes, [PASSWORD]"},
      {"my password is {PASSWORD:hunter2}. It was moon 77 before, not hunter2.",
       "my password is [PASSWORD]. It was [PASSWORD]."},
      {"the code is 4821and it works", "the code is [NUMBER] and it works"},
      {"the password is wrong", "the password is wrong"},
  };
  // EXPECT_EQ doesn't stop the test, so one run shows every case that fails.
  for (const auto& [labelled, redacted] : cases) EXPECT_EQ(Redact(rules, labelled), redacted);
}

// Without the document's version_context section, version numbers must still be kept, while a
// plain number near the word "update" must not slip through along with them.
TEST(CallLines, KeepVersionsButNoCardsWithTheBuiltInRule) {
  nlohmann::json document = nlohmann::json::parse(kCallCentreRules);
  // Only the parsed copy loses the section; the shared constant stays whole for the other test.
  document.erase("version_context");
  // The constructor takes text, so the document is written out again. nlohmann::json sorts the
  // keys of objects when it does so, but arrays keep their order, and with them pipeline_order and
  // the lists of rules.
  const PIIPostProcessor rules(document.dump());
  // Both lines speak of an update. In the first, the word belongs to a card and to the turn
  // before, so the eight digits become [NUMBER]. In the second it stands right before the dotted
  // numbers, and both stay, even the one that is labelled IPV4.
  const RedactionCase cases[] = {
      {"I need to update my card [] the number is 12345678",
       "I need to update my card [] the number is [NUMBER]"},
      {"the update is 10.0.19045, or {IPV4:10.2.3.4}", "the update is 10.0.19045, or 10.2.3.4"},
  };
  for (const auto& [labelled, redacted] : cases) EXPECT_EQ(Redact(rules, labelled), redacted);
}

}  // namespace
}  // namespace talvo::nn
