// The server as clients and tests see it, through libcurl, which also carries the SDK's requests.
#include "loopback/server.h"

#include <future>

#include <gmock/gmock.h>

#include "loopback/fetch.h"
#include "services/services.h"

namespace loopback {
namespace {

using std::chrono::milliseconds;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

TEST(LoopbackServer, RecordsRequestsLiterally) {
  Server server;
  server.on("*", Reply{});
  const std::string body("a\0b\r\n\r\n", 7);
  fetch(server.url("/a%2Fb?c=1&d=%20"),
        {.method = "POST",
         .headers = {"zEta: 1", "Alpha:  two ", "zEta: 3", "Expect: 100-continue"},
         .body = body});
  fetch(server.url("/chunked"), {.method = "PUT", .headers = {"Transfer-Encoding: chunked"}, .body = body});
  fetch(server.url("/get"), {.headers = {"Content-Type:"}, .body = "null"});
  fetch(server.url("/last"));

  EXPECT_THAT(server.lines(), ElementsAre("POST /a%2Fb?c=1&d=%20", "PUT /chunked", "GET /get", "GET /last"));
  const std::vector<Request> requests = server.requests();
  Headers own_headers = requests[0].headers;
  std::erase_if(own_headers, [](const auto& line) { return line.first != "zEta" && line.first != "Alpha"; });
  EXPECT_THAT(own_headers, ElementsAre(Pair("zEta", "1"), Pair("Alpha", "two "), Pair("zEta", "3")));
  EXPECT_EQ(requests[0].header("ALPHA"), "two ");
  EXPECT_EQ(requests[0].header("beta"), std::nullopt);
  EXPECT_EQ(requests[0].body, body);
  EXPECT_EQ(requests[1].body, body);
  EXPECT_EQ(requests[2].body, "null");
  EXPECT_EQ(requests[3].body, "");
}

TEST(LoopbackServer, AnswersAsScripted) {
  Server other;
  other.on("GET /new", Reply{.body = "moved"});
  const std::string digits = "0123456789";

  const struct {
    const char* what;
    Reply reply;
    std::string range;
    long status;
    std::string head;
    std::string body;
    CURLcode result = CURLE_OK;
  } cases[] = {
      {"as it comes", {}, "", 200, "Content-Type: application/json\r\nContent-Length: 0\r\n", ""},
      {"no reason phrase", {.status = 599, .body = "x"}, "", 599, "HTTP/1.1 599 \r\n", "x"},
      {"headers", {.headers = {{"A", "1"}, {"A", "2"}}}, "", 200, "A: 1\r\nA: 2\r\n", ""},
      {"no length", {.headers = {{"Transfer-Encoding", "chunked"}}, .body = digits}, "", 200, "", digits},
      {"wrong length", {.headers = {{"content-length", "4"}}, .body = digits}, "", 200, "", "0123"},
      {"redirect", {.status = 302, .headers = {{"Location", other.url("/new")}}}, "", 200, "", "moved"},
      {"rest", {.body = digits}, "4-", 206, "Content-Range: bytes 4-9/10\r\n", "456789"},
      {"part", {.body = digits}, "4-5", 206, "Content-Range: bytes 4-5/10\r\n", "45"},
      {"nothing left", {.body = digits}, "10-", 416, "Content-Range: bytes */10\r\n", ""},
      {"no ranges", {.body = digits, .ranges = false}, "4-", 200, "", digits},
      {"cut", {.body = digits, .cut_after = 3}, "", 200, "Content-Length: 10\r\n", "012", CURLE_PARTIAL_FILE},
      {"hangs up", {.status = 0}, "", 0, "", "", CURLE_GOT_NOTHING},
  };
  for (const auto& item : cases) {
    SCOPED_TRACE(item.what);
    Server server;
    server.on("GET /", item.reply);
    Call call;
    if (!item.range.empty()) call.headers = {"Range: bytes=" + item.range};
    const Answer answer = fetch(server.url("/"), call);
    EXPECT_EQ(answer.result, item.result);
    EXPECT_EQ(answer.status, item.status);
    EXPECT_THAT(answer.head, HasSubstr(item.head));
    EXPECT_EQ(answer.body, item.body);
  }
}

TEST(LoopbackServer, ChoosesReplies) {
  Server server;
  server.on("GET /groups/*/name", Reply{.body = "any"});
  server.on("GET /groups/1/name", Reply{.body = "first"}, Reply{.body = "then"});
  server.on("POST /echo", [](const Request& request) { return Reply{.body = request.body}; });
  server.on("GET /fails", [](const Request&) -> Reply { throw std::runtime_error("broken script"); });

  EXPECT_EQ(fetch(server.url("/groups/1/name")).body, "first");
  EXPECT_EQ(fetch(server.url("/groups/1/name?page=2")).body, "then");
  EXPECT_EQ(fetch(server.url("/groups/1/name")).body, "then");
  EXPECT_EQ(fetch(server.url("/groups/2/name")).body, "any");
  EXPECT_EQ(fetch(server.url("/echo"), {.method = "POST", .body = "hello"}).body, "hello");
  EXPECT_EQ(fetch(server.url("/fails")).body, "broken script");
  EXPECT_EQ(fetch(server.url("/unknown")).status, 404);

  server.on("GET /groups/*", Reply{.body = "newest"});
  EXPECT_EQ(fetch(server.url("/groups/1/name")).body, "newest");
}

TEST(LoopbackServer, HoldsRepliesBackAndWaitsForRequests) {
  Server server;
  Gate head;
  Gate body;
  server.on("GET /", Reply{.hold = head}, Reply{.body = "0123456789", .hold = body, .hold_after = 4});

  auto first = std::async(std::launch::async, [&] { return fetch(server.url("/")); });
  EXPECT_EQ(server.wait_for("GET /").line(), "GET /");
  EXPECT_EQ(first.wait_for(milliseconds(0)), std::future_status::timeout);
  head.open();
  EXPECT_EQ(first.get().status, 200);

  std::string before;
  const Answer second = fetch(server.url("/"), {.on_data = [&](const Answer& answer) {
                                if (before.empty()) before = answer.body;
                                body.open();
                              }});
  EXPECT_EQ(before, "0123");
  EXPECT_EQ(second.body, "0123456789");

  try {
    server.wait_for("GET /", 3, milliseconds(1));
    ADD_FAILURE() << "there was no third request";
  } catch (const std::runtime_error& error) {
    EXPECT_THAT(error.what(), HasSubstr(R"(["GET /", "GET /"])"));
  }
}

TEST(LoopbackServer, EndsWhileClientsWait) {
  auto server = std::make_unique<Server>();
  server->on("GET /silent", Reply{.hold = Gate()});
  server->on("GET /late", Reply{.delay = std::chrono::hours(1)});
  server->on("GET /stuck", Reply{.body = "0123456789", .hold = Gate(), .hold_after = 1});
  server->on("GET /endless", Reply{.body = std::string(10000, '.'), .endless = true});
  EXPECT_EQ(fetch(server->url("/endless")).result, CURLE_WRITE_ERROR);  // the client has had enough
  CURL* idle = curl_easy_init();
  curl_easy_setopt(idle, CURLOPT_URL, server->url().c_str());
  curl_easy_setopt(idle, CURLOPT_CONNECT_ONLY, 1L);
  EXPECT_EQ(curl_easy_perform(idle), CURLE_OK);

  std::vector<std::future<Answer>> answers;
  for (const char* path : {"/silent", "/late", "/stuck"}) {
    answers.push_back(std::async(std::launch::async, [url = server->url(path)] { return fetch(url); }));
    server->wait_for(std::string("GET ") + path);
  }
  server.reset();
  for (auto& answer : answers) EXPECT_NE(answer.get().result, CURLE_OK);
  curl_easy_cleanup(idle);
}

TEST(LoopbackServer, NamesItselfForEveryService) {
  using namespace talvo_sdk::services;
  const Server server;
  setenv("TALVO_SERVICES", server.services_file().c_str(), 1);
  const auto table = ServiceTable::load();
  ASSERT_TRUE(table) << table.error();
  for (const Service service : {Service::Account, Service::Identity, Service::Events, Service::Transcripts,
                                Service::Dashboard, Service::Legacy, Service::Config}) {
    EXPECT_EQ(table->address(service, Environment::Production), server.url());
  }
}

}  // namespace
}  // namespace loopback
