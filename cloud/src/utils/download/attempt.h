// One attempt of a download: takes the partial file, fetches what it lacks, checks it and gives it its name.
#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "utils/download/downloader.h"
#include "utils/download/partial_file.h"

namespace talvo_sdk::download {

class Attempt {
 public:
  // The arguments outlive the attempt.
  Attempt(const http::HttpClient& http_client, tasks::Clock& clock, const DownloadTask& task,
          ProgressTracker& tracker);

  Result run();

 private:
  Result take_partial_file();
  bool destination_exists() const;
  Result check_destination() const;
  Result complete_partial_file();
  Result fetch_rest();
  Result finish();
  Result check(const std::filesystem::path& file) const;

  Result stream_to_file();
  Result begin_body(const http::Head& head);
  bool continues_file(const http::Head& head) const;
  Result restart(const std::string& etag);
  Result write_chunk(std::string_view chunk);

  const http::HttpClient& http_client_;
  tasks::Clock& clock_;
  const DownloadTask& task_;
  ProgressTracker& tracker_;
  const std::stop_token stop_;
  const std::chrono::milliseconds pause_;  // after each chunk
  std::unique_ptr<PartialFile> file_;
  bool resumes_ = false;  // the file begins with what an earlier attempt has left
};

}  // namespace talvo_sdk::download
