// In three parts: the course of a fetch, the copy on disk, the download.
#include "common/app_config/config_fetch_service.h"

#include <fstream>
#include <nlohmann/json.hpp>
#include <string_view>
#include <utility>
#include <vector>

#include "common/app_config/http_transfer.h"
#include "common/app_config/proxy_resolver.h"
#include "common/files.h"
#include "common/log.h"

namespace talvo {
namespace {

using nlohmann::json;

// Gets lists of headsets from a JSON document and hands them to a callback, either from a copy on
// disk or from a download on a thread of its own. FetchAsync chooses: the copy serves if the
// settings' timestamp is the one remembered and the copy has entries, otherwise a download starts.
// One mutex guards the callback, the override URL, the timestamp and the running flag, and is
// released before the callback is called. Shutdown clears the callback, asks the download to stop
// and joins its thread.
std::vector<std::string> Strings(const json& document, const char* key) {
  std::vector<std::string> strings;
  const auto list = document.find(key);
  // A missing key, or a value that is no list, gives an empty list rather than an error, so one
  // bad list doesn't spoil the other.
  if (list == document.end() || !list->is_array()) return strings;
  for (const json& item : *list)
    if (item.is_string()) strings.push_back(item.get<std::string>());
  return strings;
}

AppConfigData Headsets(const json& document) {
  return {.near_field_headsets = Strings(document, "NearFieldHeadsets"),
          .far_field_headsets = Strings(document, "FarFieldHeadsets")};
}

// The copy on disk, or nothing and a line in the log in the name of the operation.
std::optional<json> ReadCache(const std::string& directory, std::string_view operation) try {
  if (directory.empty()) return std::nullopt;
  const std::string path = fs::join(directory, ConfigFetchService::kCacheFileName);
  std::ifstream file;
  if (!fs::safe_open_file_read(path, file)) {
    Log().debug("ConfigFetchService::{}: cache file '{}' not found", operation, path);
    return std::nullopt;
  }
  // One byte more than allowed: if the read fills the whole buffer, the file is too large. A file
  // of exactly kMaxResponseSize bytes ends the read early and is accepted.
  std::string text(ConfigFetchService::kMaxResponseSize + 1, '\0');
  if (file.read(text.data(), std::ssize(text))) {
    Log().warn("ConfigFetchService::{}: cache file exceeds limit, skipping", operation);
    return std::nullopt;
  }
  // Only the bytes that were read are parsed; the zeros behind them would be a syntax error. An
  // empty file is one as well and ends in the handler below.
  return std::make_optional(json::parse(text.begin(), text.begin() + file.gcount()));
} catch (const std::exception& error) {
  Log().warn("ConfigFetchService::{}: JSON parse error: {}", operation, error.what());
  return std::nullopt;
}

}  // namespace

ConfigFetchService::ConfigFetchService(Callback on_fetched, std::string cache_dir, std::string default_url)
    : cache_dir_(std::move(cache_dir)),
      default_url_(std::move(default_url)),
      on_fetched_(std::move(on_fetched)) {
  // Runs before any download thread exists, so it needs no lock. With the timestamp restored, the
  // first fetch after a restart can already be served from disk.
  SeedTimestampFromCache();
}

void ConfigFetchService::SetOverrideUrl(const std::string& url) {
  const std::lock_guard lock(mutex_);
  override_url_ = url;
}

std::string ConfigFetchService::GetEffectiveUrl() const {
  const std::lock_guard lock(mutex_);
  return override_url_.empty() ? default_url_ : override_url_;
}

std::string ConfigFetchService::GetCachedSettingsTimestamp() const {
  const std::lock_guard lock(mutex_);
  return settings_timestamp_;
}

void ConfigFetchService::FetchAsync(const std::string& settings_timestamp) try {
  // GetEffectiveUrl takes the mutex itself, so it has to be called before the lock below.
  const std::string url = GetEffectiveUrl();
  std::unique_lock lock(mutex_);
  if (!on_fetched_) {
    Log().error("ConfigFetchService::FetchAsync: on_fetched_ callback is null, skipping fetch");
  } else if (url.empty()) {
    Log().warn("ConfigFetchService::FetchAsync: no CDN URL available, skipping SE headset CDN fetch");
  } else if (running_) {
    // The request is dropped, not queued, and its timestamp isn't remembered.
    Log().info("ConfigFetchService::FetchAsync: fetch already in progress, skipping");
  } else if (const std::optional<AppConfigData> copy = CopyFor(settings_timestamp)) {
    // The callback is copied under the lock and called without it, so it may use this service
    // again and Shutdown can clear the member meanwhile. Here it runs on the caller's thread,
    // before FetchAsync returns; after a download it runs on the download's thread.
    const Callback callback = on_fetched_;
    lock.unlock();
    callback(*copy);
  } else {
    // Without a timestamp the remembered one stays as it is.
    if (!settings_timestamp.empty()) settings_timestamp_ = settings_timestamp;
    StartDownload(url);
  }
} catch (const std::exception& error) {
  Log().warn("ConfigFetchService: exception during fetch: {}", error.what());
}

void ConfigFetchService::Shutdown() {
  // Locals are destroyed in reverse order, so the lock goes first and the join follows. Declared
  // the other way round, the join would happen under the mutex that the download thread needs to
  // finish, and both would wait forever.
  std::unique_ptr<Thread> thread;  // is joined as it ends, after the lock
  const std::lock_guard lock(mutex_);
  // From here on FetchAsync does nothing but log, and a download that is still under way finds no
  // callback to call.
  on_fetched_ = nullptr;
  stop_.request_stop();
  thread.swap(fetch_thread_);
}

// ---- The copy on disk ------------------------------------------------------------------------------------

void ConfigFetchService::SeedTimestampFromCache() {
  const std::optional<json> document = ReadCache(cache_dir_, "SeedTimestampFromCache");
  if (!document) return;
  const auto timestamp = document->find("settings_last_updated_at");
  // A copy without a usable timestamp leaves the remembered one empty, and an empty one never
  // matches, so the next fetch downloads.
  if (timestamp == document->end() || !timestamp->is_string()) return;
  settings_timestamp_ = timestamp->get<std::string>();
  Log().debug("ConfigFetchService::SeedTimestampFromCache: restored settings_timestamp='{}'",
              settings_timestamp_);
}

std::optional<AppConfigData> ConfigFetchService::LoadFromCache() const {
  const std::optional<json> document = ReadCache(cache_dir_, "LoadFromCache");
  if (!document) return std::nullopt;
  AppConfigData data = Headsets(*document);
  // A copy without any headsets counts as no copy, so that a download gets the chance to bring
  // some.
  if (data == AppConfigData{}) {
    Log().debug("ConfigFetchService::LoadFromCache: cache has no headset entries, skipping");
    return std::nullopt;
  }
  Log().debug(
      "ConfigFetchService::LoadFromCache: loaded {} near-field and {} far-field headset entries from cache",
      data.near_field_headsets.size(), data.far_field_headsets.size());
  return data;
}

// The copy, if it may take the place of a download.
std::optional<AppConfigData> ConfigFetchService::CopyFor(const std::string& settings_timestamp) const {
  // The caller must hold the mutex, since the remembered timestamp is read here. An empty
  // timestamp never matches, even when the remembered one is empty too.
  if (settings_timestamp.empty() || settings_timestamp != settings_timestamp_) return std::nullopt;
  std::optional<AppConfigData> copy = LoadFromCache();
  if (copy) {
    Log().info(
        "ConfigFetchService::FetchAsync: settings_timestamp='{}' unchanged — serving headset config from "
        "disk cache, skipping CDN download",
        settings_timestamp);
  } else {
    Log().info(
        "ConfigFetchService::FetchAsync: settings_timestamp unchanged but cache unreadable — proceeding with "
        "CDN download");
  }
  return copy;
}

// ---- The download ----------------------------------------------------------------------------------------

void ConfigFetchService::StartDownload(const std::string& url) {
  // Joining under the mutex can't block here: the caller has seen `running_` false, and clearing
  // it is the last thing the old thread does under the lock.
  fetch_thread_.reset();  // joins the thread before, which has done its work
  // The URL and the stop token are captured by value, because the thread outlives the call that
  // started it.
  fetch_thread_ = std::make_unique<Thread>("TalvoConfigTd", [this, url, stop = stop_.get_token()] {
    Fetch(url, stop);
    const std::lock_guard lock(mutex_);
    running_ = false;
  });
  // The caller still holds the mutex, so even a very quick download can clear the flag only after
  // it is set here. If the thread can't be created, the exception skips this line and a later
  // fetch can try again.
  running_ = true;
}

// Handles exceptions from the proxy lookup and from the callback as well, so the thread goes on to
// clear `running_`.
void ConfigFetchService::Fetch(const std::string& url, const std::stop_token& stop) try {
  const std::string proxy = CreateProxyResolver()->GetProxyForURL(url);
  // The query may be a signature.
  Log().info("ConfigFetchService: fetching config from '{}'", url.substr(0, url.find('?')));
  const AppConfigData data = Download(url, proxy, stop);
  std::unique_lock lock(mutex_);
  const Callback callback = on_fetched_;
  lock.unlock();
  // Called after a failed download too, then with empty lists. The callback is empty if Shutdown
  // came first.
  if (callback) callback(data);
} catch (const std::exception& error) {
  Log().warn("ConfigFetchService: exception during fetch: {}", error.what());
}

// Failures are logged and become empty data; the caller can't tell them from a document without
// headsets.
AppConfigData ConfigFetchService::Download(const std::string& url, const std::string& proxy,
                                           const std::stop_token& stop) try {
  const HttpResponse response = SendHttpRequest({.url = url,
                                                 .proxy = proxy,
                                                 .headers = {"Accept: application/json"},
                                                 .timeout = std::chrono::seconds(10),
                                                 .connect_timeout = std::chrono::seconds(5),
                                                 .max_body_size = kMaxResponseSize},
                                                stop);
  const std::string outcome =
      fmt::format("HTTP {} error_code:{} error:'{}'", response.status, response.error_code, response.error);
  Log().info("ConfigFetchService: {}", outcome);
  if (response.status != 200) {
    Log().warn("ConfigFetchService: fetch failed — {}", outcome);
    return {};
  }
  // Checked here as well as being passed to the transfer, so the limit holds before parsing
  // however the transfer applies it.
  if (response.body.size() > kMaxResponseSize) {
    Log().warn("ConfigFetchService: response exceeds {} bytes, rejecting", kMaxResponseSize);
    return {};
  }
  AppConfigData data = Headsets(json::parse(response.body));
  Log().info("ConfigFetchService: parsed {} near-field and {} far-field headset entries",
             data.near_field_headsets.size(), data.far_field_headsets.size());
  return data;
} catch (const json::exception& error) {
  Log().warn("ConfigFetchService: JSON parse failed: {}", error.what());
  return {};
} catch (const std::exception& error) {
  Log().warn("ConfigFetchService: exception during fetch: {}", error.what());
  return {};
}

}  // namespace talvo
