// Functions in the place of the models that transcribe and redact, for tests that need a model to wait, to
// fail or to tell what it was asked:
//
//   PiiContext context(support::Hold(support::FakePii([](const std::string&) { return "hidden"; })));
//
// A controller takes such a model for that of its file when the file's holder has it already.
#pragma once

#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "mirvane/mirvane.h"
#include "pipeline/stages/model_manager.h"

namespace support {

namespace nn = talvo::nn;

template <typename T>
talvo::SharedModel<T> Hold(std::unique_ptr<T> model,
                           talvo::SharedModel<T> holder = std::make_shared<talvo::ModelManager<T>>()) {
  holder->Load([&] { return std::move(model); });
  if (model) throw std::logic_error("The holder has a model already");
  return holder;
}

template <typename Interface>
struct FakeModel : Interface {
  nn::Result<void> LoadUnifiedModel(const std::string&, const std::string&) override { return {}; }
  nn::Result<void> UnloadModel() override { return {}; }
};

inline std::unique_ptr<nn::ISTT> FakeStt(
    std::function<nn::Result<std::string>(const std::vector<float>&)> transcribe) {
  struct Stt : FakeModel<nn::ISTT> {
    nn::Result<std::string> Transcribe(const std::vector<float>& samples) override {
      return function(samples);
    }
    nn::Result<std::uint32_t> GetInputFrequency() override { return 16000U; }
    decltype(transcribe) function;
  };
  auto model = std::make_unique<Stt>();
  model->function = std::move(transcribe);
  return model;
}

inline std::unique_ptr<nn::IPIIRedaction> FakePii(
    std::function<nn::Result<std::string>(const std::string&)> redact) {
  struct Pii : FakeModel<nn::IPIIRedaction> {
    nn::Result<std::string> Redact(const std::string& text) override { return function(text); }
    decltype(redact) function;
  };
  auto model = std::make_unique<Pii>();
  model->function = std::move(redact);
  return model;
}

}  // namespace support
