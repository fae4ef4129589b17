// The texts of enumerations: for values, for numbers that are none, and back.
#include "common/enums.h"

#include <gtest/gtest.h>

#include <string_view>

namespace talvo {
namespace {

// A value whose text stands out in its table, and what another number is called.
template <typename Enum>
void ExpectNames(Enum value, std::string_view name, int stranger, std::string_view other) {
  EXPECT_EQ(GetEnumName(value), name);
  // The stranger has to be a number without a name of its own. The name is added to the message
  // because a failure is reported at this line for whichever call made it.
  EXPECT_EQ(GetEnumName(static_cast<Enum>(stranger)), other) << name;
  // Covers numbers below the table, which a check of the upper end alone would let through.
  EXPECT_EQ(GetEnumName(static_cast<Enum>(-1)), other) << name;
}

// Where the value is the last in its list, as UK and RawAudioSink are, a name missing before it
// would shift it and fail the test.
TEST(Enums, HaveATextForEveryNumber) {
  ExpectNames(ModelType::EOC, "EOC", 7, "Unknown");
  ExpectNames(EnvironmentType::uat, "uat", 7, "prod");
  ExpectNames(DeviceType::Speaker, "Speaker", 2, "Invalid");
  // Number 0 reads "INVALID" here, so a zeroed state doesn't print as a working one.
  ExpectNames(PipelineState::NOT_RUNNING, "NOT_RUNNING", 0, "INVALID");
  ExpectNames(AuthenticationMechanism::ApiKey, "ApiKey", 6, "Unknown");
  ExpectNames(UserProfileType::Ldap, "Ldap", 4, "Unknown");
  ExpectNames(SynthesisContext::None, "None", 7, "???");
  ExpectNames(VoiceType::Masculine, "Masculine", 2, "Unknown");
  ExpectNames(VoicePersonalisationType::Auto, "Auto", 2, "Unknown");
  ExpectNames(InferenceType::Remote, "Remote", 2, "Unknown");
  ExpectNames(AudioDeviceState::Active, "Active", 3, "Expired");
  ExpectNames(ModelAccent::UK, "UK", 9, "BASE");
  // OV's own text is the fallback, so 5 can't be told from OV by its text.
  ExpectNames(Provider::ONNX, "ONNX", 5, "OV");
  ExpectNames(ModelRange::VoiceIsolationNearField, "VoiceIsolationNearField", 4, "Standard");
  // 1 lies inside the table, at a filler between None and AEC3, while -1 goes to the fallback;
  // both must read the same.
  ExpectNames(AecAlgorithm::AEC3, "AEC3", 1, "Unknown");
  ExpectNames(AecLevel::Conversational, "Conversational", 3, "Unknown");
  ExpectNames(AudioStreamState::Paused, "Paused", 3, "");
  ExpectNames(AudioElementType::RawAudioSink, "RawAudioSink", 8, "");
  ExpectNames(AudioStreamError::UnknownError, "UnknownError", 6, "");
  // Short names and descriptions are texts apart from the names, so their answers to stray numbers
  // are checked on their own.
  EXPECT_EQ(GetShortName(ModelType::LanguageTranslation), "LT");
  EXPECT_EQ(GetShortName(static_cast<ModelType>(8)), "Unknown");
  EXPECT_EQ(GetDescription(SynthesisContext::Cache), "Toggled from cache");
  EXPECT_EQ(GetDescription(static_cast<SynthesisContext>(7)), "???");
}

TEST(Enums, AreReadFromTheirExactText) {
  EXPECT_EQ(ParseProductType("EOC"), ModelType::EOC);
  EXPECT_EQ(ParseAuthenticationMechanism("ApiKey"), AuthenticationMechanism::ApiKey);
  EXPECT_EQ(ParseUserProfileType("Ldap"), UserProfileType::Ldap);
  // Near misses: wrong case, a mere beginning, and a space after or before. Each goes through all
  // three readers, so a text that one of them knows in another form must not slip through either.
  for (const std::string_view text : {"", "accenttranslation", "Api", "ApiKey ", " ApiKey", "LDAP"}) {
    EXPECT_EQ(ParseProductType(text), ModelType::Unknown) << text;
    EXPECT_EQ(ParseAuthenticationMechanism(text), AuthenticationMechanism::Unknown) << text;
    EXPECT_EQ(ParseUserProfileType(text), UserProfileType::Unknown) << text;
  }
}

}  // namespace
}  // namespace talvo
