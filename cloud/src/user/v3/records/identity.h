// What is said to the identity service, which hands out tokens, renews them and takes them back.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "types/requests.h"
#include "utils/auth_token/auth_token.h"
#include "utils/text/times.h"

namespace talvo_sdk::user::v3 {

// Under this name the services know the application.
inline constexpr std::string_view kClientId = "talvo-app";

// What every login and renewal brings, but for those with an API key.
struct IssuedTokens {
  auth_token::JwtToken access_token;
  std::string refresh_token;
  times::Instant refresh_token_expires_at;
};

// ---- With an identity provider. Forms, for http::HttpClient::request_form().

using Form = std::vector<std::pair<std::string, std::string>>;

Form oauth2_login_form(const types::structs::OAuth2Config& config);
Form oauth2_refresh_form(const std::string& refresh_token);

struct TokenRefreshResponse : IssuedTokens {
  void fields(json::Fields& f);
};

struct OAuth2TokenResponse : TokenRefreshResponse {
  auth_token::JwtToken id_token;  // tells the user's e-mail address

  void fields(json::Fields& f);
};

struct OAuth2TokenRevokeRequest {
  std::string email;
  std::string client_id{kClientId};

  void fields(json::Fields& f);
};

// ---- With a user access key. The account service runs the login, see logins.h.

struct UakTokenRefreshRequest {  // answered by TokenRefreshResponse
  std::string refresh_token;

  void fields(json::Fields& f);
};

struct UakLogoutRequest {
  std::string access_token;

  void fields(json::Fields& f);
};

// ---- With an API key. There is no refresh token: a renewal is another login.

struct ApiKeyLoginRequest {
  std::string api_key;

  void fields(json::Fields& f);
};

struct ApiKeyLoginResponse {
  auth_token::JwtToken access_token;
  std::string token_type;
  std::int64_t expires_in = 0;  // seconds
  std::string user_id;
  std::string group_id;
  times::Instant authenticated_at;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::user::v3
