// The replies of all services, in the order of a session.
#include "loopback/demo_account.h"

#include "loopback/digest.h"
#include "loopback/token.h"

namespace loopback {
namespace {

using nlohmann::json;

// Null when a test has taken the field away.
json field(const json& record, const char* key) {
  // The check is needed because operator[] on a constant object must not be given a missing key.
  return record.contains(key) ? record[key] : json();
}

// One envelope for all: the services differ in which of its keys they send, and clients skip the others.
Reply data(json record) {
  // The record becomes text at once, so replies built with data() at registration don't follow
  // later changes to the account.
  const json envelope = {
      {"success", true}, {"statusCode", 200}, {"message", "OK"}, {"data", std::move(record)}};
  return {.body = envelope.dump()};
}

// For callers that are logged in.
Server::Handler authorised(Server::Handler reply) {
  return [reply = std::move(reply)](const Request& request) {
    // Only the scheme is looked at, not the token, so a handler answers alike before and after a
    // renewal. Without the header the value is empty and the reply is 401.
    const bool has_token = request.header("Authorization").value_or("").starts_with("Bearer ");
    return has_token ? reply(request) : Reply{.status = 401};
  };
}

std::string token_or_new(const std::string& token, const DemoAccount& account) {
  // A test that needs a certain token sets it in the account. Otherwise one is made for the
  // endpoint whenever a reply is built.
  return token.empty() ? token_for(account.endpoint_id) : token;
}

// The identity service's answer to every kind of login and renewal.
Reply identity_tokens(const DemoAccount& account, const std::string& access_token) {
  // The caller picks the access token, which is how login and renewal differ; all other fields
  // come out of the same account. The lifetime of 3600 seconds is fixed and does not follow from
  // the token passed in.
  const json reply = {
      {"access_token", token_or_new(access_token, account)},
      {"token_type", "Bearer"},
      {"expires_in", 3600},
      {"refresh_token", account.refresh_token},
      {"refresh_token_expires_at", account.refresh_token_expires_at},
      {"id_token", token({{"sub", account.endpoint_id},
                          {"email", field(account.details, "email")},
                          {"iat", 1735689600},     // 2025
                          {"exp", 4070908800}})},  // 2099
      {"user_id", field(account.details, "userId")},
      {"group_id", account.group_id},
      {"authenticated_at", "2025-01-01T00:00:00Z"},
  };
  // Sent bare, without the envelope of data(), unlike the answers of the account service.
  return {.body = reply.dump()};
}

// The account service's answer to every kind of login.
Reply account_login(const DemoAccount& account) {
  // Carries the same tokens as identity_tokens(), but under camel case keys and inside the
  // envelope. There is no renewed token here: every such login gives access_token.
  return data({
      {"accessToken", token_or_new(account.access_token, account)},
      {"refreshToken", account.refresh_token},
      {"refreshTokenExpiresAt", account.refresh_token_expires_at},
      {"accountId", field(account.details, "accountId")},
      {"groupId", account.group_id},
      {"isNewUser", false},
      {"user", account.details},
  });
}

// The group may use every model it asks for.
Reply entitled_models(const Request& request) {
  // A body that is not JSON, or has no "mlModelKeys", ends the handler with an exception.
  const json body = json::parse(request.body);
  json items = json::array();
  for (const json& key : body.at("mlModelKeys")) {
    const bool transcribes = key == "stt";
    // One item for each key, in the order asked: for ["stt", "x"] the first item is speech
    // intelligence and the second noise cancellation, each with its own key repeated. The download
    // links stay empty; files are offered by serve_releases().
    items.push_back({{"featureKey", transcribes ? "speech_intelligence" : "noise_cancellation"},
                     {"featureName", transcribes ? "Speech Intelligence" : "Noise Cancellation"},
                     {"version", "1.0"},
                     {"mlModelKey", key},
                     {"downloadLinks", json::array()},
                     {"minAppVersion", "1.0.0"},
                     {"params", json::array()}});
  }
  return data({{"items", items}});
}

void serve_logins(Server& server, const DemoAccount& account) {
  // The lambdas hold copies of the account, so they may outlive it, and a change made after
  // serve() does not reach them.
  const auto log_in = [account](const Request&) { return identity_tokens(account, account.access_token); };
  const auto renew = [account](const Request&) {
    return identity_tokens(account, account.renewed_access_token);
  };
  server.on("POST /oauth2/api-key/login", log_in, renew);
  server.on("POST /oauth2/uak/refresh", renew);
  server.on("POST /oauth2/token", [=](const Request& request) {
    // The form is searched as plain text. Every grant other than a refresh counts as a login.
    return request.body.find("grant_type=refresh_token") == std::string::npos ? log_in(request)
                                                                              : renew(request);
  });
  server.on("POST /oauth2/uak/logout", Reply{.body = "{}"});
  // Revoking needs a bearer token, while the logout above answers without one.
  server.on("POST /oauth2/token/revoke", authorised(Reply{.body = "{}"}));

  const std::string authenticate = "POST /api/v1/app/endpoint/authenticate";
  const auto account_log_in = [account](const Request&) { return account_login(account); };
  server.on(authenticate, [account](const Request& request) {
    // Parsing without exceptions turns a malformed body into a discarded value, for which field()
    // gives null. Only a request that names the older group gets 404; the two logins below don't
    // make this check.
    const bool is_unknown =
        field(json::parse(request.body, nullptr, false), "groupId") == account.older_group;
    return is_unknown ? Reply{.status = 404} : account_login(account);
  });
  server.on(authenticate + "/auto-activation", account_log_in);
  server.on(authenticate + "/email/verify-passcode", account_log_in);
  server.on(authenticate + "/email/send-passcode", data({{"email", field(account.details, "email")},
                                                         {"sentAt", "2025-01-01T00:00:00Z"},
                                                         {"flowId", "flow-1"},
                                                         {"message", "Passcode sent"}}));
  // The doubled braces around each mode make it an object, and the pair around both makes the
  // list. With a level less, the JSON would have another shape.
  server.on("GET /api/v1/app/installer/*/verify",
            data({{"installerId", "installer-1"},
                  {"accountId", field(account.details, "accountId")},
                  {"groupId", account.group_id},
                  {"status", "active"},
                  {"appConfig",
                   {{"defaultAuthenticationModes", {{{"mode", "UAK"}}, {{"mode", "Email"}}}},
                    {"endpointAuthenticationMode", {{"mode", "Email"}}}}}}));
  server.on("POST /api/v1/app/self-serve/leads", data({}));
}

json release(const std::string& version, const std::string& link, const std::string& digest) {
  const std::string date = "2025-01-01T00:00:00Z";
  // The link list has three opening braces because it is an array with one object in it. With two
  // it would be the object itself.
  return {{"featureKey", "demo_model"},
          {"featureName", "Demo Model"},
          {"version", version},
          {"versionType", "stable"},
          {"releaseNotes", ""},
          {"releaseDate", date},
          {"downloadLinks", {{{"type", "linux"}, {"url", link}, {"sizeInMb", 1}, {"sha256", digest}}}},
          {"minAppVersion", "1.0.0"},
          {"params", json::array()},
          {"createdAt", date},
          {"updatedAt", date},
          {"createdBy", "demo"}};
}

void serve_releases(Server& server, const DemoAccount& account) {
  // Has to start as an object: with no releases it would otherwise stay null, and value() in the
  // handler below throws on null.
  json items_by_version = json::object();
  for (const auto& [version, file] : account.releases) {
    // A new version starts as null, and push_back() makes an array of it. Two files of version
    // "1.0" thus end up in one list. Serving the file here registers its download before any
    // release can point to it, and the digest comes from the same content.
    items_by_version[version].push_back(release(version, file.serve(server), digest_of(file.content)));
  }
  server.on("POST /api/v1/groups/" + account.group_id + "/get-model-releases",
            authorised([items_by_version](const Request& request) {
              // The version wanted is the text in "query". A request without it ends in an
              // exception.
              const std::string version = json::parse(request.body).at("query");
              // An unknown version is no error: the client gets a successful reply with an empty
              // list.
              return data({{"items", items_by_version.value(version, json::array())}});
            }));
}

void serve_session(Server& server, const DemoAccount& account) {
  const std::string group = "/groups/" + account.group_id;
  // For group "G" and endpoint "E" this is "/groups/G/endpoint/E", the stem of the preferences,
  // feedback and heartbeat paths.
  const std::string endpoint = group + "/endpoint/" + account.endpoint_id;
  // Built once for both the app and the sdk path below, so the two can't disagree.
  const auto entitlements = authorised(data({{"groupId", account.group_id},
                                             {"groupName", account.group_name},
                                             {"accountId", field(account.details, "accountId")},
                                             {"status", "active"},
                                             {"features", account.features},
                                             {"settings", account.settings}}));
  server.on("GET /api/v2/app/endpoint/" + account.endpoint_id, authorised(data(account.details)));
  server.on("GET /api/v2/app" + endpoint + "/preferences", authorised(data(account.preferences)));
  // Accepts what the client saves but keeps nothing of it: the GET above goes on sending the
  // account's preferences.
  server.on("POST /api/v2/app" + endpoint + "/preferences", authorised(data({})));
  server.on("GET /api/v1/app" + group + "/entitlements", entitlements);
  server.on("GET /api/v1/sdk" + group + "/entitlements", entitlements);
  // The one reply of the session that depends on the request body, so it is given as a function
  // and not as ready data.
  server.on("POST /api/v1" + group + "/get-entitled-models", authorised(entitled_models));
  server.on("POST /api/v1/app" + endpoint + "/feedback", authorised(data({})));

  // Last, so that a heartbeat never tells of records that are not served yet.
  server.on("GET /api/v1/app" + endpoint + "/heartbeat",
            authorised(data({{"groupFeaturesLastUpdatedAt", field(account.features, "lastUpdatedAt")},
                             {"groupSettingsLastUpdatedAt", field(account.settings, "lastUpdatedAt")},
                             {"endpointDetailsLastUpdatedAt", field(account.details, "lastUpdatedAt")}})));
}

void serve_calls(Server& server, const DemoAccount& account) {
  // The same insights answer for any call. The 300 seconds match the account's example call, which
  // lasts from 09:00 to 09:05; keep the two in step.
  const json insights = {{"analysisStatus", "Completed"},
                         {"metrics", {{"callDurationInSeconds", 300}, {"agentTalkDurationInSeconds", 120}}},
                         {"insights", {{"summary", {{"value", "The caller asked for a new password."}}}}}};
  server.on("GET /api/v1/calls/*", authorised(Reply{.body = insights.dump()}));
  // The list of calls comes from the account and, like the insights, is sent without the envelope.
  server.on("GET /api/v1/calls/history", authorised(Reply{.body = json{{"calls", account.calls}}.dump()}));
  server.on("POST /api/v1/calls/*", authorised(Reply{}));  // feedback, and transcripts
  server.on("PATCH /api/v1/calls/*", authorised(Reply{}));
  server.on("POST /api/v1/events/*", authorised(Reply{}));
  // Needs no token, unlike the other events, because a client sends these before it has logged in.
  server.on("POST /api/v1/events/pre-login", Reply{});
  server.on("POST /v2/track", Reply{});
}

}  // namespace

std::string ModelFile::serve(Server& server) const {
  // The reply holds a copy of the content, so the file object need not live as long as the server.
  server.on("GET /models/" + name,
            Reply{.headers = {{"Content-Type", "application/octet-stream"}}, .body = content});
  // The link carries a query that the registered path does not have. Release records hand it to
  // the client in this full form.
  return server.url("/models/" + name + "?signature=SECRET");
}

// The arguments are moved from here, so the body must use the members: the parameters may be empty
// by then.
DemoAccount::DemoAccount(std::string endpoint, std::string group)
    : endpoint_id(std::move(endpoint)), group_id(std::move(group)) {
  details = json::parse(R"({
    "firstName": "Ada", "lastName": "Agent", "email": "agent.one@example.com", "userId": "agent.one",
    "accountId": "A1", "status": "activated", "lastUpdatedAt": "2025-01-01T00:00:00Z"
  })");
  // The ids are copied into the records once. A test that later changes group_id or endpoint_id
  // must change the records too, or paths and contents no longer agree.
  details["groupId"] = group_id;

