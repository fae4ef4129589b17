// Which failures are worth another attempt, and their texts.
#include "utils/download/downloader_error.h"

#include <fmt/format.h>

#include "utils/json/json.h"
#include "utils/text/http_status.h"

namespace talvo_sdk::download {

// Turns failures of the HTTP client and of system calls into DownloaderError, tells with_retry
// which ones to repeat, and puts them into words. A cancellation is sorted out first, so that it
// isn't taken for a network error and repeated. For an HttpError the status alone decides about
// another attempt, while a NetworkError must be unreachable and have brought no bytes.
DownloaderError DownloaderError::from(const http::HttpClientError& error) {
  if (error.is_cancelled()) return {Cancelled};
  if (error.kind == http::HttpClientError::Kind::HttpError)
    return {.kind = HttpError, .status = error.status};
  return {.kind = NetworkError, .cause = json::debug(error), .unreachable = error.is_unreachable()};
}

DownloaderError DownloaderError::from(std::error_code error) {
  return {.kind = IoError, .cause = json::debug(error.message())};
}

bool DownloaderError::is_retryable() const {
  // So 429, 500 and 503 are asked again, while 403 and 404 end the download at once.
  if (kind == HttpError) return status == 429 || status >= 500;
  return kind == NetworkError && unreachable && !brought_bytes;
}

std::string DownloaderError::text() const {
  switch (kind) {
    case NetworkError:
      return fmt::format("NetworkError({})", cause);
    case HttpError: {
      const std::string_view phrase = text::reason_phrase(status);
      return fmt::format("HttpError {{ status: {}, message: \"{}\" }}", status,
                         phrase.empty() ? "Unknown" : phrase);
    }
    case IoError:
      return fmt::format("IoError({})", cause);
    case Cancelled:
      return "Cancelled";
    case MaxRetriesExceeded:
      return fmt::format("MaxRetriesExceeded {{ attempts: {} }}", attempts);
    case AlreadyInProgress:
      return "AlreadyInProgress";
    case CheckFailed:
      return "CheckFailed";
  }
  return "";
}

}  // namespace talvo_sdk::download
