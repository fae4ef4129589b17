// Services on a bad day: most replies are a demo account's, the others come late or never, are errors, or are
// damaged on their way. The group keeps choosing other models, so there is always something to download.
#pragma once

#include <array>
#include <chrono>
#include <mutex>
#include <random>
#include <string>

#include <fmt/format.h>

#include "loopback/demo_account.h"
#include "loopback/fetch.h"
#include "loopback/older_account.h"
#include "models/test_models.h"
#include "support/files.h"

namespace talvo::soak {

// Answers each request by passing it to an inner server with intact replies, then spoiling some of
// the results. Calls may overlap: the lock covers the choice of models and each random draw, but
// not the inner request, so a slow one doesn't hold up the others.
class BadServices {
 public:
  explicit BadServices(unsigned seed) : random_(seed) {
    account_.settings["hbFrequencyInSeconds"] = 1;
    account_.settings["modelsRetentionLimit"] = 0;
    account_.settings["isEchoCancellationEnabled"] = true;
    account_.settings["isVoicePersonalizationEnabled"] = true;
    account_.features["speech_intelligence"] = {{"metadata", nlohmann::json::object()}};
    ChooseOtherModels();
  }

  loopback::Reply operator()(const loopback::Request& request) {
    // Done before the request is passed on, so this very request can already see the new choice.
    if (Below(200) == 0) ChooseOtherModels();
    loopback::Reply reply = Ask(request);
    // Seven of the 40 values spoil the reply; the other 33 let it through as it is.
    switch (Below(40)) {
      case 0:
        reply.status = std::array{400, 401, 403, 404, 409, 429, 500, 503}[Below(8)];
        break;
      case 1:
        return {.status = static_cast<int>(Below(2)) * 502, .body = "<html>Bad gateway</html>"};
      case 2:
        reply.delay = std::chrono::milliseconds(Below(500));
        break;
      case 3:
        // One request in 800, from 1 in 40 times 1 in 20.
        if (Below(20) == 0) reply.hold = loopback::Gate();  // for ever
        break;
      case 4:
        // The added 1 allows a cut after the last byte, and keeps Below from dividing by zero when
        // the body is empty.
        reply.cut_after = Below(reply.body.size() + 1);
        break;
      case 5:
        // One draw for every 100 bytes begun: a body of 250 bytes gets three, an empty one none.
        for (std::size_t i = 0; i < reply.body.size(); i += 100)
          reply.body[Below(reply.body.size())] = static_cast<char>(Below(256));
        break;
      case 6:
        reply.body = std::string(100'000, "[{\""[Below(3)]);
        break;
    }
    return reply;
  }

 private:
  void ChooseOtherModels() {
    const std::lock_guard lock(mutex_);
    // The count is raised first and then used for both, so the first choice is 2.1 and 3.1. Names
    // and versions never repeat within a run.
    const std::string nc = fmt::format("2.{}", ++choices_), stt = fmt::format("3.{}", choices_);
    // One small file does for both: only the SDK's own devices would load the first.
    const std::string model = support::content_of(test::TestModel("softphone/STT1.0.ONNX.hdf5"));
    account_.releases = {{nc, {"OB-NC" + nc + ".ONNX.hdf5", model}},
                         {stt, {"STT" + stt + ".ONNX.hdf5", model}}};
    account_.settings["ncConfiguration"]["outboundModelVersion"] = nc;
    account_.settings["qsiConfiguration"]["sttModelVersion"] = stt;
    account_.settings["lastUpdatedAt"] = fmt::format("{}-01-01T00:00:00Z", 2025 + choices_);
    account_.serve(good_);
    loopback::OlderAccount older(account_.older_group);
    older.models["ncOut"] = account_.releases[nc];
    older.serve(good_);
  }

  loopback::Reply Ask(const loopback::Request& request) const {
    loopback::Call call{.method = request.method, .body = request.body};
    for (const auto& [name, value] : request.headers) {
      if (name == "Authorization" || name == "Content-Type" || name.starts_with("x-talvo-"))
        call.headers.push_back(fmt::format("{}: {}", name, value));
    }
    loopback::Answer answer = loopback::fetch(good_.url(request.target), call);
    // Links must not lead past this service.
    const std::string good = good_.url("/"), bad = "http://" + request.header("Host").value_or("") + "/";
    // The search goes on behind the inserted address, so that it is not searched again.
    for (std::size_t at = 0; (at = answer.body.find(good, at)) != std::string::npos; at += bad.size())
      answer.body.replace(at, good.size(), bad);
    return {.status = static_cast<int>(answer.status), .body = answer.body};
  }

  // From 0 to end - 1; end must not be 0. It takes the lock itself, so it must not be called with
  // the lock held, as in ChooseOtherModels.
  std::size_t Below(std::size_t end) {
    const std::lock_guard lock(mutex_);
    return random_() % end;
  }

  loopback::Server good_;
  std::mutex mutex_;  // guards what follows
  std::minstd_rand random_;
  loopback::DemoAccount account_;
  int choices_ = 0;
};

}  // namespace talvo::soak
