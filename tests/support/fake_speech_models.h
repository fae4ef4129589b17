// Puts functions in the place of the models that the process transcribes and redacts with, for tests that
// need a model to wait, to fail or to tell what it was asked:
//
//   support::ReplacePii([](const std::string&) -> std::string { throw std::runtime_error("no"); });
//
// A controller's Initialize() loads the real ones, so this comes after it.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "mirvane/mirvane.h"
#include "pipeline/stages/model_manager.h"

namespace support {

namespace nn = talvo::nn;

template <typename Interface>
struct FakeModel : Interface {
  nn::Result<void> LoadUnifiedModel(const std::string&, const std::string&) override { return {}; }
  nn::Result<void> UnloadModel() override { return {}; }
};

inline void ReplaceStt(std::function<nn::Result<std::string>(const std::vector<float>&)> transcribe) {
  struct Stt : FakeModel<nn::ISTT> {
    nn::Result<std::string> Transcribe(const std::vector<float>& samples) override {
      return function(samples);
    }
    nn::Result<std::uint32_t> GetInputFrequency() override { return 16000U; }
    decltype(transcribe) function;
  };
  auto model = std::make_unique<Stt>();
  model->function = std::move(transcribe);
  talvo::ModelManager<nn::ISTT>::Instance().Reload([&] { return std::move(model); });
}

inline void ReplacePii(std::function<nn::Result<std::string>(const std::string&)> redact) {
  struct Pii : FakeModel<nn::IPIIRedaction> {
    nn::Result<std::string> Redact(const std::string& text) override { return function(text); }
    decltype(redact) function;
  };
  auto model = std::make_unique<Pii>();
  model->function = std::move(redact);
  talvo::ModelManager<nn::IPIIRedaction>::Instance().Reload([&] { return std::move(model); });
}

}  // namespace support
