// The selected models, and what the names in the two directories tell.
#include "model_service/model_service.h"

#include <algorithm>

#include <fmt/format.h>

#include "directory/directory.h"
#include "types/model_file_name.h"
#include "utils/download/partial_file.h"

namespace talvo_sdk::model_service {
namespace {

namespace fs = std::filesystem;
using types::enums::ModelType;
using user::UserError;

// What the type code at the beginning of a file's name stands for. A plain "SE" tells no direction.
struct TypeCode {
  // Compared as a whole with the code that the parsed name carries, so "SE-ST" doesn't match
  // "SE-ST-RT" and the order of the table has no effect.
  std::string_view code;
  ModelType model_type;
  // The codes that name no direction (AT, STT, PII, EOC) count as outbound.
  bool is_outbound;
  std::vector<std::string> PackagedModelFiles::*packaged_list;  // null: not collected
};

// A code that isn't listed makes its file no model at all: model_info_from_filename gives none for
// it, and get_packaged_model_files passes over it.
constexpr TypeCode kTypeCodes[] = {
    {"AT", ModelType::AccentTranslation, true, &PackagedModelFiles::at},
    {"IB-NC", ModelType::NoiseCancellation, false, &PackagedModelFiles::ib_nc},
    {"OB-NC", ModelType::NoiseCancellation, true, &PackagedModelFiles::ob_nc},
    {"SE-VI-G", ModelType::SpeechEnhancement, true, &PackagedModelFiles::se_vi_g},
    {"SE-VI-N", ModelType::SpeechEnhancement, true, &PackagedModelFiles::se_vi_n},
    {"SE-ST-RT", ModelType::SpeechEnhancement, false, &PackagedModelFiles::se_st_rt},
    {"SE-ST", ModelType::SpeechEnhancement, false, &PackagedModelFiles::se_st},
    {"STT", ModelType::STT, true, nullptr},
    {"PII", ModelType::PII, true, nullptr},
    {"EOC", ModelType::EOC, true, nullptr},
};

// Null stands both for a name that couldn't be parsed and for an unknown code. The result points
// into the static table, so it outlives a temporary argument.
const TypeCode* type_code_of(const std::optional<types::ModelFileName>& name) {
  if (!name) return nullptr;
  const auto* const found = std::ranges::find(kTypeCodes, name->type_code, &TypeCode::code);
  return found == std::end(kTypeCodes) ? nullptr : found;
}

bool is_there(const fs::path& path) {
  // With an error code exists() returns false instead of throwing, so a path that can't be
  // examined counts as absent.
  std::error_code unknown;
  return fs::exists(path, unknown);
}

// The order of `models` decides: with OB-NC3.0 and OB-NC4.0 both on disk, the one that comes first
// is reported, even if a packaged one exists too.
std::string file_in_use(const std::vector<ModelInfo>& models, ModelType type, bool is_outbound,
                        const std::vector<std::string>& packaged) {
  for (const ModelInfo& model : models) {
    // A model still marked for download is passed over without a look at the disk.
    if (model.model_type != type || model.is_outbound != is_outbound || model.is_download_required) continue;
    if (model.destination_path && is_there(*model.destination_path))
      return model.destination_path->filename();
  }
  // The packaged lists are sorted, so this is the first name in text order: AT2.1 out of AT2.2,
  // AT2.1 and AT2.3.
  return packaged.empty() ? "" : packaged.front();
}

// Empty for the models that telemetry doesn't name.
std::string telemetry_key(const ModelInfo& model) {
  // Noise cancellation has a key for the outbound direction only. The other three keys don't
  // depend on the direction, so two records that differ just in that share one.
  switch (model.model_type) {
    case ModelType::NoiseCancellation:
      return model.is_outbound ? "NC" : "";
    case ModelType::AccentTranslation:
    case ModelType::STT:
    case ModelType::PII:
      return short_code(model);
    default:
      return "";
  }
}

// Goes by a version that is a full name, such as "se_outbound_vi_g_1.0". A bare "1.0", as read
// from a file's name, has no "se_" and gets the general code of its direction, "SE-VI" or "SE-ST".
std::string enhancement_code(const ModelInfo& model) {
  const std::string_view name = model.model_version;
  if (model.is_outbound) {
    if (name.starts_with("se_outbound_vi_g_")) return "SE-VI-G";
    if (name.starts_with("se_outbound_vi_n_")) return "SE-VI-N";
    return name.starts_with("se_") ? "SE" : "SE-VI";
  }
  // Must come before the next test: "se_inbound_st_rt_1.0" also begins with "se_inbound_st_" and
  // would end as "SE-ST".
  if (name.starts_with("se_inbound_st_rt_")) return "SE-ST-RT";
  return name.starts_with("se_") && !name.starts_with("se_inbound_st_") ? "SE" : "SE-ST";
}

}  // namespace

bool is_plain_file_name(std::string_view name) {
  // An empty name or "." would lead to the directory itself, and a slash out of it. A null
  // character would end the path early for the system, so "x\0y" would reach the file "x".
  return !name.empty() && name != "." && name != ".." && name.find('/') == std::string_view::npos &&
         name.find('\0') == std::string_view::npos && !name.ends_with(download::kPartialSuffix);
}

std::string short_code(const ModelInfo& model) {
  switch (model.model_type) {
    case ModelType::NoiseCancellation:
      return model.is_outbound ? "OB-NC" : "IB-NC";
    case ModelType::AccentTranslation:
      return "AT";
    case ModelType::SpeechEnhancement:
      return enhancement_code(model);
    case ModelType::STT:
      return "STT";
    case ModelType::PII:
      return "PII";
    case ModelType::EOC:
      return "EOC";
    // Named instead of a default label, so that a compiler which checks switches can point here
    // when ModelType grows.
    case ModelType::LanguageTranslation:
    case ModelType::Unknown:
      break;
  }
  return "Unknown";
}

ModelService::ModelService(tasks::Runtime& runtime, ModelDirectories directories, messaging::Sender sender)
    : directories_(std::move(directories)),
      sender_(std::move(sender)),
      download_manager_(runtime, [this](const auto& event) { handle_download_event(event); }) {}

// ---- The selected models

std::vector<ModelInfo> ModelService::get_selected_models() const {
  // The caller gets a copy and reads it without the lock; later changes don't show in it.
  const std::lock_guard lock(mutex_);
  return selected_models_;
}

void ModelService::set_selected_models(std::vector<ModelInfo> models) {
  const std::lock_guard lock(mutex_);
  selected_models_ = std::move(models);
}

// ---- The files

bool ModelService::model_file_exists(std::string_view name) const {
  // The name is checked before a path is made of it, because joining a directory with an absolute
  // name drops the directory.
  return is_plain_file_name(name) && is_there(model_file_path(name));
}

fs::path ModelService::model_file_path(std::string_view name) const {
  const fs::path downloaded = directories_.dynamic_models / name;
  const fs::path packaged = directories_.models / name;
  // The disk is asked at each call, so the answer for one name can change from the packaged path
  // to the downloaded one.
  return !is_there(downloaded) && is_there(packaged) ? packaged : downloaded;
}

std::optional<ModelInfo> ModelService::model_info_from_filename(std::string_view name) const {
  const auto parts = types::ModelFileName::parse(name);
  const TypeCode* const type = type_code_of(parts);
  // Also covers a name that couldn't be parsed, so `parts` holds a value from here on.
  if (!type) return {};
  // "AT2.1.4Q.IND.UK.OV.hdf5" becomes an outbound AccentTranslation of version 2.1.4. Address and
  // digest stay unset, since a name doesn't tell them.
  ModelInfo model{
      .model_type = type->model_type,
      .is_outbound = type->is_outbound,
      .is_download_required = !model_file_exists(name),
      .model_version = std::string(parts->version),
      .destination_path = model_file_path(name),
      .model_retentions_limit = 1,
  };
  if (model.model_type == ModelType::AccentTranslation && !parts->source_accent.empty()) {
    model.source_accent = parts->source_accent;
    model.target_accent = parts->target_accent;
  }
  return model;
}

Expected<PackagedModelFiles, UserError> ModelService::get_packaged_model_files() const {
  std::error_code error;
  std::vector<fs::path> paths = talvo::platform::FilesIn(directories_.models, error);
  if (error) {
    return user::fail({UserError::Io, fmt::format("{}: {}", directories_.models.native(), error.message())});
  }
  // file_in_use and the telemetry take the front of a list, so the order must not depend on how
  // the directory was read.
  std::ranges::sort(paths);
  PackagedModelFiles files;
  for (const fs::path& path : paths) {
    const std::string name = path.filename();
    const TypeCode* const type = type_code_of(types::ModelFileName::parse(name));
    // Without a list, as for STT, PII and EOC, the file is left out.
    if (type && type->packaged_list) (files.*type->packaged_list).push_back(name);
  }
  return files;
}

Expected<PackagedModels, UserError> ModelService::get_models_for_request(
    const std::vector<ModelInfo>& models) const {
  // An unreadable packaged directory fails the whole request, even if each kind has a downloaded
  // file: the lambda runs only on success.
  return get_packaged_model_files().map([&](const PackagedModelFiles& packaged) {
    return PackagedModels{
        .at = file_in_use(models, ModelType::AccentTranslation, true, packaged.at),
        .nc_in = file_in_use(models, ModelType::NoiseCancellation, false, packaged.ib_nc),
        .nc_out = file_in_use(models, ModelType::NoiseCancellation, true, packaged.ob_nc),
    };
  });
}

Expected<PackagedModels, UserError> ModelService::get_models_for_heartbeat() const {
  // Works on a copy, so the mutex isn't held while the disk is read.
  return get_models_for_request(get_selected_models());
}

// Of several versions for one key the first counts.
Expected<std::map<std::string, std::string>, UserError> ModelService::resolve_telemetry_model_versions(
    const std::vector<ModelInfo>& models) const {
  const auto packaged = get_packaged_model_files();
  if (!packaged) return user::fail(packaged.error());

  std::map<std::string, std::string> versions;
  const auto add = [&](const ModelInfo& model) {
    const std::string key = telemetry_key(model);
    if (key.empty() || !model.destination_path) return;
    // Unlike file_in_use this ignores `is_download_required` and looks for the bare name in both
    // directories, not just at the destination.
    if (model_file_exists(model.destination_path->filename().native())) {
      versions.try_emplace(key, model.model_version);
    }
  };
  // The given models go first, so a packaged version fills only a key that they left open.
  std::ranges::for_each(models, add);
  // Just these two lists can add something: inbound noise cancellation has no key, and packaged
  // STT and PII files aren't collected.
  for (const auto* names : {&packaged->at, &packaged->ob_nc}) {
    if (names->empty()) continue;
    if (const auto model = model_info_from_filename(names->front())) add(*model);
  }
  return versions;
}

}  // namespace talvo_sdk::model_service
