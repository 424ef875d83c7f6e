#pragma once

#include <cryptopp/cryptlib.h>
#include <cryptopp/modes.h>

#include <cstdint>
#include <functional>
#include <string_view>

#include "corelib/crypt/key.h"
#include "corelib/io/buffer.h"

/// The parts of CryptManager's digests and cipher that are the same for each algorithm of Crypto++. Any
/// thread may call.
namespace tw::crypt {

/// These functions give the last bytes of a message, or a whole file, to the hash and return the digest of
/// the message. finish_file_digest() throws when the file cannot be read.
[[nodiscard]] io::Buffer finish_digest(CryptoPP::HashTransformation& hash, const void* bytes,
                                       std::uint32_t count);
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

/// These functions do the work of CryptManager::encrypt() and decrypt() with any cipher. The cipher need not
/// have a key yet, because it gets `key` here.
[[nodiscard]] bool encrypt_with(CryptoPP::SymmetricCipher& cipher, const Key& key, const void* bytes,
                                std::uint32_t count, io::Buffer& out, bool authenticate);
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
/// Replaces the content of `out` by what `fill` writes into the buffer that it is given. That is a new
/// buffer, so `fill` may still read the old content of `out`. When `fill` throws, `out` is left empty and the
/// result is false.
[[nodiscard]] bool refill(io::Buffer& out, const std::function<void(io::Buffer&)>& fill);
/// Sends the bytes through the filter as one message, and writes the filter's output at the cursor of `out`.
void pass_through(CryptoPP::BufferedTransformation&& filter, const void* bytes, std::size_t count,
                  io::Buffer& out);

}  // namespace tw::crypt
