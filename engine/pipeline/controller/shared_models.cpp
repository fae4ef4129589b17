// How each of the three models is loaded into its holder.
#include "pipeline/controller/shared_models.h"

#include <exception>
#include <memory>
#include <string>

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

}  // namespace

SharedModels::SharedModels(const QsiRuntimeConfig& config, const std::stop_token& abandoned) {
  for (const auto load : {&SharedModels::LoadStt, &SharedModels::LoadPii, &SharedModels::LoadEoc}) {
    if (!abandoned.stop_requested()) (this->*load)(config);
  }
}

void SharedModels::LoadStt(const QsiRuntimeConfig& config) {
  const std::string& path = config.stt_model_path;
  ModelManager<nn::ISTT>& holder = stt_.emplace().holder;
  holder.Reload([&] {
    std::unique_ptr<nn::ISTT> model = Load(nn::MirvaneSTT_Create, "ISTT", path, config.stt_key);
    if (!model) return model;
    AddTextStage(*model, &nn::ISTT::LoadPnCModel, path, config.pnc_key);
    AddTextStage(*model, &nn::ISTT::LoadITN, path, config.itn_key);
    ReadSttRate(*model);
    if (!model->SetActiveDecoder(nn::DecoderType::beam_search))
      Log().warn("QSIController: beam search decoder not available, falling back to greedy");
    Log().info("QSIController::Initialize: STT model loaded from '{}', input frequency: {} Hz", path,
               stt_rate_);
    return model;
  });
  if (!holder.IsLoaded()) stt_.reset();
}

void SharedModels::ReadSttRate(nn::ISTT& model) {
  if (const nn::Result<std::uint32_t> rate = model.GetInputFrequency(); rate.ok() && rate.value() > 0) {
    stt_rate_ = rate.value();
  } else {
    Log().warn("QSIController: STT GetInputFrequency failed, using default {}", kDefaultSampleRate);
  }
}

void SharedModels::LoadPii(const QsiRuntimeConfig& config) {
  const std::string& path = config.pii_model_path;
  ModelManager<nn::IPIIRedaction>& holder = pii_.emplace().holder;
  if (fs::file_exists(path)) {
    holder.Reload([&] {
      auto model = Load(nn::MirvanePIIRedaction_Create, "IPIIRedaction", path, config.pii_key);
      if (model) Log().info("QSIController::Initialize: PII model loaded from '{}'", path);
      return model;
    });
  } else {
    Log().debug("QSIController::Initialize: PII model not found, skipping: {}", path);
  }
  if (!holder.IsLoaded()) pii_.reset();
}

void SharedModels::LoadEoc(const QsiRuntimeConfig& config) {
  const std::string& path = config.eoc_model_path;
  ModelManager<nn::IEOC>& holder = eoc_.emplace().holder;
  if (fs::file_exists(path)) {
    holder.Reload([&] {
      auto model = Load(nn::MirvaneEOC_Create, "IEOC", path, config.eoc_key);
      if (model) Log().info("QSIController::Initialize: EOC model loaded from '{}'", path);
      return model;
    });
  } else {
    Log().debug("QSIController::Initialize: EOC model not found, skipping: {}", path);
  }
  if (!holder.IsLoaded()) eoc_.reset();
}

}  // namespace talvo
