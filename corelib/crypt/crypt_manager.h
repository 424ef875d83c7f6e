#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "corelib/crypt/hash.h"
#include "corelib/crypt/key.h"
#include "corelib/io/buffer.h"
#include "corelib/singleton.h"

namespace tw::crypt {

/// Digests, a cipher, text encodings, random bytes and RSA, through CryptManager::instance(). It keeps
/// nothing between calls, and any thread may call.
///
/// What answers a bool throws nothing. Its input may lie in `out`, whose content is replaced; after a failure
/// `out` is empty, or untouched when it was the key that could not be used. The cursor of a cipher text,
/// plain text, key or signature stands at its end.
class CryptManager : public Singleton<CryptManager>::Static<1> {
 public:
  /// An empty hash for a number that is no HashType.
  [[nodiscard]] Hash hash(const void* bytes, std::uint32_t count, int type) const;
  [[nodiscard]] Hash md4(const void* bytes, std::uint32_t count) const {
    return hash(bytes, count, hash_md4);
  }
  [[nodiscard]] Hash md5(const void* bytes, std::uint32_t count) const {
    return hash(bytes, count, hash_md5);
  }
  [[nodiscard]] Hash sha1(const void* bytes, std::uint32_t count) const {
    return hash(bytes, count, hash_sha1);
  }
  [[nodiscard]] Hash sha256(const void* bytes, std::uint32_t count) const {
    return hash(bytes, count, hash_sha256);
  }
  [[nodiscard]] Hash sha512(const void* bytes, std::uint32_t count) const {
    return hash(bytes, count, hash_sha512);
  }

  /// These throw CryptoPP::Exception for a file that cannot be read.
  [[nodiscard]] Hash hashFile(std::string_view path, int type) const;
  [[nodiscard]] Hash md4File(std::string_view path) const { return hashFile(path, hash_md4); }
  [[nodiscard]] Hash md5File(std::string_view path) const { return hashFile(path, hash_md5); }
  [[nodiscard]] Hash sha1File(std::string_view path) const { return hashFile(path, hash_sha1); }
  [[nodiscard]] Hash sha256File(std::string_view path) const { return hashFile(path, hash_sha256); }
  [[nodiscard]] Hash sha512File(std::string_view path) const { return hashFile(path, hash_sha512); }

  /// AES-256 in counter mode, from the key's vector or from zero. With `authenticate` the key's hmac() of the
  /// bytes is encrypted before them, and decryption fails unless it matches.
  [[nodiscard]] bool encrypt(const Key& key, const void* bytes, std::uint32_t count, io::Buffer& out,
                             bool authenticate) const;
  [[nodiscard]] bool decrypt(const Key& key, const void* bytes, std::uint32_t count, io::Buffer& out,
                             bool authenticate) const;

  /// In upper case; Base64 with padding, in one line.
  bool toHex(const void* bytes, std::uint32_t count, std::string& out) const;
  bool toBase64(const void* bytes, std::uint32_t count, std::string& out) const;
  /// Foreign characters are skipped. The cursor is left at the start.
  bool fromHex(std::string_view text, io::Buffer& out) const;
  bool fromBase64(std::string_view text, io::Buffer& out) const;

  /// These throw CryptoPP::Exception when the system has no randomness to give.
  void random(void* destination, std::uint32_t count) const;
  [[nodiscard]] Hash randomHash(int type) const;

  /// Keys are DER: the private one PKCS #8, the public one X.509 SubjectPublicKeyInfo, with exponent 17. The
  /// seed only adds to the system's randomness: it does not bring the same keys again.
  [[nodiscard]] bool generateKeys(std::uint32_t bits, io::Buffer& private_key, io::Buffer& public_key,
                                  std::string_view seed = {}) const;
  /// Whether the two belong together.
  [[nodiscard]] bool checkKeys(const io::Buffer& private_key, const io::Buffer& public_key) const;
  /// OAEP with SHA-1: for at most 42 bytes less than the modulus has.
  [[nodiscard]] bool rsaEncrypt(const io::Buffer& public_key, const void* bytes, std::uint32_t count,
                                io::Buffer& out) const;
  [[nodiscard]] bool rsaDecrypt(const io::Buffer& private_key, const void* bytes, std::uint32_t count,
                                io::Buffer& out) const;
  /// PKCS #1 version 1.5 with SHA-1. `out` receives the signature alone.
  [[nodiscard]] bool sign(const io::Buffer& private_key, const void* bytes, std::uint32_t count,
                          io::Buffer& out) const;
  [[nodiscard]] bool verify(const io::Buffer& public_key, const void* bytes, std::uint32_t count,
                            const io::Buffer& signature) const;

 protected:
  /// Throws when the system has no randomness to give.
  CryptManager();
};

}  // namespace tw::crypt
