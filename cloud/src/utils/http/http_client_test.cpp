// Requests to a real server that answers well, badly, slowly or never.
#include "utils/http/http_client.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <asio/buffer.hpp>
#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/read_until.hpp>
#include <asio/write.hpp>
#include <atomic>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <future>
#include <thread>

#include "loopback/server.h"
#include "support/forked_child.h"
#include "support/log_of.h"
#include "support/temporary_directory.h"
#include "utils/http/connection.h"
#include "utils/http/sigpipe_guard.h"
#include "utils/http/tls_guard.h"

namespace talvo_sdk::http {
namespace {

using namespace std::chrono_literals;
using namespace std::string_view_literals;
using loopback::Server;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Failure = HttpClientError::Failure;
using Kind = HttpClientError::Kind;

struct Call {
  std::string id;

  void fields(json::Fields& f) { f.required("id", id); }
};

const std::stop_token kNeverStops;

const HttpClient& client() {
  static const HttpClient client("Tester/1.0", {});
  return client;
}

HttpClientError error_of(const std::string& url, const HttpClient& with = client()) {
  const auto reply = with.request<json::Any>({.url = url}, kNeverStops);
  return reply ? HttpClientError{Kind::ParseError, "no error at all"} : reply.error();
}

TEST(HttpClient, SendsEachKindOfBodyWithItsHeaders) {
  Server server;
  server.on("*", loopback::Reply{.body = R"({"id":"x"})"});
  const Request post{.method = "POST",
                     .url = server.url("/a b?c=d e"),
                     .bearer_token = "t",
                     .headers = {{"X-One", "1\t1"}, {"x-one", ""}}};
  const support::TemporaryDirectory directory;
  std::ofstream(directory.path() / "logs.zip") << "PK";

  EXPECT_EQ(client().request<Call>(post, Call{"y"}, kNeverStops)->id, "x");
  EXPECT_TRUE(client().request<Call>({.url = server.url("/get")}, kNeverStops));
  EXPECT_TRUE(client().request_form<Call>(post, {{"scope", "a b"}, {"x", "&"}}, kNeverStops));
  EXPECT_TRUE(client().request_multipart<Call>(
      post, {.texts = {{"sentiment", "true"}}, .files = {{"file", directory.path() / "logs.zip"}}},
      kNeverStops));
  EXPECT_TRUE(client().request_raw(post, "{}", kNeverStops));

  const std::vector<loopback::Request> requests = server.requests();
  ASSERT_EQ(requests.size(), 5);
  const loopback::Request& json = requests[0];
  EXPECT_EQ(json.line(), "POST /a%20b?c=d+e");
  EXPECT_EQ(json.header("User-Agent"), "Tester/1.0");
  EXPECT_EQ(json.header("Accept"), "application/json");
  EXPECT_EQ(json.header("Authorization"), "Bearer t");
  EXPECT_THAT(json.headers, testing::IsSupersetOf(loopback::Headers{{"X-One", "1\t1"}, {"x-one", ""}}));
  EXPECT_EQ(json.header("Content-Type"), "application/json");
  EXPECT_EQ(json.body, R"({"id":"y"})");

  EXPECT_EQ(requests[1].line(), "GET /get");
  for (const char* absent : {"Content-Type", "Content-Length", "Authorization", "Expect"}) {
    EXPECT_EQ(requests[1].header(absent), std::nullopt) << absent;
  }

  EXPECT_EQ(requests[2].header("Content-Type"), "application/x-www-form-urlencoded");
  EXPECT_EQ(requests[2].body, "scope=a+b&x=%26");

  EXPECT_THAT(*requests[3].header("Content-Type"), StartsWith("multipart/form-data; boundary="));
  EXPECT_THAT(requests[3].body,
              AllOf(HasSubstr("name=\"sentiment\"\r\n\r\ntrue\r\n"),
                    HasSubstr("name=\"file\"; filename=\"logs.zip\"\r\n"), HasSubstr("\r\nPK\r\n")));

  EXPECT_EQ(requests[4].header("Content-Type"), "application/json");
  EXPECT_EQ(requests[4].header("Accept"), std::nullopt);
  EXPECT_EQ(requests[4].body, "{}");
}

TEST(HttpClient, TellsWhatWentWrong) {
  Server server;
  server.on("GET /missing", loopback::Reply{.status = 404, .body = "missing"});
  server.on("GET /odd", loopback::Reply{.status = 599});
  server.on("* /empty", loopback::Reply{.status = 204});
  server.on("GET /broken", loopback::Reply{.body = "0123456789", .cut_after = 5});
  server.on("GET /broken-failure", loopback::Reply{.status = 500, .body = "0123456789", .cut_after = 5});
  server.on("GET /endless", loopback::Reply{.body = std::string(1 << 20, ' '), .endless = true});
  server.on("GET /endless-failure",
            loopback::Reply{.status = 500, .body = std::string(100, 'x'), .endless = true});
  server.on("GET /gone", loopback::Reply{.status = 0});
  server.on("GET /round", loopback::Reply{.status = 302, .headers = {{"Location", "/round?sig=abc"}}});
  server.on("GET /file", loopback::Reply{.status = 302, .headers = {{"Location", "file:///etc/hostname"}}});
  const std::string url = server.url();
  const struct {
    std::string url;
    std::string text;
    Failure failure = Failure::Other;
  } cases[] = {
      {url + "/missing", "Request failed with status 404 Not Found: missing"},
      {url + "/odd", "Request failed with status 599 <unknown status code>: "},
      {url + "/empty", "Failed to parse response body: "},
      {url + "/broken", fmt::format("Request failed: error decoding response body for url ({}/broken)", url)},
      {url + "/broken-failure", "Request failed with status 500 Internal Server Error: "},
      {url + "/endless",
       fmt::format("Request failed: error decoding response body for url ({}/endless)", url)},
      {url + "/endless-failure",
       "Request failed with status 500 Internal Server Error: " + std::string(64 << 10, 'x')},
      {url + "/gone?sig=abc", fmt::format("Request failed: error sending request for url ({}/gone): ", url),
       Failure::Sending},
      {"http://127.0.0.1:1",
       "Request failed: error sending request for url (http://127.0.0.1:1/): ", Failure::Connect},
      {url + "/round", fmt::format("Request failed: error following redirect for url ({}/round)", url)},
      {url + "/file", "Request failed: builder error: "},
      {"file:///etc/hostname", "Request failed: builder error: "},
      {"nowhere", "Request failed: builder error: "},
  };
  // On a busy machine the endless reply may reach the limit of its size only after the usual time-out.
  const HttpClient patient("Tester/1.0", {}, {.timeout = 1h});
  for (const auto& [address, text, failure] : cases) {
    const HttpClientError error = error_of(address, patient);
    EXPECT_THAT(error.text(), StartsWith(text)) << address;
    EXPECT_EQ(error.failure, failure) << address;
    EXPECT_THAT(error.text(), Not(HasSubstr("abc")));
  }
  EXPECT_EQ(server.requests("GET /round").size(), 11) << "the request and ten redirects";
  EXPECT_EQ(json::debug(error_of(url + "/missing")), "HttpError { status: 404, body: <7 bytes> }");
  EXPECT_TRUE(client().request_raw({.method = "POST", .url = url + "/empty"}, "", kNeverStops));
}

TEST(HttpClient, TakesHalfAHeadForNoReply) {
  asio::io_context context;
  asio::ip::tcp::acceptor acceptor(context, {asio::ip::address_v4::loopback(), 0});
  const std::jthread server([&] {
    for (int request = 0; request < 3; ++request) {
      asio::ip::tcp::socket socket = acceptor.accept();
      std::string head;
      asio::read_until(socket, asio::dynamic_buffer(head), "\r\n\r\n");
      asio::write(socket, asio::buffer("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n"sv));
    }
  });
  const std::string url = fmt::format("http://127.0.0.1:{}", acceptor.local_endpoint().port());
  const auto no_head = [](const Head&) { return ADD_FAILURE(), true; };
  EXPECT_EQ(error_of(url).failure, Failure::Sending);
  EXPECT_EQ(client().request_raw({.method = "POST", .url = url}, "", kNeverStops).error().failure,
            Failure::Sending);
  EXPECT_EQ(client().download({.url = url}, no_head, {}, kNeverStops).error().failure, Failure::Sending);
}

TEST(HttpClient, SendsNoHeaderThatCouldBecomeTwo) {
  Server server;
  const std::string injected = "b\r\nX-Other: 1";
  const auto error = [&](const Headers& headers, const char* token = "t") {
    return client()
        .request<json::Any>({.url = server.url(), .bearer_token = token, .headers = headers}, kNeverStops)
        .error()
        .text();
  };
  EXPECT_EQ(error({{"a b", "1"}}), "Invalid header name: invalid HTTP header name");
  EXPECT_EQ(error({{"a", injected}}), "Invalid header value: failed to parse header value");
  EXPECT_EQ(error({}, injected.c_str()), "Request failed: builder error: failed to parse header value");
  const auto raw = client().request_raw({.method = "POST", .url = server.url(), .headers = {{"a", injected}}},
                                        "", kNeverStops);
  EXPECT_EQ(raw.error().kind, Kind::RequestError);
  EXPECT_THAT(server.requests(), testing::IsEmpty());
}

TEST(HttpClient, KeepsTokensFromOtherServersOnRedirects) {
  Server first;
  Server second;
  second.on("*", loopback::Reply{.body = "true"});
  const auto to_second = [&](int status) {
    return loopback::Reply{.status = status, .headers = {{"Location", second.url("/new")}}};
  };
  first.on("POST /repeat", to_second(307));
  first.on("POST /see", to_second(303));
  first.on("POST /stay", loopback::Reply{.status = 308, .headers = {{"Location", "other"}}});
  first.on("POST /other", loopback::Reply{.body = "true"});
  const auto post = [&](const std::string& path) {
    const Request request{.method = "POST",
                          .url = first.url(path),
                          .bearer_token = "t",
                          .headers = {{"x-talvo-access-token", "s"}, {"range", "bytes=0-"}}};
    return client().request<bool>(request, Call{"y"}, kNeverStops).value_or(false);
  };

  EXPECT_TRUE(post("/repeat"));
  const loopback::Request repeated = second.wait_for("POST /new");
  EXPECT_EQ(repeated.header("x-talvo-access-token"), std::nullopt);
  EXPECT_EQ(repeated.header("Authorization"), std::nullopt);
  EXPECT_EQ(repeated.header("Range"), "bytes=0-");
  EXPECT_EQ(repeated.header("Content-Type"), "application/json");
  EXPECT_EQ(repeated.body, R"({"id":"y"})");

  EXPECT_TRUE(post("/see"));
  const loopback::Request seen = second.wait_for("GET /new");
  EXPECT_EQ(seen.header("Content-Type"), std::nullopt);
  EXPECT_EQ(seen.body, "");

  EXPECT_TRUE(post("/stay"));
  EXPECT_EQ(first.wait_for("POST /other").header("Authorization"), "Bearer t");
}

// The network's sign-in page answers in the place of the service.
TEST(HttpClient, PostsNothingByWayOfAnotherPage) {
  Server server;
  Server sign_in;
  server.on("*", loopback::Reply{});
  sign_in.on("*", loopback::Reply{});
  const auto to = [](int status, const std::string& url) {
    return loopback::Reply{.status = status, .headers = {{"Location", url}}};
  };
  server.on("POST /events", to(302, "/sign-in"), to(307, sign_in.url()), to(308, sign_in.url()),
            to(307, "/moved"), to(308, "https://127.0.0.1:1/"));
  const auto post = [&] {
    const auto posted =
        client().request_raw({.method = "POST", .url = server.url("/events")}, "{}", kNeverStops);
    return posted ? "" : posted.error().text();
  };
  for (int redirect = 0; redirect < 3; ++redirect) {
    EXPECT_THAT(post(), StartsWith("Request failed: error following redirect for url ("));
  }
  EXPECT_EQ(post(), "");
  EXPECT_THAT(post(), HasSubstr("error sending request for url (https://"))
      << "the same server, but with TLS";
  EXPECT_THAT(server.lines("POST /moved"), testing::SizeIs(1));
  EXPECT_THAT(server.lines("GET *"), testing::IsEmpty());
  EXPECT_THAT(sign_in.lines(), testing::IsEmpty());
}

// Another server has never seen the token that it refuses.
TEST(HttpClient, IsRefusedOnlyByTheServerThatItAsks) {
  Server server;
  Server other;
  const auto to = [](const std::string& url) {
    return loopback::Reply{.status = 302, .headers = {{"Location", url}}};
  };
  server.on("GET /refused", loopback::Reply{.status = 401});
  server.on("GET /moved", to("/refused"));
  server.on("GET /away", to(other.url("/refused")));
  server.on("GET /away-and-back", to(other.url("/back")));
  other.on("GET /refused", loopback::Reply{.status = 401});
  other.on("GET /back", to(server.url("/refused")));
  const std::pair<const char*, int> cases[] = {{"/moved", 401}, {"/away", 0}, {"/away-and-back", 0}};
  for (const auto& [path, status] : cases) {
    EXPECT_EQ(error_of(server.url(path)).status, status) << path;
  }
  EXPECT_EQ(client().download({.url = server.url("/away")}, {}, {}, kNeverStops).error().status, 401)
      << "files may lie elsewhere";
}

// Everything goes through the proxy here, and it would read all that is sent on.
TEST(HttpClient, FollowsNoRedirectThatOthersCanReadAlong) {
  Server proxy;
  proxy.on("*", loopback::Reply{.status = 307, .headers = {{"Location", "http://elsewhere.invalid/new"}}});
  const auto reply = HttpClient("", {proxy.url()})
                         .request<json::Any>({.method = "POST", .url = "http://127.0.0.1:1/login"},
                                             Call{"password"}, kNeverStops);
  EXPECT_EQ(reply.error().text(),
            "Request failed: error following redirect for url (http://127.0.0.1:1/login)");
  EXPECT_THAT(proxy.lines(), testing::ElementsAre("POST http://127.0.0.1:1/login"));
}

TEST(HttpClient, EndsWhenTheTimeIsOverOrTheCallerStops) {
  Server server;
  server.on("GET /dead", loopback::Reply{.hold = loopback::Gate()});
  server.on("GET /half", loopback::Reply{.body = "[1,2]", .hold = loopback::Gate(), .hold_after = 2});
  server.on("POST /half", loopback::Reply{.body = "[1,2]", .hold = loopback::Gate(), .hold_after = 2});
  const HttpClient hasty("", {}, {.timeout = 1s});
  EXPECT_EQ(error_of(server.url("/dead"), hasty).failure, Failure::Timeout);
  EXPECT_EQ(error_of(server.url("/half"), hasty).failure, Failure::Timeout);

  const auto start = std::chrono::steady_clock::now();
  EXPECT_TRUE(client().request_raw({.method = "POST", .url = server.url("/half")}, "", kNeverStops))
      << "who reads no body waits only a moment for it";
  std::stop_source stop;
  auto reply = std::async(std::launch::async, [&] {
    return client().request<json::Any>({.url = server.url("/dead")}, stop.get_token());
  });
  server.wait_for("GET /dead", 2);
  stop.request_stop();
  EXPECT_TRUE(reply.get().error().is_cancelled());
  EXPECT_TRUE(
      client().request<json::Any>({.url = server.url("/dead")}, stop.get_token()).error().is_cancelled());
  EXPECT_EQ(server.requests("GET /dead").size(), 2);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}

TEST(HttpClient, KeepsAConnectionWhoseReplyCameInParts) {
  std::atomic<int> connections = 0;
  std::vector<std::jthread> bodies;
  Server server;
  server.on("*", [&](const loopback::Request&) {
    thread_local bool is_new = true;  // each connection has a thread
    connections += std::exchange(is_new, false);
    loopback::Gate gate;
    bodies.emplace_back([gate]() mutable {
      std::this_thread::sleep_for(20ms);
      gate.open();
    });
    return loopback::Reply{.body = "{}", .hold = gate, .hold_after = 0};
  });
  for (int event = 0; event < 3; ++event) {
    EXPECT_TRUE(client().request_raw({.method = "POST", .url = server.url()}, "", kNeverStops));
  }
  EXPECT_EQ(connections, 1);
}

TEST(HttpClient, LeavesItsConnectionsToNoOtherProgram) {
  Server server;
  server.on("*", loopback::Reply{});
  EXPECT_TRUE(client().request_raw({.method = "POST", .url = server.url()}, "", kNeverStops));
  int found = 0;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    const int descriptor = std::stoi(entry.path().filename());
    sockaddr_in peer{};
    socklen_t size = sizeof(peer);
    if (getpeername(descriptor, reinterpret_cast<sockaddr*>(&peer), &size) != 0) continue;
    if (peer.sin_family != AF_INET || ntohs(peer.sin_port) != server.port()) continue;
    ++found;
    EXPECT_TRUE(fcntl(descriptor, F_GETFD) & FD_CLOEXEC);
  }
  EXPECT_EQ(found, 1);
}

std::ptrdiff_t open_descriptors() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

TEST(HttpClient, KeepsFourConnectionsAtMostAndNoneThatHasFailed) {
  const HttpClient client("", {}, {.timeout = 20s});
  const auto request_at_once = [&](std::size_t count, int status) {
    Server server;
    loopback::Gate gate;
    server.on("*", loopback::Reply{.status = status, .body = "true", .hold = gate});
    std::vector<std::jthread> callers(count);
    for (std::jthread& caller : callers) caller = std::jthread([&] { error_of(server.url(), client); });
    server.wait_for("*", count);
    gate.open();
  };
  const std::ptrdiff_t before = open_descriptors();
  request_at_once(1, 0);
  EXPECT_EQ(open_descriptors(), before);
  request_at_once(1, 200);
  const std::ptrdiff_t of_one = open_descriptors() - before;
  EXPECT_GT(of_one, 0);
  request_at_once(20, 200);
  EXPECT_LE(open_descriptors() - before, 4 * (of_one + 1));  // the first one still knows the server before
}

TEST(HttpClient, GoesThroughTheFirstValidProxy) {
  Server proxy;
  proxy.on("*", loopback::Reply{.body = "true"});
  const auto passes = [](const HttpClient& client) {
    return client.request<bool>({.url = "http://service.invalid/x"}, kNeverStops).value_or(false);
  };
  const std::string address = fmt::format("127.0.0.1:{}", proxy.port());
  setenv("NO_PROXY", "service.invalid", 1);
  EXPECT_TRUE(passes({"", {"", "http://[", address, "http://127.0.0.1:1"}}));
  setenv("HTTP_PROXY", address.c_str(), 1);
  EXPECT_FALSE(passes({"", {}}));
  unsetenv("NO_PROXY");
  EXPECT_TRUE(passes({"", {}}));
  EXPECT_THAT(proxy.lines(),
              testing::ElementsAre("GET http://service.invalid/x", "GET http://service.invalid/x"));

  for (const char* unreadable : {"http://me:pass/word@proxy:1", "what://me:password@proxy:1"}) {
    setenv("HTTP_PROXY", unreadable, 1);
    EXPECT_THAT(error_of("http://service.invalid/x", {"", {}}).text(),
                AllOf(HasSubstr("unusable proxy address"), Not(HasSubstr("word"))));
  }
  unsetenv("HTTP_PROXY");
}

TEST(HttpClient, DecodesRepliesByTheirCharacterSet) {
  Server server;
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"text/plain", "\"\xC3\xA9\xFF\"", "é\uFFFD"},
      {"text/plain; Charset=\"ISO-8859-1\"; x=y", "\"\xE9\"", "é"},
      {"text/plain; charset=klingon", "\"\xC3\xA9\"", "é"},
  };
  for (const auto& [type, body, text] : cases) {
    server.on("*", loopback::Reply{.headers = {{"Content-Type", type}}, .body = body});
    EXPECT_EQ(client().request<std::string>({.url = server.url()}, kNeverStops).value_or("none"), text)
        << type;
  }
}

