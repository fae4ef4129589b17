// What the records of a login hold before anything is filled in.
#include "common/account_records.h"

#include <gtest/gtest.h>

#include <cmath>

#include "talvo/processor.h"

namespace talvo {
namespace {

// Checks the values that login records have before anything is filled in, how endpoints are looked
// up per product, and what counts when language-translation settings are compared.
TEST(AccountRecords, BeginAsAFailedLogin) {
  const ActivationEventDataInternal login;
  EXPECT_FALSE(login.result.success);
  EXPECT_EQ(login.result.error_type, SdkErrorType::UNKNOWN_FAILURE);
  // The conversion keeps just the host's part of the internal settings, so both records are held
  // to the same defaults.
  for (const Settings& settings : {login.settings, Settings(login.settings_internal)}) {
    EXPECT_TRUE(settings.is_outgoing_at_synthesis_ability_enabled);
    EXPECT_TRUE(settings.is_hear_your_voice_enabled);
    EXPECT_FALSE(settings.is_toggle_ability_enabled);
  }
}

TEST(AccountRecords, TellTheEndpointOfEachProduct) {
  const RemoteInferencingSettings settings{.at = {{"at.example"}}, .se = {{"se.example"}}};
  EXPECT_EQ(settings.ForModel(ModelType::AccentTranslation), "at.example");
  EXPECT_EQ(settings.ForModel(ModelType::SpeechEnhancement), "se.example");
  // Noise cancellation was given no entry above, and STT has no member to hold one; both give an
  // empty text.
  EXPECT_EQ(settings.ForModel(ModelType::NoiseCancellation), "");
  EXPECT_EQ(settings.ForModel(ModelType::STT), "");
}

TEST(LanguageTranslationConfig, IsTheSameWhateverItsCallback) {
  LanguageTranslationConfig config{.language_in = "en-US", .language_out = "es-ES"};
  LanguageTranslationConfig other = config;
  other.callback = [](TextFrame&&) {};
  EXPECT_EQ(config, other);
  other.crossfade_config = CrossfadeMixerConfig{.lo_gain = 0.5};
  EXPECT_NE(config, other);
  config.crossfade_config = other.crossfade_config;
  EXPECT_EQ(config, other);
  // NaN is not equal to itself, so the configurations differ although both hold the same value.
  config.crossfade_config->lo_gain = other.crossfade_config->lo_gain = std::nanf("");
  EXPECT_NE(config, other);
}

}  // namespace
}  // namespace talvo
