// The factories of the public interface, and what its classes need once in the library.
#include "facade/sdk_impl.h"

namespace talvo {

ITalvoSdk::~ITalvoSdk() = default;

// Softphones get the same SDK, without the application's callbacks.
std::shared_ptr<ITalvoSdk> CreateTalvoSdk(const InitParams& params) {
  AppInitParams all;
  static_cast<InitParamsBase&>(all) = params;
  static_cast<SdkEvents&>(all.events) = params.events;
  return SdkImpl::Create(std::move(all));
}

std::shared_ptr<ITalvoAppSdk> CreateTalvoAppSdk(const AppInitParams& params) {
  return SdkImpl::Create(params);
}

}  // namespace talvo