TEST(HttpClient, LogsRequestsWithoutTheirSecrets) {
  const std::string log = support::log_of([] {
    Server server;
    server.on("GET /secret", loopback::Reply{.body = "\"hidden\""});
    server.on("GET /missing", loopback::Reply{.status = 404, .body = "missing"});
    const HttpClient client("Bad\nAgent", {"http://me:password@ho st"});
    const std::string address = fmt::format("http://me:password@127.0.0.1:{}", server.port());
    const Headers headers = {{"x-talvo-access-token", "token"}};
    EXPECT_TRUE(client.request<std::string>(
        {.url = address + "/secret?sig=abc", .bearer_token = "token", .headers = headers}, kNeverStops));
    EXPECT_FALSE(client.request<json::Any>({.url = address + "/missing?sig=abc"}, kNeverStops));
    EXPECT_FALSE(client.request_raw({.url = address + "/missing?sig=abc"}, "{}", kNeverStops));
    server.on("POST /refused", [](const loopback::Request& request) {
      return loopback::Reply{
          .status = 422,
          .body = "comment: not allowed in " + request.body + request.header("Authorization").value_or("")};
    });
    EXPECT_FALSE(
        client.request_raw({.method = "POST", .url = address + "/refused", .bearer_token = "to.ken-1"},
                           R"({"comment":"Anna said\nno 4 1.","password":"token"})", kNeverStops));
    EXPECT_EQ(server.requests().front().header("User-Agent"), std::nullopt);
  });
  for (const char* line : {
           "[WARN ] HttpClient: Invalid HTTP proxy `http://ho st`: ",
           "[WARN ] HttpClient: Invalid HTTPS proxy `http://ho st`: ",
           "[ERROR] HttpClient: Failed to create client with custom options, falling back to default: ",
           "[DEBUG] HttpClient: Sending GET request to http://127.0.0.1:",
           "[DEBUG] HttpClient: API response from http://127.0.0.1:",
           "/missing failed with status: 404 Not Found | Body: missing",
           "[ERROR] HttpClient: Raw request to http://127.0.0.1:",
           R"(| Body: comment: not allowed in {"comment":"* *\n* * *.","password":"*"}* *.*)",
       }) {
    EXPECT_THAT(log, HasSubstr(line));
  }
  for (const char* secret : {"abc", "me:password", "token", "to.ken", "hidden", "Anna"})
    EXPECT_THAT(log, Not(HasSubstr(secret)));
}

