// Why a download has not brought its file.
#pragma once

#include <cstdint>
#include <string>
#include <system_error>

#include "utils/expected.h"
#include "utils/http/http_client_error.h"

namespace talvo_sdk::download {

struct DownloaderError {
  enum Kind : std::uint8_t {
    NetworkError,  // the request could not be sent, or the body broke off
    HttpError,     // the server answered with something else than the file
    IoError,
    Cancelled,
    MaxRetriesExceeded,
    AlreadyInProgress,
    CheckFailed,  // the file is not the one that was asked for, and has been deleted
  };

  static DownloaderError from(const http::HttpClientError& error);
  static DownloaderError from(std::error_code error);

  // Whether the same request may succeed a few seconds later. After one that has brought bytes, another is due.
  bool is_retryable() const;

  // `HttpError { status: 404, message: "Not Found" }`. It holds no query of a link.
  std::string text() const;

  Kind kind;
  int status = 0;              // of an HttpError
  int attempts = 0;            // of MaxRetriesExceeded
  std::string cause = {};      // of a NetworkError or an IoError
  bool unreachable = false;    // of a NetworkError: the server gave no answer, or fell silent
  bool brought_bytes = false;  // of a NetworkError: the partial file has grown all the same
};

using Result = Expected<void, DownloaderError>;

inline Unexpected<DownloaderError> fail(DownloaderError error) {
  return Unexpected<DownloaderError>(std::move(error));
}

}  // namespace talvo_sdk::download
