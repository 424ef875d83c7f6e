#include "corelib/crypt/crypt_manager.h"

// Without this macro, the headers of MD4 and MD5 warn that these algorithms are weak.
#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/aes.h>
#include <cryptopp/base64.h>
#include <cryptopp/hex.h>
#include <cryptopp/md4.h>
#include <cryptopp/md5.h>
#include <cryptopp/osrng.h>
#include <cryptopp/rsa.h>
#include <cryptopp/sha.h>

#include <array>

#include "corelib/crypt/adapters.h"
#include "corelib/crypt/algorithms.h"

namespace tw::crypt {

using CryptoPP::AutoSeededRandomPool;
using CryptoPP::byte;

namespace {

/// The ways in which CryptManager encrypts and signs with RSA keys.
using Encryption = CryptoPP::RSAES<CryptoPP::OAEP<CryptoPP::SHA1>>;
using Signature = CryptoPP::RSASS<CryptoPP::PKCS1v15, CryptoPP::SHA1>;

/// A type of hash, with the functions that compute such a digest of bytes and of a file.
struct Digester {
  HashType type;
  io::Buffer (*of_bytes)(const void*, std::uint32_t);
  io::Buffer (*of_file)(std::string_view);
};

template <class Algorithm>
constexpr Digester digester(HashType type) {
  return {type, computeDigest<Algorithm>, computeFileDigest<Algorithm>};
}

constexpr std::array digesters{
    digester<CryptoPP::Weak::MD4>(hash_md4),  //
    digester<CryptoPP::Weak::MD5>(hash_md5),  //
    digester<CryptoPP::SHA1>(hash_sha1),      //
    digester<CryptoPP::SHA256>(hash_sha256),  //
    digester<CryptoPP::SHA512>(hash_sha512),
};

/// Sends the bytes through the encoder, and writes the resulting text into `out`. Returns false when that
/// fails.
bool encode(CryptoPP::BufferedTransformation&& encoder, const void* bytes, std::uint32_t count,
            std::string& out) {
  io::Buffer text;
  const bool encoded =
      refill(text, [&](io::Buffer& content) { pass_through(std::move(encoder), bytes, count, content); });
  out.assign(text.data(), text.data() + text.size());
  return encoded;
}

/// Sends the text through the decoder, and writes the resulting bytes into `out`. The cursor of `out` then
/// stands at the start. Returns false when that fails.
bool decode(CryptoPP::BufferedTransformation&& decoder, std::string_view text, io::Buffer& out) {
  return refill(out, [&](io::Buffer& bytes) {
    pass_through(std::move(decoder), text.data(), text.size(), bytes);
    bytes.rewind();
  });
}

/// Reads an RSA key from `der`, and gives it to `scheme`, which encrypts, decrypts, signs or verifies with
/// it. Returns false when `der` does not hold a key of the kind that `scheme` needs.
bool read_key(CryptoPP::AsymmetricAlgorithm& scheme, const io::Buffer& der) {
  return attempt([&] {
    CryptoPP::BufferSource source(der, true);
    scheme.AccessMaterial().Load(source);
  });
}

/// Writes the key into `der` in DER, the binary format that read_key() reads.
void write_key(const CryptoPP::CryptoMaterial& key, io::Buffer& der) {
  CryptoPP::BufferSink sink(der);
  key.Save(sink);
}

/// Encrypts, decrypts or signs the bytes with an RSA key and writes the result into `out`. `Scheme` is the
/// operation of Crypto++, and `Filter` the class that sends bytes through it.
template <class Scheme, class Filter>
bool apply_key(const io::Buffer& key, const void* bytes, std::uint32_t count, io::Buffer& out) {
  Scheme scheme;
  if (!read_key(scheme, key)) return false;
  return refill(out, [&](io::Buffer& result) {
    AutoSeededRandomPool pool;
    pass_through(Filter(pool, scheme), bytes, count, result);
  });
}

}  // namespace

CryptManager::CryptManager() {
  // This object is made only to try the system's source of randomness. So a system without randomness shows
  // at the first use of the manager, and not in the middle of some operation.
  const AutoSeededRandomPool probe;
}

Hash CryptManager::hash(const void* bytes, std::uint32_t count, int type) const {
  for (const Digester& digester : digesters) {
    if (digester.type == type) return {digester.of_bytes(bytes, count), type};
  }
  return {};
}

Hash CryptManager::hashFile(std::string_view path, int type) const {
  for (const Digester& digester : digesters) {
    if (digester.type == type) return {digester.of_file(path), type};
  }
  return {};
}

bool CryptManager::encrypt(const Key& key, const void* bytes, std::uint32_t count, io::Buffer& out,
                           bool authenticate) const {
  return cipherEncrypt<CryptoPP::AES>(key, bytes, count, out, authenticate);
}

bool CryptManager::decrypt(const Key& key, const void* bytes, std::uint32_t count, io::Buffer& out,
                           bool authenticate) const {
  return cipherDecrypt<CryptoPP::AES>(key, bytes, count, out, authenticate);
}

bool CryptManager::toHex(const void* bytes, std::uint32_t count, std::string& out) const {
  return encode(CryptoPP::HexEncoder(), bytes, count, out);
}

bool CryptManager::toBase64(const void* bytes, std::uint32_t count, std::string& out) const {
  return encode(CryptoPP::Base64Encoder(nullptr, /*insertLineBreaks=*/false), bytes, count, out);
}

bool CryptManager::fromHex(std::string_view text, io::Buffer& out) const {
  return decode(CryptoPP::HexDecoder(), text, out);
}

bool CryptManager::fromBase64(std::string_view text, io::Buffer& out) const {
  return decode(CryptoPP::Base64Decoder(), text, out);
}

void CryptManager::random(void* destination, std::uint32_t count) const {
  AutoSeededRandomPool().GenerateBlock(static_cast<byte*>(destination), count);
}

Hash CryptManager::randomHash(int type) const {
  std::array<byte, 128> bytes;
  random(bytes.data(), bytes.size());
  return hash(bytes.data(), bytes.size(), type);
}

bool CryptManager::generateKeys(std::uint32_t bits, io::Buffer& private_key, io::Buffer& public_key,
                                std::string_view seed) const {
  CryptoPP::RSA::PrivateKey key;
  const bool generated = attempt([&] {
    constexpr long public_exponent = 17;
    AutoSeededRandomPool pool;
    if (!seed.empty()) pool.IncorporateEntropy(reinterpret_cast<const byte*>(seed.data()), seed.size());
    key.Initialize(pool, bits, public_exponent);
  });
  if (generated && refill(private_key, [&](io::Buffer& der) { write_key(key, der); }) &&
      refill(public_key, [&](io::Buffer& der) { write_key(CryptoPP::RSA::PublicKey(key), der); })) {
    return true;
  }
  private_key.clear();
  public_key.clear();
  return false;
}

bool CryptManager::checkKeys(const io::Buffer& private_key, const io::Buffer& public_key) const {
  // Any text can serve for this test. It is signed with the one key, and the signature is checked with the
  // other.
  constexpr std::string_view word = "keypair";
  io::Buffer signature;
  return sign(private_key, word.data(), word.size(), signature) &&
         verify(public_key, word.data(), word.size(), signature);
}

bool CryptManager::rsaEncrypt(const io::Buffer& public_key, const void* bytes, std::uint32_t count,
                              io::Buffer& out) const {
  return apply_key<Encryption::Encryptor, CryptoPP::PK_EncryptorFilter>(public_key, bytes, count, out);
}

bool CryptManager::rsaDecrypt(const io::Buffer& private_key, const void* bytes, std::uint32_t count,
                              io::Buffer& out) const {
  return apply_key<Encryption::Decryptor, CryptoPP::PK_DecryptorFilter>(private_key, bytes, count, out);
}

bool CryptManager::sign(const io::Buffer& private_key, const void* bytes, std::uint32_t count,
                        io::Buffer& out) const {
  return apply_key<Signature::Signer, CryptoPP::SignerFilter>(private_key, bytes, count, out);
}

bool CryptManager::verify(const io::Buffer& public_key, const void* bytes, std::uint32_t count,
                          const io::Buffer& signature) const {
  Signature::Verifier verifier;
  if (!read_key(verifier, public_key)) return false;
  bool matches = false;
  const bool checked = attempt([&] {
    // VerifyMessage reads the signature as a number. So it would also accept a signature with additional
    // zeros in front, which is too long.
    matches =
        signature.size() == verifier.SignatureLength() &&
        verifier.VerifyMessage(static_cast<const byte*>(bytes), count, signature.data(), signature.size());
  });
  return checked && matches;
}

}  // namespace tw::crypt
