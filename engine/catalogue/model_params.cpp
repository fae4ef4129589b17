// The grammar of model file names, and what follows from each product's code.
#include "catalogue/model_params.h"

#include <algorithm>
#include <regex>
#include <string_view>

#include "common/files.h"
#include "common/log.h"
#include "common/strings.h"

namespace talvo {
namespace {

// Turns the name of a model file into catalogue entries. A regular expression splits the name, the
// product code is looked up in a table that gives the type and directions, and each direction
// becomes an entry with its usual keys. Overrides can then replace the provider and keys of a
// finished entry. The parsers at the end turn single texts into enum values and fall back to a
// default instead of failing.
struct TypeCode {
  std::string_view text;
  ModelType type;
  bool outbound;
  bool inbound;
};

// Every code that the pattern in ModelsFromFileName accepts needs a row here, because the result
// of the lookup is used without checking for the end. A new code has to be added in both places.
constexpr TypeCode kTypeCodes[] = {
    {"AT", ModelType::AccentTranslation, true, false},
    {"OB-NC", ModelType::NoiseCancellation, true, false},
    {"IB-NC", ModelType::NoiseCancellation, false, true},
    {"SE", ModelType::SpeechEnhancement, true, true},
    {"SE-ST", ModelType::SpeechEnhancement, false, true},     // standard
    {"SE-ST-RT", ModelType::SpeechEnhancement, false, true},  // lets ringtones pass
    {"SE-VI-G", ModelType::SpeechEnhancement, true, false},   // isolates a voice, in general
    {"SE-VI-N", ModelType::SpeechEnhancement, true, false},   // or one near the microphone
    {"STT", ModelType::STT, true, false},
    {"PII", ModelType::PII, true, false},
    {"EOC", ModelType::EOC, true, false},
};

// Reads `model_type` and `outbound`, so both must be set before the call. Products other than
// accent translation and speech enhancement keep "snc_model" for both voices.
void SetUsualKeys(ModelParams& model) {
  model.masculine_key = model.feminine_key = "snc_model";
  if (model.model_type == ModelType::AccentTranslation) {
    model.masculine_key = "at_masculine_vi_n_vad";
    model.feminine_key = "at_feminine_vi_n_vad";
  } else if (model.model_type == ModelType::SpeechEnhancement) {
    model.masculine_key = model.feminine_key = model.outbound ? "se_vi_n_vad" : "se_st_vad_with_rt";
  }
}

}  // namespace

// Looks at `path`, not at `file_name`, so the answer means something only after the caller has
// filled in the path.
bool FileExists(const ModelParams& model) {
  return fs::file_exists(fs::path_to_string(model.path));
}

std::vector<ModelParams> ModelsFromFileName(const std::string& file_name) {
  // A file name is short, so the regular expression can't go deep. It is never destroyed: the SDK thread may be
  // reading a directory when the host's program ends.
  static const auto& pattern = *new std::regex(
      R"((AT|OB-NC|IB-NC|SE-VI-G|SE-VI-N|SE-ST-RT|SE-ST|SE|STT|PII|EOC)(\d+\.\d+(?:\.\d+)?)(Q)?)"
      R"((?:\.(BASE|AFRME|LATAM)\.(US|UK))?\.?(OV|ONNX)\.hdf5)");
  // For "SE-ST-RT3.0Q.ONNX.hdf5" the parts are 1 "SE-ST-RT", 2 "3.0", 3 "Q" and 6 "ONNX"; 4 and 5,
  // the accents, are unmatched.
  std::smatch parts;
  // The whole name has to match, so "AT1.0.BASE.US.OV.hdf5.bak" gives no entries.
  if (!std::regex_match(file_name, parts, pattern)) return {};
  const TypeCode& code = *std::ranges::find(kTypeCodes, parts[1].str(), &TypeCode::text);
  ModelParams model{.model_type = code.type,
                    .range = ParseModelRange(parts[1]),
                    .provider = ParseProvider(parts[6]),
                    .file_name = file_name,
                    .version = Version(parts[2]),
                    .quantized = parts[3].matched};
  if (code.type == ModelType::AccentTranslation) {
    // The pattern leaves accents optional for every product, so accent translation has to insist
    // on them here. Other products may carry them, but they are ignored.
    if (!parts[4].matched) {
      Log().warn("ModelDiscovery::ProcessModelFile: AT model missing accents: {}", file_name);
      return {};
    }
    model.accent_in = ParseModelAccent(parts[4]);
    model.accent_out = ParseModelAccent(parts[5]);
  }
  std::vector<ModelParams> models;
  // The same object serves both rounds. The keys are set anew in each, since those of speech
  // enhancement depend on the direction: "SE2.1.OV.hdf5" gets "se_vi_n_vad" outbound, then
  // "se_st_vad_with_rt" inbound.
  for (const bool outbound : {true, false}) {
    if (!(outbound ? code.outbound : code.inbound)) continue;
    model.outbound = outbound;
    SetUsualKeys(model);
    models.push_back(model);
  }
  return models;
}

void ApplyOverrides(const ModelConfigOverrides& overrides, ModelParams& model) {
  if (overrides.model_type != model.model_type) return;
  // The provider is replaced even if the overrides name no keys; empty keys, in contrast, leave
  // the usual ones in place.
  model.provider = overrides.provider;
  if (!overrides.masculine.empty()) {
    model.masculine_key = overrides.masculine;
    // For speech enhancement one key stands for both voices. A feminine key of its own is applied
    // afterwards and therefore wins.
    if (model.model_type == ModelType::SpeechEnhancement) model.feminine_key = overrides.masculine;
  }
  if (!overrides.feminine.empty()) model.feminine_key = overrides.feminine;
  Log().debug("ModelParams: Using overrides for model: {} (provider {}, keys {}, {})", model.file_name,
              GetEnumName(model.provider), model.masculine_key, model.feminine_key);
}

ModelAccent ParseModelAccent(const std::string& text) {
  return ParseEnumName(text, ModelAccent::BASE);
}

Provider ParseProvider(const std::string& text) {
  return ParseEnumName(text, Provider::OV);
}

// The pieces are searched for anywhere in the text, which is why a code alone works as well as a
// whole name. "SE-ST" contains none of them and is Standard.
ModelRange ParseModelRange(const std::string& text) {
  if (text.find("VI-G") != std::string::npos) return ModelRange::VoiceIsolationGeneral;
  if (text.find("VI-N") != std::string::npos) return ModelRange::VoiceIsolationNearField;
  if (text.find("ST-RT") != std::string::npos) return ModelRange::StandardRingtonePassthrough;
  return ModelRange::Standard;
}

ModelType ModelTypeFromModelName(const std::string& model_name) {
  std::string name = model_name;
  ToLower(name);
  constexpr std::pair<const char*, ModelType> kProducts[] = {{"nc", ModelType::NoiseCancellation},
                                                             {"se", ModelType::SpeechEnhancement},
                                                             {"lt", ModelType::LanguageTranslation},
                                                             {"at", ModelType::AccentTranslation}};
  // The order of the list decides when several letters occur: "se_nc" contains both "nc" and "se"
  // and is taken for noise cancellation.
  for (const auto& [letters, type] : kProducts) {
    if (name.find(letters) != std::string::npos) return type;
  }
  Log().warn("SdkImpl: Invalid Model Name passed");
  return ModelType::NoiseCancellation;
}

}  // namespace talvo
