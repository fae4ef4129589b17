// How each of the three models is loaded, when nobody has it yet.
#include "pipeline/controller/shared_models.h"

#include <exception>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "common/files.h"
#include "common/log.h"

namespace talvo {
namespace {

// Null when the library gives no object. Throws when the file doesn't load.
template <typename T>
std::unique_ptr<T> Load(T* (*create)(), const char* interface, const std::string& path,
                        const std::string& key) {
  std::unique_ptr<T> model(create());
  if (!model) {
    Log().error("QSIController::Initialize: failed to create {}", interface);
  } else if (const nn::Result<void> loaded = model->LoadUnifiedModel(path, key); !loaded.ok()) {
    throw nn::Exception(loaded.error());
  }
  return model;
}

// Transcripts are of use without punctuation and written numbers too.
void AddTextStage(nn::ISTT& model, void (nn::ISTT::*load)(const std::string&, const std::string&),
                  const std::string& path, const std::string& key) {
  if (key.empty()) return;
  try {
    (model.*load)(path, key);
  } catch (const std::exception& error) {
    Log().warn("QSIController::Initialize: going on without the model '{}' of '{}': {}", key, path,
               error.what());
  }
}

std::unique_ptr<nn::ISTT> LoadStt(const QsiRuntimeConfig& config) {
  const std::string& path = config.stt_model_path;
  std::unique_ptr<nn::ISTT> model = Load(nn::MirvaneSTT_Create, "ISTT", path, config.stt_key);
  if (!model) return model;
  AddTextStage(*model, &nn::ISTT::LoadPnCModel, path, config.pnc_key);
  AddTextStage(*model, &nn::ISTT::LoadITN, path, config.itn_key);
  if (!model->SetActiveDecoder(nn::DecoderType::beam_search))
    Log().warn("QSIController: beam search decoder not available, falling back to greedy");
  return model;
}

template <typename T, typename Factory>
SharedModel<T> Share(const std::string& path, std::vector<std::string> keys, const Factory& load,
                     const std::stop_token& abandoned) {
  SharedModel<T> model = ModelManager<T>::Of(path, std::move(keys));
  return model->Load(load, abandoned) ? model : nullptr;
}

// For a model that a call can do without: null when there is no file.
template <typename T>
SharedModel<T> ShareIfThere(const char* kind, T* (*create)(), const char* interface, const std::string& path,
                            const std::string& key, const std::stop_token& abandoned) {
  if (!fs::file_exists(path)) {
    Log().debug("QSIController::Initialize: {} model not found, skipping: {}", kind, path);
    return nullptr;
  }
  SharedModel<T> model = Share<T>(
      path, {key}, [&] { return Load(create, interface, path, key); }, abandoned);
  if (model) Log().info("QSIController::Initialize: {} model loaded from '{}'", kind, path);
  return model;
}

}  // namespace

SharedModels::SharedModels(const QsiRuntimeConfig& config, const std::stop_token& abandoned)
    : stt_(Share<nn::ISTT>(
          config.stt_model_path, {config.stt_key, config.pnc_key, config.itn_key},
          [&] { return LoadStt(config); }, abandoned)),
      pii_(ShareIfThere("PII", nn::MirvanePIIRedaction_Create, "IPIIRedaction", config.pii_model_path,
                        config.pii_key, abandoned)),
      eoc_(ShareIfThere("EOC", nn::MirvaneEOC_Create, "IEOC", config.eoc_model_path, config.eoc_key,
                        abandoned)) {
  if (!stt_) return;
  ReadSttRate();
  Log().info("QSIController::Initialize: STT model loaded from '{}', input frequency: {} Hz",
             config.stt_model_path, stt_rate_);
}

void SharedModels::ReadSttRate() {
  const nn::Result<std::uint32_t> rate =
      stt_->Execute([](nn::ISTT& model) { return model.GetInputFrequency(); });
  if (rate.ok() && rate.value() > 0) {
    stt_rate_ = rate.value();
  } else {
    Log().warn("QSIController: STT GetInputFrequency failed, using default {}", kDefaultSampleRate);
  }
}

}  // namespace talvo
