// A host program for tests: an SDK whose services are played by a demo account, with models from
// build/models.
//
//   Host host;
//   host.params.events.activation_notify = ...;
//   const auto sdk = host.CreateSdk();
//   host.server.wait_for("POST /oauth2/api-key/login");
#pragma once

#include <cstdlib>
#include <functional>
#include <memory>
#include <utility>

#include "loopback/demo_account.h"
#include "models/test_models.h"
#include "support/temporary_directory.h"
#include "talvo/sdk.h"

namespace talvo {

struct Host {
  Host() {
    setenv("TALVO_SERVICES", server.services_file().c_str(), 1);
    account.serve(server);
    params.env = EnvironmentType::dev;
    params.storage_dir = directory.path();
    params.models_dir = test::PackagedModels();
  }

  std::shared_ptr<ITalvoAppSdk> CreateSdk() const { return CreateTalvoAppSdk(params); }

  // Noise cancellation on this machine.
  static ProcessorAttributes LocalProcessor() {
    ProcessorAttributes attributes;
    attributes.audio_attributes = {.sampling_rate = 16000, .model_name = "nc", .cloud_inferencing = false};
    return attributes;
  }

  // Transcription with redaction.
  static ProcessorAttributes Transcriber(std::function<void(TextFrame&&)> callback) {
    return {.audio_attributes = {.sampling_rate = 16000, .model_name = "stt"},
            .asr_attributes = ASRAttributes{.redaction = true, .callback_ = std::move(callback)}};
  }

  loopback::Server server;
  loopback::DemoAccount account;
  support::TemporaryDirectory directory;
  AppInitParams params;
};

}  // namespace talvo
