// Redaction as a caller sees it: from the model file to the redacted text.
#include <memory>
#include <stdexcept>

#include <gmock/gmock.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"

namespace talvo::nn {
namespace {

using namespace std::string_literals;
using testing::HasSubstr;

// Loads model files from disk and checks the redacted texts, the log and the errors that a caller
// gets. The fixture keeps one model for a whole test, so loading twice in a test also checks that
// the second file replaces the first. Its Redact unwraps the result and is for calls that should
// succeed; tests of error codes call the model directly.
class Redaction : public testing::Test {
 protected:
  bool Load(const char* file, const char* key = "pii") {
    return model_->LoadUnifiedModel(test::TestModel(file), key).ok();
  }
  std::string Redact(const std::string& text) { return model_->Redact(text).value(); }

  const std::unique_ptr<IPIIRedaction> model_{MirvanePIIRedaction_Create()};
};

TEST_F(Redaction, ReplacesWhatTheNetworkAndTheRulesFind) {
  testing::internal::CaptureStderr();
  const bool loaded = Load("PII1.0.ONNX.hdf5");
  // The log is fetched before the assertion, which ends the capture in either case and lets a
  // failed load print what it logged.
  const std::string log = testing::internal::GetCapturedStderr();
  ASSERT_TRUE(loaded) << log;
  EXPECT_THAT(log,
              HasSubstr("PIIPostProcessor: loaded 0 cleanup, 0 email, 1 date, 0 structured_number rules, "
                        "2 categories | p2=true, "));
  EXPECT_THAT(log, HasSubstr("PII: ready (3 labels)"));

  // The case with a zero byte needs the suffix `s`, as a plain literal would end at that byte when
  // it becomes a string.
  const std::pair<std::string, std::string> cases[] = {
      {"My name is John Smith and my number is 5551234567", "My name is [NAME] and my number is [NUMBER]"},
      {"I was born on 5 March 1990 and moved on 7 June 2001",
       "I was born on [DATE] and moved on 7 June 2001"},
      {"J as in Juliet, John", "[NAME]"},
      {"digit 1 digit 2 number three number four", "[NUMBER]"},
      {"grüß John", "grüß [NAME]"},
      {"John [<DEL>] Smith [<DEL>]  [<john 12345>]!", "[NAME] [<DEL>] [NAME] [<DEL>]  [<john 12345>] !"},
      // A caller can't forge a placeholder, nor hide a name from the network with its bytes.
      {"7 June \x01KEPT0\x01 Jo\0h\x02\x03n"s, "7 June KEPT0 [NAME]"},
      {"\x01", ""},
  };
  for (const auto& [text, redacted] : cases) EXPECT_EQ(Redact(text), redacted);
}

TEST_F(Redaction, WritesTheLabelsWithoutRules) {
  testing::internal::CaptureStderr();
  const bool loaded = Load("no_rules.hdf5");
  // Reading the log comes before ASSERT_TRUE, because a return with the capture still open would
  // break the next test that starts one.
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("PII: postprocess_rules.json not found — postprocessing disabled"));
  ASSERT_TRUE(loaded);
  // "Annie Ann" are two words in a row with one label and make a single tag. The digits stay,
  // since there are no rules to find them.
  EXPECT_EQ(Redact("Annie Ann Paris or Ann, 5551234"), "[NAME] [CITY] or [NAME], 5551234");
  EXPECT_EQ(Redact("Annson or Joannson"), "[NAME] or [NAME]");
  EXPECT_EQ(Redact("Ann [<1>] Ann [<2>] Ann"), "[NAME] [<1>] [NAME] [<2>] [NAME]");
}

TEST_F(Redaction, ShowsTheNetworkWhatTheInputRulesMade) {
  ASSERT_TRUE(Load("more_rules.hdf5"));
  // The "is" in the result shows that the text is redacted as the input rules rewrote it, and not
  // as the caller sent it.
  EXPECT_EQ(Redact("jo hnis my login"), "[NAME] is my login");
}

TEST_F(Redaction, BringsBackAMarkerWhoseSentinelARuleSwallowed) {
  ASSERT_TRUE(Load("more_rules.hdf5"));
  // The capture starts after the load, so the log holds only what Redact writes.
  testing::internal::CaptureStderr();
  const std::string redacted = Redact("hello John [<1>] write to me [<2>] at home please");
  const std::string log = testing::internal::GetCapturedStderr();
  // The rule took the words around the second marker into its [EMAIL], so the marker comes back
  // directly behind that tag, without a blank.
  EXPECT_EQ(redacted, "hello [NAME] [<1>] write to [EMAIL][<2>] please");
  EXPECT_THAT(log, HasSubstr("PII: sentinel [] consumed by model/postprocessor"));
}

TEST_F(Redaction, FollowsTheSettingsOfTheFileLoadedLast) {
  // In "few_labels" a number without a label counts as no label, so "john john" stays. In
  // "one_label" all four words run together into one tag.
  const std::pair<const char*, const char*> cases[] = {
      {"short", "[NAME] smith [NUMBER]"},  // beyond the network's positions only the rules redact
      {"few_labels", "john john [NAME] [NUMBER]"},
      {"label_list", "[A] [B] 1234"},
      {"one_label", "[ALL]"},
  };
  for (const auto& [key, redacted] : cases) {
    ASSERT_TRUE(Load("odd.hdf5", key)) << key;
    EXPECT_EQ(Redact("john john smith 1234"), redacted) << key;
  }
}

TEST_F(Redaction, HasNoModelAfterAFailedLoad) {
  EXPECT_EQ(Redact(""), "");
  EXPECT_EQ(model_->Redact("john").error(), ErrorCode::MODEL_NOT_LOADED);
  for (const char* key : {"bad_label", "bad_id", "bad_length", "bad_rules", "missing"}) {
    // A good model is loaded before each bad one, so the error afterwards shows that the failed
    // load has also removed the old model.
    ASSERT_TRUE(Load("PII1.0.ONNX.hdf5"));
    EXPECT_FALSE(Load("odd.hdf5", key)) << key;
    EXPECT_EQ(model_->Redact("john").error(), ErrorCode::MODEL_NOT_LOADED) << key;
  }
  ASSERT_TRUE(Load("PII1.0.ONNX.hdf5"));
  EXPECT_TRUE(model_->UnloadModel().ok());
  EXPECT_EQ(model_->Redact("john").error(), ErrorCode::MODEL_NOT_LOADED);
}

TEST_F(Redaction, ThrowsWhereItCannotVouchForTheText) {
  ASSERT_TRUE(Load("PII1.0.ONNX.hdf5"));
  EXPECT_ANY_THROW(Redact("john boom"));
  EXPECT_THROW(Redact(std::string(1'000'000, 'a')), std::runtime_error);
  // The same model still works after two calls that threw.
  EXPECT_EQ(Redact("john"), "[NAME]");
  // These two load without complaint; their output has the wrong form, which shows only when a
  // text is redacted.
  for (const char* key : {"flat", "integer"}) {
    ASSERT_TRUE(Load("odd.hdf5", key));
    EXPECT_THROW(Redact("john"), std::runtime_error) << key;
  }
}

}  // namespace
}  // namespace talvo::nn
