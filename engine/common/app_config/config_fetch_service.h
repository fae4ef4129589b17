// Gets the app-config document: from the vendor's content-delivery host, or from a copy on disk as long as the
// user's settings have not changed. It serves the SDK's own devices, which no host can reach on Linux.
//
//   ConfigFetchService service(on_fetched, cache_dir, default_url);
//   service.SetOverrideUrl(url_in_the_settings);
//   service.FetchAsync(settings_timestamp);
//
// `on_fetched` runs on a thread of the service after a download, with empty lists after one that failed, and
// inside FetchAsync for the copy. It must not shut the service down. The copy, "config.json" in the cache
// directory, is only read here. Any thread may call any operation; failures are logged, not thrown.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "common/app_config/app_config_data.h"
#include "common/threads.h"

namespace talvo {

class ConfigFetchService {
 public:
  using Callback = std::function<void(const AppConfigData&)>;

  static constexpr const char* kCacheFileName = "config.json";
  static constexpr std::size_t kMaxResponseSize = 1 << 20;  // of the copy too

  // Without a directory there is no copy.
  ConfigFetchService(Callback on_fetched, std::string cache_dir, std::string default_url);
  ~ConfigFetchService() { Shutdown(); }

  // An empty text brings back the default.
  void SetOverrideUrl(const std::string& url);
  std::string GetEffectiveUrl() const;
  // That of the last fetch that began, or else that of the copy.
  std::string GetCachedSettingsTimestamp() const;

  // Does nothing while a download or its callback runs. An empty timestamp always downloads.
  void FetchAsync(const std::string& settings_timestamp);
  // For good. Cuts a download off, and waits for its callback if that has begun. A FetchAsync that serves the
  // copy on another thread is not waited for.
  void Shutdown();

  // Nothing also for a copy without a headset.
  std::optional<AppConfigData> LoadFromCache() const;
  // Takes 10 s at most. Empty after any failure.
  static AppConfigData Download(const std::string& url, const std::string& proxy,
                                const std::stop_token& stop = {});

 private:
  void SeedTimestampFromCache();
  // These two need the mutex.
  std::optional<AppConfigData> CopyFor(const std::string& settings_timestamp) const;
  void StartDownload(const std::string& url);
  void Fetch(const std::string& url, const std::stop_token& stop);

  const std::string cache_dir_;
  const std::string default_url_;

  mutable std::mutex mutex_;  // guards all that follows
  Callback on_fetched_;
  std::string override_url_;
  std::string settings_timestamp_;
  bool running_ = false;  // once this is false, the thread needs the mutex no more
  std::stop_source stop_;
  std::unique_ptr<Thread> fetch_thread_;
};

}  // namespace talvo
