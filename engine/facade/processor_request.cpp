// What speaks against a request, then what it becomes.
#include "facade/processor_request.h"

#include <fmt/format.h>

#include <algorithm>

#include "catalogue/model_params.h"

namespace talvo {
namespace {

using Reason = ProcessorRefusal;

void CheckAttributes(const ProcessorAttributes& request) {
  const AudioAttributes& audio = request.audio_attributes;
  const auto refuse_if = [](bool wrong, const std::string& text) {
    if (wrong) throw ProcessorRefused(Reason::kInvalidAttributes, text);
  };
  refuse_if(audio.channels != 1 && audio.channels != 2,
            fmt::format("{} channels, but there must be 1 or 2", audio.channels));
  const auto& asr = request.asr_attributes;
  refuse_if((audio.cloud_inferencing || asr) && audio.sampling_rate == 0,
            "Set audio_attributes.sampling_rate");
  refuse_if(asr && !asr->callback_, "Set a callback for the transcripts in asr_attributes");
  refuse_if(asr && request.lt_config, "Set asr_attributes or a translation, not both");
  refuse_if(request.lt_config && !audio.model_name.empty(), "Set a model name or a translation, not both");
  refuse_if(!request.lt_config && audio.model_name.empty(), "Set a model name or a translation");
}

ProcessorRefused NotEntitledTo(const std::string& model_name) {
  return {Reason::kNotEntitled, fmt::format("Not entitled to the model '{}'", model_name)};
}

xlink::EntitledModel FindEntitledModel(const std::string& name, const cloud_interop::CloudSdkWrapper& cloud) {
  const auto models = cloud->get_entitled_models({name});
  if (!models) {
    throw ProcessorRefused(
        Reason::kFailed,
        fmt::format("The account service doesn't tell whether the user may have the model '{}'", name));
  }
  const auto model = std::ranges::find(*models, name, &xlink::EntitledModel::ml_model_key);
  if (model == models->end()) throw NotEntitledTo(name);
  return *model;
}

// The older account service knows no single models, and so has no feature keys for them.
xlink::EntitledModel CheckOlderProduct(const ProcessorAttributes& request, const UserSession& user) {
  if (request.asr_attributes) throw ProcessorRefused(Reason::kNotEntitled, "Not entitled to transcripts");
  const std::string& name = request.audio_attributes.model_name;
  if (!user.Has(ModelTypeFromModelName(name))) throw NotEntitledTo(name);
  return {};
}

}  // namespace

AudioProcessorAttributes CheckProcessorRequest(const ProcessorAttributes& request, const UserSession& user,
                                               const cloud_interop::CloudSdkWrapper& cloud) {
  if (!user.IsActive())
    throw ProcessorRefused(Reason::kNotActivated, "Not Activated, Activate before Creating Processor");
  CheckAttributes(request);

  const std::string& name = request.audio_attributes.model_name;
  AudioProcessorAttributes result{.host = request};
  if (request.lt_config) {
    if (!user.Has(ModelType::LanguageTranslation))
      throw ProcessorRefused(Reason::kNotEntitled, "Not entitled to language translation");
    result.model_type = ModelType::LanguageTranslation;
  } else {
    const xlink::EntitledModel model = cloud->get_portal_version() == xlink::kOlderAccountService
                                           ? CheckOlderProduct(request, user)
                                           : FindEntitledModel(name, cloud);
    result.model_type = request.asr_attributes ? ModelType::STT : ModelTypeFromModelName(name);
    result.feature_key = model.feature_key;
    result.feature_name = model.feature_name;
    std::ranges::replace(result.feature_name, ' ', '_');
    result.parent_feature_key = model.parent_feature_key;
  }
  return result;
}

}  // namespace talvo
