// Reads tokens and their claims, and gives tokens their JSON forms.
#include "utils/auth_token/auth_token.h"

#include <algorithm>

#include <fmt/format.h>

#include "utils/json/json.h"
#include "utils/text/base64.h"

namespace talvo_sdk::auth_token {
namespace {

enum class Type { Jwt, Opaque };

json::EnumNames json_names(Type) {
  static constexpr json::EnumName names[] = {{Type::Jwt, "jwt"}, {Type::Opaque, "opaque"}};
  return names;
}

// The "data" of a token that is being read. It may stand before the "type" that tells what it is.
struct Data {
  // Empty until the "data" member has been met.
  std::optional<json::Value> value;
};

// Keeps the value unread, since its form depends on a type that may not be known yet.
void read_json(const json::Value& in, Data& data) {
  data.value = in;
}
void write_json(json::Writer&, const Data&) {}
void write_debug(json::DebugText&, const Data&) {}

}  // namespace

// Without `iat` or `exp` a text is no web token, as expiry and clock lag are worked out from these
// two. The others may be missing.
void JwtClaims::fields(json::Fields& f) {
  f.required("iat", iat);
  f.required("exp", exp);
  f.optional("sub", sub);
  f.optional("iss", iss);
  f.optional("email", email);
}

Expected<JwtToken, std::string> JwtToken::parse(std::string_view text) {
  // Counts dots, so an empty text has one part and "a.b" has two.
  const auto parts = std::ranges::count(text, '.') + 1;
  if (parts != 3) {
    return Unexpected<std::string>(fmt::format("Invalid JWT format: expected 3 parts, found {}", parts));
  }
  // With exactly two dots, the first and the last enclose the claims. In "ab.cde.f" `begin` is 3
  // and the last dot is at 6, which gives the 3 characters "cde". The header and the signature
  // aren't looked at.
  const std::size_t begin = text.find('.') + 1;
  const auto payload = text::base64url_decode(text.substr(begin, text.rfind('.') - begin));
  if (!payload) return Unexpected<std::string>(payload.error());
  auto claims = json::read<JwtClaims>(*payload);
  if (!claims) return Unexpected<std::string>(std::move(claims.error().text));
  return JwtToken{std::string(text), std::move(*claims)};
}

OpaqueToken OpaqueToken::from_datetime(std::string token, times::Instant expires_at) {
  return {std::move(token), expires_at.seconds};
}

void OpaqueToken::fields(json::Fields& f) {
  f.required("token", token);
  f.required("exp", exp);
}

Expected<AuthToken, std::string> AuthToken::jwt(std::string_view text) {
  return JwtToken::parse(text);
}

AuthToken AuthToken::parse_or_opaque(std::string text, std::int64_t exp) {
  // Parsing only views the text, so it is still whole for the opaque token. Three parts with
  // unreadable claims end up opaque too.
  if (auto jwt = JwtToken::parse(text)) return std::move(*jwt);
  return OpaqueToken{std::move(text), exp};
}

// The reference points into this token and holds only until it is changed or destroyed. The lambda
// names its return type, as it would otherwise return a copy.
const std::string& AuthToken::text() const {
  return std::visit([](const auto& either) -> const std::string& { return either.token; }, token);
}

std::int64_t AuthToken::exp() const {
  const auto* jwt = std::get_if<JwtToken>(&token);
  return jwt != nullptr ? jwt->claims.exp : std::get<OpaqueToken>(token).exp;
}

// A server may name any second. Those before 1970 are all long past.
std::int64_t AuthToken::seconds_until_expiry(const tasks::Clock& clock) const {
  // Taking 0 for a negative expiry also keeps the subtraction from overflowing at the lowest
  // number. At second 1000, an expiry of -5 gives -1000.
  return std::max(exp(), std::int64_t{0}) - times::Instant::from(clock.wall_now()).seconds;
}

// An opaque token doesn't tell when it was issued, and one that expires before that tells nonsense.
std::int64_t AuthToken::clock_lag(const tasks::Clock& clock) const {
  const auto* jwt = std::get_if<JwtToken>(&token);
  if (jwt == nullptr || jwt->claims.iat >= jwt->claims.exp) return 0;
  const std::int64_t now = times::Instant::from(clock.wall_now()).seconds;
  // Taking the larger one first avoids an overflow for a very low `iat`. At second 1000, an `iat`
  // of 1600 gives 600 and one of 400 gives 0.
  return std::max(jwt->claims.iat, now) - now;
}

// ---- JSON and the log

void read_json(const json::Value& in, JwtToken& token) {
  // The claims come out of the text again; on failure `token` stays as it was.
  if (auto parsed = JwtToken::parse(in.text())) {
    token = std::move(*parsed);
  } else {
    in.fail(parsed.error());
  }
}

void write_json(json::Writer& out, const JwtToken& token) {
  out.text(token.token);
}

void write_debug(json::DebugText& out, const JwtToken&) {
  out.text += json::kRedacted;
}

void write_debug(json::DebugText& out, const OpaqueToken&) {
  out.text += json::kRedacted;
}

void read_json(const json::Value& in, AuthToken& token) {
  // The initial value is never acted on: a missing type fails the read, and the function returns
  // first.
  Type type = Type::Jwt;
  Data data;
  json::Fields form("AuthToken");
  form.required("type", type);
  form.required("data", data);
  form.read(in);
  // Past this point `data.value` is set, because "data" is required.
  if (in.failed()) return;
  if (type == Type::Jwt) {
    // The variant is switched first and then filled in place, so a failed read leaves an empty
    // token of the new kind.
    read_json(*data.value, token.token.emplace<JwtToken>());
  } else {
    read_json(*data.value, token.token.emplace<OpaqueToken>());
  }
}

void write_json(json::Writer& out, const AuthToken& token) {
  out.begin_object();
  out.member("type", std::holds_alternative<JwtToken>(token.token) ? Type::Jwt : Type::Opaque);
  // Writes whichever kind the variant holds: a bare text for a web token, an object for an opaque
  // one.
  out.member("data", token.token);
  out.end_object();
}

void write_debug(json::DebugText& out, const AuthToken&) {
  out.text += json::kRedacted;
}

}  // namespace talvo_sdk::auth_token
