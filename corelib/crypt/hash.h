#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "corelib/io/buffer.h"
#include "corelib/object.h"

namespace tw::crypt {

/// The algorithms of the digests that CryptManager computes.
enum HashType : int { hash_none, hash_md4, hash_md5, hash_sha1, hash_sha256, hash_sha512 };

/// A digest, together with the number of the HashType that made it. CryptManager returns such objects.
/// Whoever sets digest and type himself must see to it that the two agree.
class Hash : public Object {
 public:
  Hash() = default;
  Hash(io::Buffer digest, int type) : digest_(std::move(digest)), type_(type) {}

  [[nodiscard]] const io::Buffer& get() const { return digest_; }
  [[nodiscard]] int type() const { return type_; }
  [[nodiscard]] bool empty() const { return digest_.empty(); }
  [[nodiscard]] bool isValid() const { return type_ != hash_none && !empty(); }
  [[nodiscard]] bool operator==(const Hash& other) const {
    return type_ == other.type_ && digest_ == other.digest_;
  }

  void set(const io::Buffer& digest, int type) { *this = Hash(digest, type); }
  void clear() { *this = Hash(); }

  [[nodiscard]] std::string toHex() const { return digest_.toHex(); }
  [[nodiscard]] std::string toBase64() const { return digest_.toBase64(); }
  /// These functions read a digest from text. `type` is the HashType of the algorithm that made the digest.
  /// When the text cannot be read, they return false and leave the hash as it was.
  bool fromHex(std::string_view text, int type) { return decode(&io::Buffer::fromHex, text, type); }
  bool fromBase64(std::string_view text, int type) { return decode(&io::Buffer::fromBase64, text, type); }

 private:
  /// Reads a digest from the text with `decoder`, which is Buffer::fromHex or Buffer::fromBase64, and puts it
  /// in the place of this hash.
  bool decode(bool (io::Buffer::*decoder)(std::string_view), std::string_view text, int type) {
    io::Buffer digest;
    if (!(digest.*decoder)(text)) return false;
    set(digest, type);
    return true;
  }

  io::Buffer digest_;
  int type_ = hash_none;
};

}  // namespace tw::crypt