  // These have no "lastUpdatedAt", and the heartbeat reports none for them.
  preferences = json::parse(R"({
    "accountId": "A1", "lastActiveTab": "NC", "appGuidePending": false,
    "isAtSynthEnabled": false, "isNcSynthEnabled": true, "isInboundNcSynthEnabled": true,
    "isSeSynthEnabled": false, "isInboundSeSynthEnabled": false,
    "isLtSynthEnabled": false, "isInboundLtSynthEnabled": false
  })");
  preferences["endpointId"] = endpoint_id;
  preferences["groupId"] = group_id;

  features = json::parse(R"({
    "noise_cancellation": {"metadata": {}}, "lastUpdatedAt": "2025-01-01T00:00:00Z"
  })");

  // The heartbeat repeats "lastUpdatedAt" from here, as it does for features and details. A test
  // that changes one of these records must move its time on as well if the client is to notice.
  settings = json::parse(R"({
    "timezone": "UTC", "appVersion": "2.0.1", "endpointAuthenticationMode": "API",
    "hbFrequencyInSeconds": 120, "isToggleAbilityEnabled": true,
    "enableTalvoMicByDefault": true, "enableTalvoSpeakerByDefault": true,
    "isVolumeOptimizationEnabled": false, "isVoicePersonalizationEnabled": false,
    "isMicMuteAllowed": true, "isSpeakerMuteAllowed": true,
    "ncConfiguration": {"ncMode": "bi-directional"},
    "downloadPreferences": {"startTime": "", "endTime": "", "networkThrottleSpeedInKbps": 100000},
    "lastUpdatedAt": "2025-01-01T00:00:00Z"
  })");

  calls = json::parse(R"([
    {"callId": "call-1", "startTime": "2025-01-01T09:00:00Z", "endTime": "2025-01-01T09:05:00Z"}
  ])");
}

// Registers the account as it is now, so a test makes its changes to the fields first. The session
// comes last because it ends with the heartbeat, and by then the logins, calls and releases are in
// place.
void DemoAccount::serve(Server& server) const {
  serve_logins(server, *this);
  serve_calls(server, *this);
  serve_releases(server, *this);
  serve_session(server, *this);
}

}  // namespace loopback
