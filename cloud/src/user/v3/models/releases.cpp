// The choice of a release and of its link, and what the model takes from them.
#include "user/v3/models/releases.h"

#include <algorithm>

#include "user/v3/log.h"
#include "utils/http/url.h"
#include "utils/text/unicode.h"

namespace talvo_sdk::user::v3 {
namespace {

using model_service::ModelService;
using types::structs::ModelInfo;

// The order of the service decides, not the highest version. With SDK 2.0.1 and minimums 2.0.2,
// 2.0.1-beta and 2.0.1, the second is returned and only the first is noted as skipped. The pointer
// leads into `releases` and lives no longer than they do; it is null if none fits or the list is
// empty.
const ModelRelease* choose_release(const std::vector<ModelRelease>& releases,
                                   const text::Version& sdk_version, std::vector<std::string>& skipped) {
  for (const ModelRelease& release : releases) {
    if (release.min_app_version <= sdk_version) return &release;
    log.warn("Skipping model '{}' v{}. App version '{}' < minimum '{}'", release.feature_key, release.version,
             sdk_version.to_string(), release.min_app_version.to_string());
    skipped.push_back(release.version);
  }
  return nullptr;
}

// Must return lower case, since choose_link compares it with lowered link types. Any name but the
// exact "macOS" and "Windows" counts as Linux, an empty one too.
std::string_view platform_of(std::string_view operating_system) {
  if (operating_system == "macOS") return "mac";
  return operating_system == "Windows" ? "windows" : "linux";
}

// The query of a signed link is no part of it, and nothing is decoded.
std::string_view file_name_in(std::string_view url) {
  const std::string_view path = url.substr(0, url.find_first_of("?#"));
  // Without a slash, rfind gives npos, and npos + 1 is 0: the whole text is the name. A slash at
  // the end gives an empty name.
  return path.substr(path.rfind('/') + 1);
}

// Null means that no link has this type or that the first such link names no usable file. The
// caller treats both alike, and later links of the same type are not tried.
const DownloadLink* choose_link(const ModelRelease& release, std::string_view platform) {
  const auto link = std::ranges::find(release.download_links, platform, [](const DownloadLink& each) {
    return text::to_lower(each.link_type);
  });
  if (link == release.download_links.end()) return nullptr;
  // apply_link turns this name into a local path, so names such as "", "." and ".." must stop
  // here.
  if (model_service::is_plain_file_name(file_name_in(link->url))) return &*link;
  log.warn("The download URL of '{}' names no usable file: {}", release.feature_key,
           http::without_secrets(link->url));
  return nullptr;
}

// Dynamic is the default: no parameters, another key or another value all give true. The value is
// compared without regard to case, the key exactly.
bool is_dynamic_model(const ModelRelease& release) {
  return std::ranges::none_of(release.params, [](const ModelParam& param) {
    return param.param_key == "modelType" && text::to_lower(param.param_value) == "static";
  });
}

void apply_link(const ModelRelease& release, const DownloadLink& link, const ModelService& files,
                ModelInfo& model) {
  const std::string_view name = file_name_in(link.url);
  model.is_dynamic = is_dynamic_model(release);
  // Only ever set to false: a model that a server runs stays without a download even if its file
  // is absent.
  if (files.model_file_exists(name)) model.is_download_required = false;
  model.download_url = link.url;
  // Set also when the file is already there, since the path then tells where it lies.
  model.destination_path = files.model_file_path(name);
  model.expected_sha256 = link.sha256;
  // Accents read from the file name replace those of the settings. If the name tells none, or the
  // model is of another type, the settings' values stay.
  const auto named = files.model_info_from_filename(name);
  if (named && model.model_type == types::enums::ModelType::AccentTranslation) {
    model.source_accent = named->source_accent;
    model.target_accent = named->target_accent;
  }
  log.info("Updated ModelInfo '{}' with download URL: {}", release.feature_key,
           http::without_secrets(link.url));
}

void apply_remote_key(const ModelRelease& release, ModelInfo& model) {
  // Only a model that model_variants has left to a server gets past this. A missing key and an
  // empty one are the same here.
  if (model.is_download_required || release.ml_model_key.value_or("").empty()) return;
  model.ml_model_key = release.ml_model_key;
  log.info("Remote model '{}' mlModelKey='{}' is_dynamic={} (no download)", release.feature_key,
           *model.ml_model_key, model.is_dynamic);
}

}  // namespace

void process_model_release(const ModelReleasesResponse& response, const system_info::SystemInfo& system_info,
                           const ModelService& files, ModelInfo& model, std::vector<std::string>& skipped) {
  const ModelRelease* const release = choose_release(response.data.items, system_info.app_version, skipped);
  // Without a fitting release the model stays as it was. An empty list adds nothing to `skipped`,
  // so the caller keeps such a model.
  if (!release) return;
  if (const DownloadLink* link = choose_link(*release, platform_of(system_info.operating_system.name))) {
    apply_link(*release, *link, files, model);
  } else {
    apply_remote_key(*release, model);
  }
}

}  // namespace talvo_sdk::user::v3
