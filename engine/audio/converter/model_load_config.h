// What a voice converter is to load. One of the two functions at the end makes the record.
#pragma once

#include <optional>
#include <string>
#include <utility>

#include "talvo/enums.h"
#include "talvo/processor.h"

namespace talvo {

namespace nn {
struct SpeakerEmbeddingInfo;
}
struct ModelConfigOverrides;

struct ModelLoadConfig {
  // Of every product but language translation.
  struct ModelConfig {
    // On this machine. The pointers may be null; what they show must live until the model is loaded.
    std::string file;
    std::string key;  // of the model inside the file
    const nn::SpeakerEmbeddingInfo* speaker_info = nullptr;
    const ModelConfigOverrides* overrides = nullptr;

    // On the servers.
    std::string ml_model_key;       // the model; empty until it is known
    std::string speaker_embedding;  // whose voice, as base64 text
    bool use_pcm16 = false;         // send uncompressed sound
    std::string feature_key;        // the entitlement, for the servers' records
    std::string feature_name;
    std::string parent_feature_key;
  };

  struct LanguageConfig {
    std::string language_in;
    std::string language_out;
    std::string conversation_id;
    VoiceType voice_type = VoiceType::Masculine;
    std::optional<CrossfadeMixerConfig> crossfade;  // without it only the translation is heard
  };

  ModelType model_type = ModelType::NoiseCancellation;
  int proc_buf_ms = 0;  // length of the blocks that are converted, where the model file has no wish
  DeviceType device_type = DeviceType::Microphone;
  bool synth_enabled = false;
  std::optional<ModelConfig> model_config;
  std::optional<LanguageConfig> language_config;

  static ModelLoadConfig ForModel(DeviceType device, ModelType type, int proc_buf_ms, bool synth_enabled,
                                  ModelConfig model) {
    return {.model_type = type,
            .proc_buf_ms = proc_buf_ms,
            .device_type = device,
            .synth_enabled = synth_enabled,
            .model_config = std::move(model)};
  }

  static ModelLoadConfig ForLanguageTranslation(DeviceType device, int proc_buf_ms, bool synth_enabled,
                                                LanguageConfig languages) {
    return {.model_type = ModelType::LanguageTranslation,
            .proc_buf_ms = proc_buf_ms,
            .device_type = device,
            .synth_enabled = synth_enabled,
            .language_config = std::move(languages)};
  }
};

}  // namespace talvo
