#pragma once

#include <cryptopp/cryptlib.h>
#include <cryptopp/modes.h>

#include <cstdint>
#include <functional>
#include <string_view>

#include "corelib/crypt/key.h"
#include "corelib/io/buffer.h"

/// Functions that CryptManager and Key use to work with Crypto++. They leave the choice of the algorithm to
/// the caller. Any thread may call them.
namespace tw::crypt {

/// Gives the bytes to `hash`, and returns the digest of all that `hash` has been given. So the caller can
/// give the beginning of a message to `hash` before this call, and only the rest of the message here.
[[nodiscard]] io::Buffer finish_digest(CryptoPP::HashTransformation& hash, const void* bytes,
                                       std::uint32_t count);
/// Gives the content of a file to `hash`, and returns the digest of all that `hash` has been given. Throws
/// CryptoPP::Exception when the file cannot be read.
[[nodiscard]] io::Buffer finish_file_digest(CryptoPP::HashTransformation& hash, std::string_view path);

template <class Algorithm>
[[nodiscard]] io::Buffer computeDigest(const void* bytes, std::uint32_t count) {
  Algorithm hash;
  return finish_digest(hash, bytes, count);
}

template <class Algorithm>
[[nodiscard]] io::Buffer computeFileDigest(std::string_view path) {
  Algorithm hash;
  return finish_file_digest(hash, path);
}

/// Encrypts the bytes with `cipher`, which gets `key` here, and writes the result into `out`. With
/// `authenticate` the result begins with an encrypted authentication code, key.hmac() of the bytes. Returns
/// false when the bytes cannot be encrypted, for example because `key` is still empty.
[[nodiscard]] bool encrypt_with(CryptoPP::SymmetricCipher& cipher, const Key& key, const void* bytes,
                                std::uint32_t count, io::Buffer& out, bool authenticate);
/// Decrypts bytes that encrypt_with() has made with the same `key` and `authenticate`, and writes the result
/// into `out`. Returns false when the bytes cannot be decrypted, or when the authentication code does not
/// match the result.
[[nodiscard]] bool decrypt_with(CryptoPP::SymmetricCipher& cipher, const Key& key, const void* bytes,
                                std::uint32_t count, io::Buffer& out, bool authenticate);

template <class BlockCipher>
[[nodiscard]] bool cipherEncrypt(const Key& key, const void* bytes, std::uint32_t count, io::Buffer& out,
                                 bool authenticate) {
  typename CryptoPP::CTR_Mode<BlockCipher>::Encryption cipher;
  return encrypt_with(cipher, key, bytes, count, out, authenticate);
}

template <class BlockCipher>
[[nodiscard]] bool cipherDecrypt(const Key& key, const void* bytes, std::uint32_t count, io::Buffer& out,
                                 bool authenticate) {
  typename CryptoPP::CTR_Mode<BlockCipher>::Decryption cipher;
  return decrypt_with(cipher, key, bytes, count, out, authenticate);
}

/// Runs `work`. Returns false when `work` throws an exception, and true when it does not.
[[nodiscard]] bool attempt(const std::function<void()>& work);
/// Lets `fill` write into a new buffer, which then replaces the content of `out`. So `fill` may still read
/// the old content of `out`. When `fill` throws, `out` is left empty and the result is false.
[[nodiscard]] bool refill(io::Buffer& out, const std::function<void(io::Buffer&)>& fill);
/// Sends the bytes through the filter as one message, and writes the filter's output at the cursor of `out`.
void pass_through(CryptoPP::BufferedTransformation&& filter, const void* bytes, std::size_t count,
                  io::Buffer& out);

}  // namespace tw::crypt
