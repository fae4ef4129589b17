// Scrambles a text into a printable one, and back: "TALVO:" and the base64 form of its bytes, each combined with
// a byte of a key by exclusive or. It serves the SDK's own devices, which no host can reach on Linux.
//
// This keeps no secret. The key comes from the machine's host name and a constant that every copy of the
// library holds, so anybody can undo it; and a message from another machine mostly comes back as other bytes,
// not as an error. Never use it for tokens or for what was said.
//
// Any number of threads may use one object.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace talvo::crypto {

class EncryptionException : public std::runtime_error {
 public:
  explicit EncryptionException(const std::string& message)
      : std::runtime_error("XOR Encryption failed: " + message) {}
};

class DecryptionException : public std::runtime_error {
 public:
  explicit DecryptionException(const std::string& message)
      : std::runtime_error("XOR Decryption failed: " + message) {}
};

class XorEncryption {
 public:
  // Throws EncryptionException on a machine whose name is empty.
  XorEncryption();

  // ---- Messages

  std::string EncryptMessage(std::string_view message) const;
  // Throws DecryptionException for a text of another form, and for a message that begins like JSON but isn't:
  // the one sign of a wrong key that there is.
  std::string DecryptMessage(std::string_view text) const;
  bool CanDecryptData(std::string_view text) const;
  // Decrypts a text that has the prefix, and returns any other as it is.
  std::string ProcessMixedData(std::string_view text) const;

  // Whether it has the prefix.
  static bool IsEncryptedData(std::string_view text);
  // Whether it has the prefix, and base64 behind it.
  static bool IsValidEncryptedFormat(std::string_view text);

  // ---- Bytes. Each of the three throws when it is given none.

  // The key for a machine of this name, of at least six bytes.
  static std::string ProcessKey(std::string_view seed);
  std::string XorEncrypt(std::string_view data) const;
  std::string XorDecrypt(std::string_view data) const;

 private:
  const std::string key_;
};

}  // namespace talvo::crypto
