// C records and what a C host fills in, without an SDK behind them.
#include "c_api/records.h"

#include <gmock/gmock.h>

#include <span>
#include <string>

#include "c_api/requests.h"

namespace talvo::c_api {
namespace {

using testing::ElementsAre;
using testing::IsNull;

TEST(RecordsTest, HoldsAllThatItPointsTo) {
  UniqueRecord<talvo_activation_event_data> login;
  {
    ActivationEventData from;
    from.result = {false, SdkErrorType::SESSION_EXISTS, "Elsewhere"};
    from.user_info.first_name = "Zoë";
    from.features = {ModelType::EOC, ModelType::NoiseCancellation};
    from.settings.inbound_requested_synthesis_state = true;
    LtConfiguration& translation = from.settings.lt_configuration.emplace();
    translation.lt_available_languages = {{"en-US", "English", false}, {"es-ES", "Español", true}};
    translation.lt_audio_crossfade_config = {.crossfade_ducking_level = 0.5F};
    from.settings.qsi_configuration.emplace().pii_model_version = "2.1";
    from.workspace_id = -7;
    login = MakeRecord(from);
  }
  EXPECT_EQ(login->result.error_type, TALVO_ERROR_SESSION_EXISTS);
  EXPECT_STREQ(login->result.message, "Elsewhere");
  EXPECT_STREQ(login->user_info.first_name, "Zoë");
  EXPECT_STREQ(login->user_info.last_name, "");
  EXPECT_THAT(std::span(login->features, login->features_count),
              ElementsAre(TALVO_MODEL_EOC, TALVO_MODEL_NOISE_CANCELLATION));
  EXPECT_THAT(login->settings.outbound_requested_synthesis_state, IsNull());
  EXPECT_TRUE(*login->settings.inbound_requested_synthesis_state);

  const talvo_lt_configuration& translation = *login->settings.lt_configuration;
  ASSERT_EQ(translation.lt_available_languages_count, 2);
  EXPECT_STREQ(translation.lt_available_languages[1].display_text, "Español");
  EXPECT_TRUE(translation.lt_available_languages[1].is_beta);
  EXPECT_EQ(translation.lt_audio_crossfade_config->crossfade_ducking_level, 0.5F);
  EXPECT_STREQ(login->settings.qsi_configuration->pii_model_version, "2.1");
  EXPECT_THAT(login->settings.qsi_configuration->stt_model_version, IsNull());
  EXPECT_EQ(login->workspace_id, -7);
}

TEST(RequestsTest, CallTheHostBackWithCRecords) {
  const talvo_crossfade_mixer_config crossfade{.debounce_ms = 40};
  std::string heard;
  talvo_language_translation_config translation{.language_in = "en-US", .crossfade_config = &crossfade};
  translation.user_data = &heard;
  translation.callback = [](const talvo_text_frame* frame, void* user_data) {
    const talvo_transcript_data& transcript = frame->transcript_data;
    for (const auto& segment : std::span(transcript.complete, transcript.complete_count))
      static_cast<std::string*>(user_data)->append(segment.text);
  };
  talvo_processor_attributes attributes = talvo_processor_attributes_default();
  attributes.lt_config = &translation;

  const ProcessorAttributes request = FromC(attributes);
  EXPECT_EQ(request.lt_config->language_in, "en-US");
  EXPECT_EQ(request.lt_config->language_out, "");
  EXPECT_EQ(request.lt_config->crossfade_config->debounce_ms, 40);
  request.lt_config->callback({.transcript_data_ = {.complete = {{.text = "one "}, {.text = "two"}}}});
  EXPECT_EQ(heard, "one two");
  EXPECT_FALSE(request.asr_attributes || request.audio_attributes.audio_pipeline_state_notify);

  talvo_init_params params = talvo_init_params_default();
  params.events.user_data = &heard;
  params.events.model_ready_notify = [](const talvo_model_ready_status* models, size_t count,
                                        void* user_data) {
    for (const auto& model : std::span(models, count))
      static_cast<std::string*>(user_data)->append(model.model_version);
  };
  FromC(params).events.model_ready_notify({{.model_version = ", 2.0"}, {.model_version = ", 2.1"}});
  EXPECT_EQ(heard, "one two, 2.0, 2.1");
}

// Whatever the defaults of C++ are, C hosts begin with them.
TEST(RequestsTest, BeginWithTheDefaultsOfCpp) {
  const AudioAttributes audio{.sampling_rate = 8000,
                              .channels = 2,
                              .model_name = "nc",
                              .cloud_inferencing = false,
                              .cloud_inferencing_params = {.use_pcm16 = true}};
  const talvo_audio_attributes in_c =
      DefaultOf(ProcessorAttributes{.audio_attributes = audio}).audio_attributes;
  EXPECT_EQ(in_c.sampling_rate, 8000);
  EXPECT_EQ(in_c.channels, 2);
  EXPECT_THAT(in_c.model_name, IsNull());
  EXPECT_FALSE(in_c.cloud_inferencing);
  EXPECT_TRUE(in_c.cloud_inferencing_params.use_pcm16);
  EXPECT_TRUE(DefaultOf(SynthesisParams{.enable = true}).enable);

  const AppInitParams params = FromC(DefaultOf(InitParams()));
  EXPECT_EQ(params.env, EnvironmentType::prod);
  EXPECT_EQ(params.storage_dir, "./");
  EXPECT_EQ(params.dyn_models_dir, "");
}

TEST(StatusTest, HasATextForPeople) {
  const char* const texts[] = {"OK",
                               "invalid argument",
                               "SDK not activated",
                               "model not entitled",
                               "out of memory",
                               "internal error",
                               "unknown status"};
  for (int status = 0; status < 7; ++status) EXPECT_STREQ(talvo_status_message(status), texts[status]);
}

}  // namespace
}  // namespace talvo::c_api
