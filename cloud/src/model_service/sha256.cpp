// The digest of a file, by means of OpenSSL.
//
// Its older functions are used, because they need nothing but their context. The EVP ones crash once OpenSSL's
// exit handler has run, and a download may end later than that: an SDK in a global variable outlives it.
#include "model_service/sha256.h"

#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/sha.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <memory>
#include <system_error>

#include "utils/text/base64.h"

namespace talvo_sdk::model_service {
namespace {

using user::fail;
using user::UserError;

constexpr std::size_t kDigestSize = 32;
constexpr std::size_t kBlockSize = 8192;

Unexpected<UserError> last_error() {
  return fail({UserError::Io, std::generic_category().message(errno)});
}

Expected<std::string, UserError> sha256_of(const std::filesystem::path& path, const std::stop_token& stop) {
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rbe"), std::fclose);
  if (!file) return last_error();
  SHA256_CTX context{};
  SHA256_Init(&context);

  std::array<char, kBlockSize> block{};
  while (std::feof(file.get()) == 0) {
    if (stop.stop_requested()) return user::stopped();
    const std::size_t size = std::fread(block.data(), 1, block.size(), file.get());
    if (std::ferror(file.get()) != 0) return last_error();
    SHA256_Update(&context, block.data(), size);
  }

  std::string digest(kDigestSize, '\0');
  SHA256_Final(reinterpret_cast<unsigned char*>(digest.data()), &context);
  return digest;
}

}  // namespace

bool is_sha256(std::string_view text) {
  return text::base64_decode(text).value_or("").size() == kDigestSize;
}

Expected<void, UserError> validate_sha256(const std::filesystem::path& file, std::string_view expected,
                                          const std::stop_token& stop) {
  const auto wanted = text::base64_decode(expected);
  if (!wanted) return fail({UserError::Sha256DecodeFailed, wanted.error()});
  const auto found = sha256_of(file, stop);
  if (!found) return fail(found.error());
  if (*found != *wanted) return fail({UserError::Sha256ValidationFailed, file});
  return {};
}

}  // namespace talvo_sdk::model_service
