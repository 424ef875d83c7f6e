#include "corelib/crypt/key.h"

#include <cryptopp/hmac.h>
#include <cryptopp/sha.h>

#include <boost/endian/conversion.hpp>

#include "corelib/crypt/algorithms.h"
#include "corelib/crypt/crypt_manager.h"
#include "corelib/exception.h"
#include "corelib/raw_data.h"

namespace tw::crypt {

using utils::raw_data;
using utils::raw_size;

const io::Buffer& Key::generateKey(const std::string& password, const std::string& salt) {
  if (password.empty()) throw Exception("Invalid password");
  const std::string both = password + salt;
  return setKey(raw_data(both), raw_size(both));
}

const io::Buffer& Key::updateKey(const void* bytes, std::uint32_t count, bool reset) {
  if (!bytes || count == 0) throw Exception("Invalid key");
  CryptoPP::SHA256 hash;
  if (!reset) hash.Update(key_.data(), key_.size());
  return key_ = finish_digest(hash, bytes, count);
}

const io::Buffer& Key::updateKey(const std::string& text) {
  return updateKey(raw_data(text), raw_size(text));
}

const io::Buffer& Key::updateIV(const void* bytes, std::uint32_t count) {
  if (!bytes || count == 0) throw Exception("Invalid iv");
  return iv_ = CryptManager::instance().md5(bytes, count).get();
}

const io::Buffer& Key::updateIV(const std::string& text) {
  return updateIV(raw_data(text), raw_size(text));
}

const io::Buffer& Key::updateIV(std::uint32_t number) {
  // The bytes must lie lowest first, so that the same number gives the same vector on every computer.
  boost::endian::native_to_little_inplace(number);
  return updateIV(raw_data(number), raw_size(number));
}

io::Buffer Key::hmac(const void* bytes, std::uint32_t count) const {
  CryptoPP::HMAC<CryptoPP::SHA1> code(key_.data(), key_.size());
  static_assert(code.DIGESTSIZE == hmacSize());
  return finish_digest(code, bytes, count);
}

}  // namespace tw::crypt
