// The directions whose product runs on the vendor's servers. A session there opens only while a program uses
// the microphone, with the model and the voice that hold at that moment.
//
// It is used on the SDK thread.
#pragma once

#include "control/models/directions.h"
#include "control/models/model_keys.h"
#include "control/models/personalisation.h"

namespace talvo::control {

class RemoteFeature {
 public:
  RemoteFeature(Directions& directions, const ModelKeys& model_keys, const Personalisation& personalisation)
      : directions_(directions), model_keys_(model_keys), personalisation_(personalisation) {}

  bool IsRemoteInference(DeviceType side = DeviceType::Microphone) const;
  // Opens or closes the sessions of both directions.
  void SetTalvoMicStatus(bool engaged);
  // Tells an engine that waits for its session what to open it with.
  void TryRefreshRemoteSessionConfig(DeviceType side);
  // Unloads what runs on the servers. Throws when such an engine is started: stop the directions first.
  void StopRemoteInferencing();

 private:
  Directions& directions_;
  const ModelKeys& model_keys_;
  const Personalisation& personalisation_;
};

}  // namespace talvo::control
