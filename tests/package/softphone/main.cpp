// The smallest host: it never logs in, and leaves the end of the SDK to the end of the program.
#include <talvo/sdk.h>

#include <filesystem>
#include <iostream>

static std::shared_ptr<talvo::ITalvoSdk> sdk;

int main() {
  talvo::InitParams params;
  params.storage_dir = std::filesystem::current_path() / "storage";
  sdk = talvo::CreateTalvoSdk(params);
  std::cout << sdk->GetVersion() << '\n';
  return sdk->GetVersion() == TALVO_VERSION && !sdk->CreateAudioProcessor({}) ? 0 : 1;
}
