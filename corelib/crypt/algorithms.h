#pragma once

#include <cryptopp/cryptlib.h>
#include <cryptopp/modes.h>

#include <cstdint>
#include <functional>
#include <string_view>

#include "corelib/crypt/key.h"
#include "corelib/io/buffer.h"

/// CryptManager's digests and cipher, for any algorithm of Crypto++. Any thread may call.
namespace tw::crypt {

/// Feeds the hash its last bytes, or a whole file, and returns its digest. A file that cannot be read throws.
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

/// As CryptManager::encrypt and decrypt, with a cipher that is yet to be keyed.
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

/// False when `work` throws.
[[nodiscard]] bool attempt(const std::function<void()>& work);
/// Lets `fill` build the new content of `out` aside, so that it may read the old one. When it throws, `out`
/// is left empty and the result is false.
[[nodiscard]] bool refill(io::Buffer& out, const std::function<void(io::Buffer&)>& fill);
/// Passes the bytes through the filter, as one message, and writes what comes out at the cursor of `out`.
void pass_through(CryptoPP::BufferedTransformation&& filter, const void* bytes, std::size_t count,
                  io::Buffer& out);

}  // namespace tw::crypt
