#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "corelib/crypt/hash.h"
#include "corelib/crypt/key.h"
#include "corelib/io/buffer.h"
#include "corelib/singleton.h"

namespace tw::crypt {

/// Computes digests, encrypts bytes, converts them to text and back, gives random bytes, and works with RSA
/// keys. The only object is CryptManager::instance(). It keeps nothing between two calls, and any thread may
/// call it.
///
/// A function that returns a bool returns false when it fails. The result replaces the content of `out`, and
/// the bytes that the function is given may lie in `out` too. After a failure `out` is empty, or unchanged
/// when the key was not usable. The functions that encrypt, decrypt, sign or make keys leave the cursor of
/// the buffer behind the result.
class CryptManager : public Singleton<CryptManager>::Static<1> {
 public:
  /// These functions return the digest of the bytes. `type` is the HashType of the algorithm. `hash_none` and
  /// unknown numbers give an empty hash.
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

  /// These functions return the digest of a file's content. They throw CryptoPP::Exception when the file
  /// cannot be read.
  [[nodiscard]] Hash hashFile(std::string_view path, int type) const;
  [[nodiscard]] Hash md4File(std::string_view path) const { return hashFile(path, hash_md4); }
  [[nodiscard]] Hash md5File(std::string_view path) const { return hashFile(path, hash_md5); }
  [[nodiscard]] Hash sha1File(std::string_view path) const { return hashFile(path, hash_sha1); }
  [[nodiscard]] Hash sha256File(std::string_view path) const { return hashFile(path, hash_sha256); }
  [[nodiscard]] Hash sha512File(std::string_view path) const { return hashFile(path, hash_sha512); }

  /// These functions encrypt and decrypt with AES-256 in counter mode. The counter begins with the
  /// initialisation vector of the key, or with zero when the key has none. With `authenticate`, encrypt()
  /// writes an encrypted authentication code, key.hmac() of the bytes, before the encrypted bytes. decrypt()
  /// then fails when that code does not match the decrypted bytes.
  [[nodiscard]] bool encrypt(const Key& key, const void* bytes, std::uint32_t count, io::Buffer& out,
                             bool authenticate) const;
  [[nodiscard]] bool decrypt(const Key& key, const void* bytes, std::uint32_t count, io::Buffer& out,
                             bool authenticate) const;

  /// These functions write the bytes as text. Hexadecimal digits are in upper case. Base64 has padding and no
  /// line breaks.
  bool toHex(const void* bytes, std::uint32_t count, std::string& out) const;
  bool toBase64(const void* bytes, std::uint32_t count, std::string& out) const;
  /// These functions convert hexadecimal or Base64 text back to bytes, and skip characters that have no
  /// meaning in that format. The cursor of `out` then stands at the start.
  bool fromHex(std::string_view text, io::Buffer& out) const;
  bool fromBase64(std::string_view text, io::Buffer& out) const;

  /// random() fills `destination` with random bytes, and randomHash() returns the digest of random bytes.
  /// They throw CryptoPP::Exception when the system cannot give random bytes.
  void random(void* destination, std::uint32_t count) const;
  [[nodiscard]] Hash randomHash(int type) const;

  /// Makes a new pair of RSA keys, whose modulus has `bits` bits and whose public exponent is 17. The keys
  /// are written in DER: the private key as PKCS #8, the public key as X.509 SubjectPublicKeyInfo. `seed` is
  /// only added to the system's randomness, so the same seed does not give the same keys again.
  [[nodiscard]] bool generateKeys(std::uint32_t bits, io::Buffer& private_key, io::Buffer& public_key,
                                  std::string_view seed = {}) const;
  /// Returns true when the two keys belong together.
  [[nodiscard]] bool checkKeys(const io::Buffer& private_key, const io::Buffer& public_key) const;
  /// These functions encrypt with a public key and decrypt with the private key, by OAEP with SHA-1. The text
  /// to encrypt must be at least 42 bytes shorter than the key's modulus.
  [[nodiscard]] bool rsaEncrypt(const io::Buffer& public_key, const void* bytes, std::uint32_t count,
                                io::Buffer& out) const;
  [[nodiscard]] bool rsaDecrypt(const io::Buffer& private_key, const void* bytes, std::uint32_t count,
                                io::Buffer& out) const;
  /// Signs the bytes by PKCS #1 version 1.5 with SHA-1. `out` receives the signature without the bytes.
  [[nodiscard]] bool sign(const io::Buffer& private_key, const void* bytes, std::uint32_t count,
                          io::Buffer& out) const;
  /// Returns true when the signature was made of these bytes with the private key that belongs to
  /// `public_key`.
  [[nodiscard]] bool verify(const io::Buffer& public_key, const void* bytes, std::uint32_t count,
                            const io::Buffer& signature) const;

 protected:
  /// Throws CryptoPP::Exception when the system cannot give random bytes.
  CryptManager();
};

}  // namespace tw::crypt
