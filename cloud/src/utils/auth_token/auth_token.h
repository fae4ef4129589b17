// The tokens with which the account services know a user, and when they run out.
//
// Access tokens are web tokens (JWT): three texts with dots between them, the middle one holds claims.
// Refresh tokens are either that or opaque, and then come with their time of expiry. AuthToken is any of the
// two.
//
// Claims are only read, never believed: nobody here checks a signature. The server judges the token.
//
// Tokens are members of JSON records. The log shows "***REDACTED***" in their place.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "utils/expected.h"
#include "utils/tasks/clock.h"
#include "utils/text/times.h"

namespace talvo_sdk::json {
struct DebugText;
class Fields;
class Value;
class Writer;
}  // namespace talvo_sdk::json

namespace talvo_sdk::auth_token {

// Times are seconds since 1970.
struct JwtClaims {
  std::int64_t iat = 0;  // issued
  std::int64_t exp = 0;  // expires
  std::optional<std::string> sub;
  std::optional<std::string> iss;
  std::optional<std::string> email;

  void fields(json::Fields& f);
};

// In JSON its text alone, which is parsed again when it is read.
struct JwtToken {
  std::string token;
  JwtClaims claims;

  // The error tells what is wrong without a piece of the token.
  static Expected<JwtToken, std::string> parse(std::string_view text);
};

struct OpaqueToken {
  std::string token;
  std::int64_t exp = 0;

  static OpaqueToken from_datetime(std::string token, times::Instant expires_at);

  void fields(json::Fields& f);
};

// In JSON {"type":"jwt","data":"..."} or {"type":"opaque","data":{"token":"...","exp":1}}.
struct AuthToken {
  AuthToken() = default;
  AuthToken(JwtToken token) : token(std::move(token)) {}
  AuthToken(OpaqueToken token) : token(std::move(token)) {}

  static Expected<AuthToken, std::string> jwt(std::string_view text);
  // A web token if the text is one, and then with its own expiry. Otherwise opaque, with the one given.
  static AuthToken parse_or_opaque(std::string text, std::int64_t exp);

  const std::string& text() const;
  std::int64_t exp() const;

  // Expired from the very second of its expiry on.
  bool is_expired(const tasks::Clock& clock) const { return seconds_until_expiry(clock) <= 0; }
  std::int64_t seconds_until_expiry(const tasks::Clock& clock) const;

  // By how many seconds the clock is behind that of the service which has just issued this token. A clock that is
  // ahead can't be told from a token that was issued a while ago: both give 0.
  std::int64_t clock_lag(const tasks::Clock& clock) const;

  std::variant<JwtToken, OpaqueToken> token;
};

void read_json(const json::Value& in, JwtToken& token);
void write_json(json::Writer& out, const JwtToken& token);
void write_debug(json::DebugText& out, const JwtToken& token);

void write_debug(json::DebugText& out, const OpaqueToken& token);

void read_json(const json::Value& in, AuthToken& token);
void write_json(json::Writer& out, const AuthToken& token);
void write_debug(json::DebugText& out, const AuthToken& token);

}  // namespace talvo_sdk::auth_token
