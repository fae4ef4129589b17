// Why a request brought no result.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "utils/http/masking.h"

namespace talvo_sdk::json {
struct DebugText;
}

namespace talvo_sdk::http {

struct HttpClientError {
  enum class Kind : std::uint8_t {
    HttpError,     // the server answered with a status outside 200 to 299
    RequestError,  // the request could not be sent, or no complete reply came
    ParseError,    // the reply is not the JSON that was expected
    InvalidHeaderName,
    InvalidHeaderValue,
  };

  // What became of a RequestError's request.
  enum class Failure : std::uint8_t {
    Connect,    // no connection to the server
    Timeout,    // none or only a part of the reply came in time
    Sending,    // it broke off before the reply
    Cancelled,  // the caller's stop token fired: end without further effect
    Other,
  };

  static HttpClientError request(Failure failure, std::string detail) {
    return {Kind::RequestError, std::move(detail), 0, failure};
  }
  // Nothing could be sent, because the request itself is unusable.
  static HttpClientError builder(const std::string& cause) {
    return request(Failure::Other, "builder error: " + cause);
  }

  Kind kind;
  std::string detail;  // the body of a HttpError's reply, otherwise what went wrong
  int status = 0;      // of an HttpError
  Failure failure = Failure::Other;
  Words request_words = {};  // of an HttpError: whoever logs a part of the body masks these

  bool is_cancelled() const { return kind == Kind::RequestError && failure == Failure::Cancelled; }
  // Whether the server could not be reached or fell silent. Another try may succeed.
  bool is_unreachable() const { return kind == Kind::RequestError && failure < Failure::Cancelled; }

  // Whether an HttpError's reply is a page for people. Our services answer in JSON, so a gateway has answered
  // in their place.
  bool is_page() const;

  // "Request failed with status 404 Not Found: no such call". The rules for retries read these texts.
  std::string text() const;
};

void write_debug(json::DebugText& out, const HttpClientError& error);

// "404 Not Found"
std::string status_text(int status);

}  // namespace talvo_sdk::http
