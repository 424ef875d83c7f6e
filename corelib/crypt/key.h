#pragma once

#include <cstdint>
#include <string>

#include "corelib/io/buffer.h"
#include "corelib/object.h"

namespace tw::crypt {

/// The key and the initialisation vector with which CryptManager encrypts. Both are derived from a password
/// or from other bytes. The functions that derive them return the new key or vector. When they are given no
/// bytes, they throw tw::Exception and change nothing.
class Key : public Object {
 public:
  Key() = default;
  Key(const std::string& password, const std::string& salt) { generateKey(password, salt); }
  Key(const void* bytes, std::uint32_t count) { setKey(bytes, count); }

  /// Sets the key to the SHA-256 digest of the password followed by the salt. The salt may be empty, but the
  /// password may not.
  const io::Buffer& generateKey(const std::string& password, const std::string& salt);
  /// Sets the key to the SHA-256 digest of the bytes.
  const io::Buffer& setKey(const void* bytes, std::uint32_t count) { return updateKey(bytes, count, true); }
  const io::Buffer& setKey(const io::Buffer& bytes) { return setKey(bytes.data(), bytes.size()); }
  /// Sets the key to the SHA-256 digest of the present key followed by the bytes. With `reset` the present
  /// key is left out.
  const io::Buffer& updateKey(const void* bytes, std::uint32_t count, bool reset = false);
  const io::Buffer& updateKey(const std::string& text);

  /// Sets the initialisation vector to the MD5 digest of the bytes. A number counts as its four bytes, lowest
  /// first. Each text needs a vector of its own: whoever sees two texts that were encrypted with the same key
  /// and vector can learn something about both.
  const io::Buffer& updateIV(const void* bytes, std::uint32_t count);
  const io::Buffer& updateIV(const io::Buffer& bytes) { return updateIV(bytes.data(), bytes.size()); }
  const io::Buffer& updateIV(const std::string& text);
  const io::Buffer& updateIV(std::uint32_t number);

  /// These functions return the present key and vector, which are empty until they have been derived.
  [[nodiscard]] const io::Buffer& key() const { return key_; }
  [[nodiscard]] const io::Buffer& iv() const { return iv_; }
  [[nodiscard]] bool operator==(const Key& other) const { return key_ == other.key_ && iv_ == other.iv_; }

  /// Returns the authentication code of the bytes: their HMAC-SHA1 with this key.
  [[nodiscard]] io::Buffer hmac(const void* bytes, std::uint32_t count) const;
  /// Returns the length of an authentication code in bytes.
  [[nodiscard]] static constexpr std::uint32_t hmacSize() { return 20; }

 private:
  io::Buffer key_;
  io::Buffer iv_;
};

}  // namespace tw::crypt
