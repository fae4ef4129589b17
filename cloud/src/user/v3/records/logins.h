// The logins that the account service runs itself, and what comes before and after them: the check of the
// installation and the onboarding form. The others are the identity service's, see identity.h.
//
// Requests are sent as they are built. Whoever builds one has trimmed and checked its texts.
#pragma once

#include <cstdint>
#include <string>

#include "types/app_config.h"
#include "user/v3/records/envelope.h"
#include "user/v3/records/identity.h"
#include "user/v3/records/status.h"

namespace talvo_sdk::user::v3 {

// ---- The installation

// Also what later logins from this installation refer to.
struct InstallerIdVerifyData {
  std::string installer_id;
  std::string account_id;
  std::string group_id;
  Status status = Status::Inactive;
  types::structs::AppConfig app_config;

  void fields(json::Fields& f);
};

struct InstallerIdVerifyResponse : Envelope<InstallerIdVerifyData> {};

// ---- With a user access key, or with the name of the account on this machine

struct UakAuthenticateRequest {
  std::string app_version;   // left out when empty
  std::string machine_name;  // left out when empty
  std::string group_id;
  std::string account_id;  // left out when empty
  std::string user_id;
  bool force = false;  // ends the user's session elsewhere

  void fields(json::Fields& f);
};

struct AutoActivateRequest {
  std::string user_id;  // both of the next, with "_" between them
  std::string sys_user_name;
  std::string sys_domain_name;
  std::string installer_id;
  bool force = false;

  void fields(json::Fields& f);
};

struct AuthenticateResponseData : IssuedTokens {
  void fields(json::Fields& f);
};

struct AuthenticateResponse {
  AuthenticateResponseData data;
  std::string message;
  bool success = false;

  void fields(json::Fields& f);
};

// ---- With a passcode that the user receives by e-mail

struct SendEmailPasscodeRequest {
  std::string email;

  void fields(json::Fields& f);
};

struct SendEmailPasscodeResponseData {
  std::string email;
  times::Instant sent_at;
  std::string flow_id;  // the verification must name it
  std::string message;

  void fields(json::Fields& f);
};

// Both messages may name the e-mail address.
struct SendEmailPasscodeResponse : Envelope<SendEmailPasscodeResponseData> {
  void fields(json::Fields& f);
};

struct VerifyEmailPasscodeRequest {
  std::string email;
  std::string flow_id;
  std::string installer_id;
  std::string code;  // the passcode
  bool force = false;
  std::string client_id{kClientId};

  void fields(json::Fields& f);
};

struct PasscodeUser {
  std::string email;
  std::string first_name;
  std::string last_name;
  std::string user_id;

  void fields(json::Fields& f);
};

struct VerifyEmailPasscodeResponseData : AuthenticateResponseData {
  std::string account_id;
  std::string group_id;
  bool is_new_user = false;
  PasscodeUser user;

  void fields(json::Fields& f);
};

struct VerifyEmailPasscodeResponse : Envelope<VerifyEmailPasscodeResponseData> {};

// ---- After a first login

// Answers types::structs::OnboardingForm.
struct SubmitOnboardingFormResponse {
  bool success = false;
  std::string message;
  std::uint16_t status_code = 0;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::user::v3
