// Which texts are tokens, when they expire, and their JSON forms.
#include "utils/auth_token/auth_token.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "loopback/token.h"
#include "support/manual_clock.h"
#include "utils/json/json.h"

namespace talvo_sdk::auth_token {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The null `sub` and the unknown `role` are there to show that neither makes a token unreadable.
const std::string kJwt = loopback::token({{"iat", 100}, {"exp", 200}, {"sub", nullptr}, {"role", "agent"}});

// Gives the error's text when reading fails, so that one helper serves both the round trips and
// the refusals.
std::string reread(const std::string& text) {
  const auto token = json::read<AuthToken>(text);
  return token ? json::write(*token) : token.error().text;
}

TEST(JwtToken, ReadsClaimsAndNothingElse) {
  // Keeps the second dot, so there are still three parts, the last of them empty.
  const std::string unsigned_token = kJwt.substr(0, kJwt.rfind('.') + 1);
  const auto token = JwtToken::parse(unsigned_token);
  ASSERT_TRUE(token) << token.error();
  EXPECT_EQ(token->token, unsigned_token);
  EXPECT_EQ(token->claims.iat, 100);
  EXPECT_EQ(token->claims.exp, 200);
  EXPECT_EQ(token->claims.sub, std::nullopt);
}

TEST(JwtToken, RefusesOtherTexts) {
  const auto error = [](std::string_view text) { return JwtToken::parse(text).error(); };
  EXPECT_EQ(error(""), "Invalid JWT format: expected 3 parts, found 1");
  EXPECT_EQ(error("a.b"), "Invalid JWT format: expected 3 parts, found 2");
  EXPECT_EQ(error("a.b.c.d.e"), "Invalid JWT format: expected 3 parts, found 5");
  EXPECT_EQ(error(loopback::token({{"iat", 100}})), "missing field `exp` at line 1 column 1");
  // The wrong value must not turn up in the message, since such errors may be logged.
  EXPECT_THAT(error(loopback::token({{"iat", 100}, {"exp", "SECRET"}})),
              AllOf(StartsWith("invalid type"), Not(HasSubstr("SECRET"))));
  // Has its three parts, but the middle one is empty and so holds no JSON.
  EXPECT_FALSE(JwtToken::parse("..")) << "no claims";
  EXPECT_FALSE(JwtToken::parse(".e30=.")) << "padding";
}

TEST(AuthToken, ExpiresWithItsSecond) {
  support::ManualClock clock;
  // The 900 must lose against the token's own 200, otherwise the loop below would find this token
  // still valid.
  const AuthToken web = AuthToken::parse_or_opaque(kJwt, 900);
  const AuthToken opaque = AuthToken::parse_or_opaque("refresh", 200);
  EXPECT_EQ(opaque.text(), "refresh");
  for (const AuthToken& token : {web, opaque}) {
    // 199,999 ms counts as second 199, which leaves 1. One millisecond later it is second 200,
    // nothing is left, and the token has expired.
    clock.set_wall(tasks::Clock::WallTime(std::chrono::milliseconds(199'999)));
    EXPECT_FALSE(token.is_expired(clock));
    EXPECT_EQ(token.seconds_until_expiry(clock), 1);
    clock.advance(std::chrono::milliseconds(1));
    EXPECT_TRUE(token.is_expired(clock));
    EXPECT_EQ(token.seconds_until_expiry(clock), 0);
  }
  // Subtracting the time from the lowest number would overflow, so this holds only because
  // negative expiries are raised to 0 first.
  EXPECT_TRUE(AuthToken::parse_or_opaque("t", std::numeric_limits<std::int64_t>::min()).is_expired(clock));
}

TEST(AuthToken, TellsHowFarTheClockIsBehindItsIssuer) {
  constexpr std::int64_t kLast = std::numeric_limits<std::int64_t>::max();
  support::ManualClock clock;
  clock.set_wall(tasks::Clock::WallTime(std::chrono::seconds(1000)));
  // The clock stands at 1000. An issue time of 1600 puts it 600 behind; 1000 and 400 give 0. The
  // lowest `iat` would overflow if the time were subtracted from it directly. The last one is
  // issued after its expiry and is ignored, where it would otherwise give a huge lag.
  const struct {
    std::int64_t iat;
    std::int64_t exp;
    std::int64_t lag;
  } cases[] = {{1600, 5200, 600}, {1000, 4600, 0}, {400, 4000, 0}, {-kLast - 1, kLast, 0}, {kLast, 4600, 0}};
  for (const auto& [iat, exp, lag] : cases) {
    const AuthToken token = AuthToken::jwt(loopback::token({{"iat", iat}, {"exp", exp}})).value();
    EXPECT_EQ(token.clock_lag(clock), lag) << iat;
  }
  // An opaque token has no time of issue to compare with.
  EXPECT_EQ(AuthToken::parse_or_opaque("refresh", 5200).clock_lag(clock), 0);
}

TEST(AuthToken, KeepsItsJsonForm) {
  const std::string web = R"({"type":"jwt","data":")" + kJwt + "\"}";
  // The negative expiry has to survive as it is: only the calculation of the remaining time treats
  // it as 0.
  const std::string opaque = R"({"type":"opaque","data":{"token":"t","exp":-5}})";
  EXPECT_EQ(reread(web), web);
  EXPECT_EQ(reread(opaque), opaque);
  // "data" comes before "type" here, so it has to be kept until the type is known. It is also
  // given as an array, whose items are taken in the order of the fields, and the unknown "x" is
  // skipped.
  EXPECT_EQ(reread(R"({"data":["t",-5],"x":0,"type":"opaque"})"), opaque);
  // The outer record may be an array as well, with the type first.
  EXPECT_EQ(reread(R"(["opaque",{"exp":-5,"token":"t"}])"), opaque);

  EXPECT_THAT(reread(R"({"type":"other","data":""})"),
              StartsWith("unknown variant `other`, expected `jwt` or"));
  // "a.b.c" is no valid token either, but the missing type is reported, because the data isn't
  // parsed before the form has been read.
  EXPECT_THAT(reread(R"({"data":"a.b.c"})"), StartsWith("missing field `type`"));
  EXPECT_THAT(reread(R"({"type":"jwt"})"), StartsWith("missing field `data`"));
  EXPECT_THAT(reread(R"({"type":"opaque","data":{"token":"t"}})"), StartsWith("missing field `exp`"));
  EXPECT_THAT(reread(R"({"type":"jwt","data":"SECRET"})"), Not(HasSubstr("SECRET")));
}

// Both kinds are also shown on their own, since each has its own overload and would otherwise be
// exposed once taken out of an AuthToken.
TEST(AuthToken, IsNeverShown) {
  EXPECT_EQ(json::debug(AuthToken(OpaqueToken{"t", 1})), "\"***REDACTED***\"");
  EXPECT_EQ(json::debug(OpaqueToken{"t", 1}), "\"***REDACTED***\"");
  EXPECT_EQ(json::debug(*JwtToken::parse(kJwt)), "\"***REDACTED***\"");
}

}  // namespace
}  // namespace talvo_sdk::auth_token
