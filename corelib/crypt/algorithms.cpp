#include "corelib/crypt/algorithms.h"

#include <cryptopp/files.h>
#include <cryptopp/filters.h>
#include <cryptopp/misc.h>

#include <array>
#include <memory>
#include <new>
#include <vector>

#include "corelib/crypt/adapters.h"
#include "corelib/exception.h"
#include "platform/files/files.h"
#include "platform/text.h"

namespace tw::crypt {

using CryptoPP::byte;

namespace {

/// The bytes of an authentication code that Key::hmac() has computed, plain or encrypted.
using Code = std::array<byte, Key::hmacSize()>;

/// Gives the key and its initialisation vector to the cipher. A key without a vector counts as one whose
/// vector is all zeros. Throws when the key or the vector has a length that the cipher does not take.
void set_key(CryptoPP::SymmetricCipher& cipher, const Key& key) {
  const io::Buffer& iv = key.iv();
  if (!iv.empty() && iv.size() != cipher.IVSize()) throw Exception("Invalid iv length");
  const std::vector<byte> zeros(cipher.IVSize());
  cipher.SetKeyWithIV(key.key().data(), key.key().size(), iv.empty() ? zeros.data() : iv.data());
}

/// Reserves `size` bytes in the buffer, so that a long text is not moved again and again as it grows. Throws
/// when there is no memory.
void make_room(io::Buffer& buffer, std::uint64_t size) {
  if (!buffer.reserve(size)) throw std::bad_alloc();
}

}  // namespace

io::Buffer finish_digest(CryptoPP::HashTransformation& hash, const void* bytes, std::uint32_t count) {
  io::Buffer digest(/*granularity=*/hash.DigestSize());
  if (!digest.ensureSize(hash.DigestSize())) throw std::bad_alloc();
  // CalculateDigest() adds the bytes to what `hash` has been given before, and takes the digest of all.
  hash.CalculateDigest(digest.data(), static_cast<const byte*>(bytes), count);
  return digest;
}

io::Buffer finish_file_digest(CryptoPP::HashTransformation& hash, std::string_view path) {
  CryptoPP::FileSource file(plat::host_path(plat::utf8_from_any(path)).c_str(), false);
  // `file` deletes the filter in the end, because a filter belongs to what it is attached to.
  file.Attach(std::make_unique<CryptoPP::HashFilter>(hash).release());
  // Pump() hands over all bytes of the file, but does not end the message. At the end of a message HashFilter
  // would take the digest from `hash`, and finish_digest() would find nothing there.
  file.Pump();
  return finish_digest(hash, nullptr, 0);
}

bool encrypt_with(CryptoPP::SymmetricCipher& cipher, const Key& key, const void* bytes, std::uint32_t count,
                  io::Buffer& out, bool authenticate) {
  // The key is tried before refill() replaces `out`. So a key that cannot be used leaves `out` unchanged.
  if (!attempt([&] { set_key(cipher, key); })) return false;
  return refill(out, [&](io::Buffer& text) {
    make_room(text, std::uint64_t{count} + (authenticate ? Key::hmacSize() : 0));
    // The encrypted authentication code comes first, and the encrypted bytes follow.
    if (authenticate) {
      Code code;
      cipher.ProcessData(code.data(), key.hmac(bytes, count).data(), code.size());
      text.write(code.data(), code.size());
    }
    pass_through(CryptoPP::StreamTransformationFilter(cipher), bytes, count, text);
  });
}

bool decrypt_with(CryptoPP::SymmetricCipher& cipher, const Key& key, const void* bytes, std::uint32_t count,
                  io::Buffer& out, bool authenticate) {
  // The key is tried before refill() replaces `out`. So a key that cannot be used leaves `out` unchanged.
  if (!attempt([&] { set_key(cipher, key); })) return false;
  return refill(out, [&](io::Buffer& text) {
    const auto* const first = static_cast<const byte*>(bytes);
    const std::uint32_t code_size = authenticate ? Key::hmacSize() : 0;
    // An exception that is thrown here makes refill() return false.
    if (count < code_size) throw Exception("no authentication code");
    Code code{};
    if (authenticate) cipher.ProcessData(code.data(), first, code_size);

    make_room(text, count - code_size);
    pass_through(CryptoPP::StreamTransformationFilter(cipher), first + code_size, count - code_size, text);
    if (!authenticate) return;
    // VerifyBufsEqual takes the same time wherever the two codes differ. So that time does not help an
    // attacker to guess the code.
    if (!CryptoPP::VerifyBufsEqual(key.hmac(text.data(), text.size()).data(), code.data(), code_size)) {
      throw Exception("wrong authentication code");
    }
  });
}

bool attempt(const std::function<void()>& work) {
  try {
    work();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

bool refill(io::Buffer& out, const std::function<void(io::Buffer&)>& fill) {
  io::Buffer content(out.granularity());
  const bool filled = attempt([&] { fill(content); });
  if (!filled) content.clear();
  out = std::move(content);
  return filled;
}

void pass_through(CryptoPP::BufferedTransformation&& filter, const void* bytes, std::size_t count,
                  io::Buffer& out) {
  // `filter` deletes the sink in the end, because a sink belongs to what it is attached to.
  filter.Attach(std::make_unique<CryptoPP::BufferSink>(out).release());
  filter.Put(static_cast<const byte*>(bytes), count);
  filter.MessageEnd();
}

}  // namespace tw::crypt