TEST(Masking, HidesWholeWordsOfTheRequest) {
  const Words words = words_of({.body = text::encode_form({{"token", "1//0gSECRET"}, {"user", "ion"}})});
  const std::pair<const char*, const char*> cases[] = {
      {"1//0gSECRET is spent", "*//* is spent"},
      {"1%2F%2F0gSECRET", "*%*%*"},
      {R"(\u00271\/\/0gSECRET\u0027, \u0027ion\u0027)", R"(\u0027*\/\/*\u0027, \u0027*\u0027)"},
      {"ion has a session, ion.", "* has a session, *."},
      {"cut off \\u0", "cut off \\u0"},
  };
  for (const auto& [reply, masked] : cases) EXPECT_EQ(without_request(reply, words), masked);
}

TEST(Masking, LeavesTheBeginningOfALongText) {
  EXPECT_EQ(without_request(std::string(999, 'x') + "ér", {}), std::string(999, 'x') + "\uFFFD");
}

// The handler runs after that of OpenSSL, as the destructor of a host's global SDK does.
TEST(TlsGuard, LetsNoHandshakeOutliveOpenSsl) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  static std::function<bool()> has_ended_well;
  const auto program = [] {
    std::atexit([] { _exit(has_ended_well() ? 0 : 1); });
    Server server;
    server.on("POST /plain", loopback::Reply{});
    const HttpClient client("test", {}, {.connect_timeout = 1h, .timeout = 1h});
    const auto post = [&](const std::string& url) {
      return client.request_raw({.method = "POST", .url = url}, "{}", kNeverStops);
    };
    asio::io_context context;
    asio::ip::tcp::acceptor silent(context, {asio::ip::address_v4::loopback(), 0});
    const std::string secure = fmt::format("https://127.0.0.1:{}", silent.local_endpoint().port());
    auto under_way = std::async(std::launch::async, post, secure);
    asio::ip::tcp::socket handshake = silent.accept();
    handshake.wait(handshake.wait_read);
    has_ended_well = [&] {
      return under_way.get().error().is_cancelled() && post(secure).error().is_cancelled() &&
             post(server.url("/plain")).has_value();
    };
    std::exit(2);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

TEST(TlsGuard, DoesNotKeepAForkedChildFromExiting) {
  start_libcurl();
  const TlsGuard of_a_transfer(true);
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EXIT(support::exit_child(0), testing::ExitedWithCode(0), "");
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s);
}

