// A controller that loads no models yet, and so never becomes initialized.
#include "pipeline/controller/qsi_controller.h"

namespace talvo {

QSIController::QSIController(TranscriptCallback, VadCallback, DrainCallback, EocCallback) {}
QSIController::~QSIController() = default;
void QSIController::Initialize(const QsiRuntimeConfig&) {}
void QSIController::Deinitialize() {}
bool QSIController::IsInitialized() const {
  return false;
}
QsiRuntimeConfig QSIController::ActiveConfig() const {
  return {};
}
void QSIController::Start() {}
void QSIController::Stop() {}
void QSIController::Flush() {}
void QSIController::Abandon() {}
void QSIController::PushAudio(DeviceType, const float*, std::size_t, std::uint32_t, std::uint32_t) {}
void QSIController::SetQSIContext(const std::string&) {}
void QSIController::EnterVadListenMode() {}
bool QSIController::WaitForDrain(std::chrono::milliseconds) {
  return true;
}
void QSIController::ResetPipeline(DeviceType) {}

}  // namespace talvo
