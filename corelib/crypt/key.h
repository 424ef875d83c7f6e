#pragma once

#include <cstdint>
#include <string>

#include "corelib/io/buffer.h"
#include "corelib/object.h"

namespace tw::crypt {

/// The key and the initialisation vector of CryptManager's cipher. Each derivation returns what it changed;
/// from no bytes at all it throws tw::Exception and changes nothing.
class Key : public Object {
 public:
  Key() = default;
  Key(const std::string& password, const std::string& salt) { generateKey(password, salt); }
  Key(const void* bytes, std::uint32_t count) { setKey(bytes, count); }

  /// The SHA-256 of the password followed by the salt, in one round.
  const io::Buffer& generateKey(const std::string& password, const std::string& salt);
  /// The SHA-256 of the bytes.
  const io::Buffer& setKey(const void* bytes, std::uint32_t count) { return updateKey(bytes, count, true); }
  const io::Buffer& setKey(const io::Buffer& bytes) { return setKey(bytes.data(), bytes.size()); }
  /// The SHA-256 of the key so far, unless `reset`, followed by the bytes.
  const io::Buffer& updateKey(const void* bytes, std::uint32_t count, bool reset = false);
  const io::Buffer& updateKey(const std::string& text);

  /// The MD5 of the bytes alone; of a number's four, lowest first. Two texts that are encrypted with the same
  /// key and vector give each other away: each needs a vector of its own.
  const io::Buffer& updateIV(const void* bytes, std::uint32_t count);
  const io::Buffer& updateIV(const io::Buffer& bytes) { return updateIV(bytes.data(), bytes.size()); }
  const io::Buffer& updateIV(const std::string& text);
  const io::Buffer& updateIV(std::uint32_t number);

  /// Empty until derived.
  [[nodiscard]] const io::Buffer& key() const { return key_; }
  [[nodiscard]] const io::Buffer& iv() const { return iv_; }
  [[nodiscard]] bool operator==(const Key& other) const { return key_ == other.key_ && iv_ == other.iv_; }

  /// HMAC-SHA1 under the key.
  [[nodiscard]] io::Buffer hmac(const void* bytes, std::uint32_t count) const;
  [[nodiscard]] static constexpr std::uint32_t hmacSize() { return 20; }

 private:
  io::Buffer key_;
  io::Buffer iv_;
};

}  // namespace tw::crypt
