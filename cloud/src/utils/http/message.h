// What goes over the wire: a request in full, and the reply.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "utils/http/url.h"

namespace talvo_sdk::http {

// In the order in which they are sent. A name may stand there several times.
using Headers = std::vector<std::pair<std::string, std::string>>;

struct MultipartForm {
  std::vector<std::pair<std::string, std::string>> texts;            // by name
  std::vector<std::pair<std::string, std::filesystem::path>> files;  // by name; sent after the texts
};

using Body = std::variant<std::monostate, std::string, MultipartForm>;

struct Message {
  std::string method;
  Url url;
  Headers headers;  // all but User-Agent and what belongs to the framing
  Body body;
};

// The beginning of a successful reply. A header that it doesn't have is empty.
struct Head {
  int status = 0;
  std::string content_length;
  std::string content_range;
  std::string etag;
};

// Takes a successful reply while it comes in: its head, then its body. False ends the transfer with an error.
struct Receiver {
  std::function<bool(const Head&)> on_head;
  std::function<bool(std::string_view)> on_chunk;
};

// What the caller wants to know of a successful reply.
struct Wanted {
  enum Kind : std::uint8_t { Body, Status, Stream };

  Wanted(Kind kind) : kind(kind) {}
  Wanted(const Receiver& receiver) : kind(Stream), receiver(&receiver) {}

  Kind kind;
  const Receiver* receiver = nullptr;  // of a Stream
};

struct Reply {
  int status = 0;
  std::string body;         // in UTF-8
  std::string redirect_to;  // a whole address; empty without one
};

constexpr bool is_success(int status) {
  return status >= 200 && status <= 299;
}

// Any other text could end the header's line and begin another one.
bool is_header_name(std::string_view name);
bool is_header_value(std::string_view value);

bool has_header(const Headers& headers, std::string_view name);

// The request that follows from a reply with this status, which sends it to another address.
Message redirected(Message message, int status, Url url);

}  // namespace talvo_sdk::http
