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

using Code = std::array<byte, Key::hmacSize()>;

void set_key(CryptoPP::SymmetricCipher& cipher, const Key& key) {
  const io::Buffer& iv = key.iv();
  if (!iv.empty() && iv.size() != cipher.IVSize()) throw Exception("Invalid iv length");
  const std::vector<byte> zeros(cipher.IVSize());
  cipher.SetKeyWithIV(key.key().data(), key.key().size(), iv.empty() ? zeros.data() : iv.data());
}

/// So that a long text is not moved again and again as it grows.
void make_room(io::Buffer& buffer, std::uint64_t size) {
  if (!buffer.reserve(size)) throw std::bad_alloc();
}

}  // namespace

io::Buffer finish_digest(CryptoPP::HashTransformation& hash, const void* bytes, std::uint32_t count) {
  io::Buffer digest(hash.DigestSize());
  if (!digest.ensureSize(hash.DigestSize())) throw std::bad_alloc();
  hash.CalculateDigest(digest.data(), static_cast<const byte*>(bytes), count);
  return digest;
}

io::Buffer finish_file_digest(CryptoPP::HashTransformation& hash, std::string_view path) {
  CryptoPP::FileSource file(plat::host_path(plat::utf8_from_any(path)).c_str(), false);
  file.Attach(std::make_unique<CryptoPP::HashFilter>(hash).release());
  file.Pump();  // all bytes, but not the end of the message, which would finish the digest
  return finish_digest(hash, nullptr, 0);
}

bool encrypt_with(CryptoPP::SymmetricCipher& cipher, const Key& key, const void* bytes, std::uint32_t count,
                  io::Buffer& out, bool authenticate) {
  if (!attempt([&] { set_key(cipher, key); })) return false;
  return refill(out, [&](io::Buffer& text) {
    make_room(text, std::uint64_t{count} + (authenticate ? Key::hmacSize() : 0));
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
  if (!attempt([&] { set_key(cipher, key); })) return false;
  return refill(out, [&](io::Buffer& text) {
    const auto* const first = static_cast<const byte*>(bytes);
    const std::uint32_t code_size = authenticate ? Key::hmacSize() : 0;
    if (count < code_size) throw Exception("no authentication code");
    Code code{};
    if (authenticate) cipher.ProcessData(code.data(), first, code_size);

    make_room(text, count - code_size);
    pass_through(CryptoPP::StreamTransformationFilter(cipher), first + code_size, count - code_size, text);
    if (!authenticate) return;
    // In a time that does not tell where they differ.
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
  filter.Attach(std::make_unique<CryptoPP::BufferSink>(out).release());
  filter.Put(static_cast<const byte*>(bytes), count);
  filter.MessageEnd();
}

}  // namespace tw::crypt
