// The fields of the identity service's records, and its forms.
#include "user/v3/records/identity.h"

#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {
namespace {

// The plus signs are part of the text and travel escaped, not as blanks: the service knows the scope so.
constexpr const char* kScope = "openid+profile+email+offline_access";

Form oauth2_form(std::string grant_type) {
  return {{"client_id", std::string(kClientId)}, {"grant_type", std::move(grant_type)}, {"scope", kScope}};
}

}  // namespace

Form oauth2_login_form(const types::structs::OAuth2Config& config) {
  Form form = oauth2_form("authorization_code");
  form.emplace_back("code", config.code);
  form.emplace_back("code_verifier", config.code_verifier);
  form.emplace_back("audience", config.audience);
  form.emplace_back("redirect_uri", config.redirect_uri);
  return form;
}

Form oauth2_refresh_form(const std::string& refresh_token) {
  Form form = oauth2_form("refresh_token");
  form.emplace_back("refresh_token", refresh_token);
  return form;
}

void TokenRefreshResponse::fields(json::Fields& f) {
  f.required("access_token", access_token);
  f.required("refresh_token", refresh_token).secret();
  f.required("refresh_token_expires_at", refresh_token_expires_at);
}

void OAuth2TokenResponse::fields(json::Fields& f) {
  TokenRefreshResponse::fields(f);
  f.required("id_token", id_token);
}

void OAuth2TokenRevokeRequest::fields(json::Fields& f) {
  f.required("client_id", client_id);
  f.required("email", email).shown_as("***");
}

void UakTokenRefreshRequest::fields(json::Fields& f) {
  f.required("refresh_token", refresh_token).secret();
}

void UakLogoutRequest::fields(json::Fields& f) {
  f.required("access_token", access_token).secret();
}

void ApiKeyLoginRequest::fields(json::Fields& f) {
  f.required("api_key", api_key).secret();
}

void ApiKeyLoginResponse::fields(json::Fields& f) {
  f.required("access_token", access_token);
  f.defaulted("token_type", token_type);
  f.defaulted("expires_in", expires_in);
  f.required("user_id", user_id);
  f.required("group_id", group_id);
  f.required("authenticated_at", authenticated_at);
}

}  // namespace talvo_sdk::user::v3
