// Which models may be downloaded, and what the actor hears of their downloads.
#include "directory/directory.h"
#include "model_service/model_service.h"
#include "model_service/sha256.h"
#include "utils/http/url.h"
#include "utils/json/json.h"
#include "utils/log/log.h"

namespace talvo_sdk::model_service {
namespace {

namespace fs = std::filesystem;
using download::DownloadEvent;
using messaging::Messages;
using types::enums::ModelType;

const logging::Logger log("talvo_sdk::model_service", "ModelService");

std::uint8_t priority(ModelType type) {
  switch (type) {
    case ModelType::AccentTranslation:
      return 3;
    case ModelType::SpeechEnhancement:
      return 2;
    case ModelType::NoiseCancellation:
      return 1;
    default:
      return 0;
  }
}

bool has_digest(const ModelInfo& model) {
  return !model.expected_sha256.value_or("").empty();
}

// Something must vouch for the file: its digest, or else the certificate of its server.
bool can_be_trusted(const ModelInfo& model) {
  if (has_digest(model)) {
    const bool is_usable = is_sha256(*model.expected_sha256);
    if (!is_usable) log.warn("The SHA256 of {} is not the base64 of 32 bytes, skipping", short_code(model));
    return is_usable;
  }
  const auto url = http::Url::parse(*model.download_url);
  if (!url || url->scheme != "https") {
    log.warn("{} has no SHA256 and its address is not https, skipping", short_code(model));
    return false;
  }
  log.warn("{} has no SHA256 and is downloaded unchecked", short_code(model));
  return true;
}

download::Check digest_check(const ModelInfo& model) {
  if (!has_digest(model)) return {};
  return [digest = *model.expected_sha256, destination = *model.destination_path](
             const fs::path& file, const std::stop_token& stop) {
    const bool matches = validate_sha256(file, digest, stop).has_value();
    if (!matches && !stop.stop_requested())
      log.error("Invalid SHA256 hash for file {}", destination.native());
    return matches;
  };
}

download::DownloadItem download_item(const ModelInfo& model) {
  const std::string id = short_code(model);
  download::DownloadItem item{
      .download_url = *model.download_url,
      .destination_path = *model.destination_path,
      .id = id,
      .queue_key = id + (model.is_outbound ? " outbound" : " inbound"),  // some codes serve both directions
      .version = model.model_version,
      .priority = priority(model.model_type),
      .subject = model,
  };
  item.check = digest_check(model);
  return item;
}

}  // namespace

void ModelService::schedule_model_download(const std::vector<ModelInfo>& models) {
  ensure_dynamic_models_dir();
  for (const ModelInfo& model : models) {
    if (!may_download(model)) continue;
    log.debug("Scheduling download for {} v{} from {}", short_code(model), model.model_version,
              http::without_secrets(*model.download_url));
    download_manager_.ensure_processor_started();
    download_manager_.add_to_queue(download_item(model));
  }
}

void ModelService::stop_downloads() {
  download_manager_.stop();
}

void ModelService::set_download_time_window(std::optional<download::DownloadTimeWindow> window) {
  download_manager_.set_download_time_window(std::move(window));
}

void ModelService::set_download_throttle_speed(std::optional<std::uint64_t> kbps) {
  download_manager_.set_throttle_speed(kbps);
}

// Without the directory the downloads fail, and report that themselves.
void ModelService::ensure_dynamic_models_dir() const {
  if (const std::error_code error = talvo::platform::MakeDirectories(directories_.dynamic_models)) {
    log.error("Failed to create dynamic models directory '{}': {}", directories_.dynamic_models.native(),
              error.message());
  }
}

bool ModelService::may_download(const ModelInfo& model) const {
  if (!model.download_url) {
    log.warn("ModelInfo has no download_url, skipping");
    return false;
  }
  if (!model.destination_path) {
    log.warn("ModelInfo has no destination_path, skipping");
    return false;
  }
  const std::string name = model.destination_path->filename();
  if (!is_plain_file_name(name) || *model.destination_path != directories_.dynamic_models / name) {
    log.warn("{} is no file of the dynamic models directory, skipping", json::debug(*model.destination_path));
    return false;
  }
  return can_be_trusted(model);
}

// ---- On the thread that downloads

void ModelService::handle_download_event(const DownloadEvent& event) {
  switch (event.kind) {
    case DownloadEvent::Started:
      post(Messages::ModelDownloadStarted{event.item.destination_path.filename()}, "ModelDownloadStarted");
      break;
    case DownloadEvent::Completed:
      handle_download_completed(std::any_cast<ModelInfo>(event.item.subject));
      break;
    case DownloadEvent::Failed:
      post(Messages::ModelDownloadFailed{event.item.id, event.error, event.needs_new_link}, "message");
      break;
    case DownloadEvent::Cancelled:
      log.debug("download cancelled for {}", event.item.id);
      break;
  }
}

// One file may serve several of the selected models, or none of them any more.
void ModelService::handle_download_completed(ModelInfo model) {
  model.is_download_required = false;
  std::vector<ModelInfo> served = mark_as_present(*model.destination_path);
  if (served.empty()) served.push_back(std::move(model));
  for (ModelInfo& ready : served) {
    log.info("Sending ModelReady for model_type={} is_outbound={} version={}", json::debug(ready.model_type),
             ready.is_outbound, ready.model_version);
    post(Messages::ModelReady{{std::move(ready)}}, "ModelReady");
  }
}

std::vector<ModelInfo> ModelService::mark_as_present(const fs::path& file) {
  const std::lock_guard lock(mutex_);
  std::vector<ModelInfo> served;
  for (ModelInfo& model : selected_models_) {
    if (model.destination_path != file) continue;
    model.is_download_required = false;
    served.push_back(model);
  }
  return served;
}

void ModelService::post(Messages message, std::string_view name) const {
  if (!sender_.post(std::move(message))) log.error("Failed to send {}: channel closed", name);
}

}  // namespace talvo_sdk::model_service