TEST(SigpipeGuard, LeavesNoSignalBehind) {
  int pipe[2];
  ASSERT_EQ(::pipe(pipe), 0);
  close(pipe[0]);
  {
    const SigpipeGuard guard;
    EXPECT_LT(write(pipe[1], "x", 1), 0);
  }
  close(pipe[1]);
  sigset_t blocked;
  pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
  EXPECT_FALSE(sigismember(&blocked, SIGPIPE));
}

TEST(HttpClient, StreamsADownloadForAsLongAsTheServerIsNotSilent) {
  Server server;
  Server storage;
  server.on("GET /file",
            loopback::Reply{.status = 302, .headers = {{"Location", storage.url("/file")}}, .body = "moved"});
  loopback::Gate gate;
  storage.on("GET /file", loopback::Reply{.body = "0123456789", .hold = gate, .hold_after = 3},
             loopback::Reply{.body = "0123456789", .hold = loopback::Gate(), .hold_after = 3});
  const HttpClient impatient("", {}, {.timeout = 2s});
  std::string received;
  const auto download = [&](std::chrono::milliseconds pause) {
    received.clear();
    return impatient.download(
        {.url = server.url("/file"), .headers = {{"Range", "bytes=2-"}}},
        [&](const Head& head) {
          received += fmt::format("{} {} {}: ", head.status, head.content_length, head.content_range);
          return true;
        },
        [&](std::string_view chunk) {
          std::this_thread::sleep_for(std::exchange(pause, 0ms));
          gate.open();
          received += chunk;
          return true;
        },
        kNeverStops);
  };

  EXPECT_TRUE(download(2100ms));  // the receiver's own pause is no silence
  EXPECT_EQ(received, "206 8 bytes 2-9/10: 23456789");
  EXPECT_FALSE(storage.wait_for("GET /file").header("Accept-Encoding"));

  const auto silent = download(0ms);
  ASSERT_FALSE(silent);
  EXPECT_EQ(silent.error().failure, Failure::Timeout);
  EXPECT_EQ(received, "206 8 bytes 2-9/10: 234");
}

}  // namespace
}  // namespace talvo_sdk::http
