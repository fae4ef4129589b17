// One request through libcurl, the library that carries the SDK's requests too. For tests of servers.
#pragma once

#include <curl/curl.h>

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace loopback {

struct Answer {
  CURLcode result = CURLE_OK;
  long status = 0;
  std::string head;
  std::string body;
};

struct Call {
  std::string method = "GET";
  std::vector<std::string> headers;
  std::optional<std::string> body;
  std::function<void(const Answer&)> on_data = [](const Answer&) {};  // after each part of the body
};

inline Answer fetch(const std::string& url, const Call& call = {}) {
  struct Transfer {
    const Call& call;
    Answer answer;
  } transfer{call, {}};
  const auto keep_head = +[](char* data, size_t, size_t size, Transfer* transfer) {
    transfer->answer.head.append(data, size);
    return size;
  };
  const auto keep_body = +[](char* data, size_t, size_t size, Transfer* transfer) {
    transfer->answer.body.append(data, size);
    transfer->call.on_data(transfer->answer);
    return transfer->answer.body.size() < 1'000'000 ? size : 0;  // leaves an endless body
  };

  curl_slist* headers = nullptr;
  for (const std::string& line : call.headers) headers = curl_slist_append(headers, line.c_str());
  CURL* curl = curl_easy_init();
  curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
  curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, call.method.c_str());
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers);
  curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
  curl_easy_setopt(curl, CURLOPT_NOPROXY, "*");
  curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, keep_head);
  curl_easy_setopt(curl, CURLOPT_HEADERDATA, &transfer);
  curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, keep_body);
  curl_easy_setopt(curl, CURLOPT_WRITEDATA, &transfer);
  if (call.body) {
    curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE, static_cast<long>(call.body->size()));
    curl_easy_setopt(curl, CURLOPT_POSTFIELDS, call.body->data());
  }
  transfer.answer.result = curl_easy_perform(curl);
  curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &transfer.answer.status);
  curl_easy_cleanup(curl);
  curl_slist_free_all(headers);
  return transfer.answer;
}

// libcurl wants its first use on one thread.
inline const CURLcode curl_ready = curl_global_init(CURL_GLOBAL_ALL);

}  // namespace loopback
