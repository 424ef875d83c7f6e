/*
 * Checks hashing, key derivation, encryption and RSA against published values and against the
 * openssl tool, which must be installed. Files in a temporary folder carry keys, texts and
 * signatures between the two sides, and each direction is tried, since a mistake made both in
 * writing and in reading would cancel out. Other tests settle what an output buffer holds after a
 * refusal. In many calls the same buffer is input and output.
 */
#include "corelib/crypt/crypt_manager.h"

#include <gtest/gtest.h>

#include "corelib/byte_fixtures.h"
#include "platform/processes/process.h"
#include "support/host/temporary_folder.h"

namespace {

using namespace tw::crypt;
using tw::io::Buffer;

class Crypt : public testing::Test {
 protected:
  /// What the tool prints; it must succeed.
  static std::string Openssl(const std::string& arguments) {
    std::string output;
    plat::RunOptions options;
    // Collected as it arrives, so that a failed command can show its own message in the test
    // result.
    options.output = [&](char c) { output += c; };
    EXPECT_TRUE(plat::run(plat::split_command_line("openssl " + arguments), options).succeeded()) << output;
    return output;
  }
  Buffer Loaded(const char* name) { return BufferOf(folder.read(name)); }

  const TemporaryFolder folder;
  const CryptManager& manager = CryptManager::instance();
};

TEST_F(Crypt, HashesGiveThePublishedDigests) {
  // Of "abc", from RFC 1320, RFC 1321 and FIPS 180.
  const std::pair<int, const char*> digests[] = {
      {hash_md4, "A448017AAF21D8525FC10AE87AA6729D"},
      {hash_md5, "900150983CD24FB0D6963F7D28E17F72"},
      {hash_sha1, "A9993E364706816ABA3E25717850C26C9CD0D89D"},
      {hash_sha256, "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD"},
      {hash_sha512,
       "DDAF35A193617ABACC417349AE20413112E6FA4E89A97EA20A9EEEE64B55D39A"
       "2192992A274FC1A836BA3C23A3FEEBBD454D4423643CE80E2A9AC94FA54CA49F"},
      {hash_none, ""},
      {6, ""},
  };
  folder.write("abc", "abc");
  for (const auto& [type, digest] : digests) {
    const Hash hash = manager.hash("abc", 3, type);
    EXPECT_EQ(hash.toHex(), digest);
    EXPECT_EQ(hash.type(), *digest ? type : hash_none);
    // The file was written as "abc", so the lookup has to accept a Windows path in capitals.
    EXPECT_EQ(manager.hashFile("C:\\ABC", type), hash);
    EXPECT_EQ(manager.randomHash(type).get().size(), hash.get().size());
  }
  // A null pointer is fine with length 0 and gives the digest of the empty message.
  EXPECT_EQ(manager.md5(nullptr, 0).toHex(), "D41D8CD98F00B204E9800998ECF8427E");
  // Another published message, long enough that the file is unlikely to be read in one piece.
  folder.write("million", std::string(1'000'000, 'a'));
  EXPECT_EQ(manager.sha1File("million").toHex(), "34AA973CD4C4DAA4F61EEB2BDBAD27316534016F");
  EXPECT_ANY_THROW((void)manager.md5File("missing"));
  // A folder can no more be hashed than a missing file.
  EXPECT_ANY_THROW((void)manager.md5File("C:\\"));
  EXPECT_NE(manager.randomHash(hash_md5), manager.randomHash(hash_md5));
}

TEST_F(Crypt, WritesAndReadsTextForms) {
  // RFC 4648.
  for (const auto& [plain, base64] :
       {std::pair{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foobar", "Zm9vYmFy"}}) {
    EXPECT_EQ(BufferOf(plain).toBase64(), base64);
    Buffer buffer = BufferOf("old");
    EXPECT_TRUE(buffer.fromBase64(base64));
    EXPECT_EQ(TextOf(buffer), plain);
    EXPECT_EQ(buffer.offset(), 0u);
  }
  // 100 bytes make 34 groups of three, the last one incomplete, and 34 * 4 = 136 characters
  // without line breaks.
  EXPECT_EQ(BufferOf(std::string(100, 'x')).toBase64().size(), 136u);

  Hash hash;
  EXPECT_TRUE(hash.fromHex("fb:ff 00\n", hash_sha256) && hash.isValid());
  // Separators are skipped, which leaves the bytes FB FF 00. Cut into groups of six bits they are
  // 62, 63, 60 and 0, so both special characters of the alphabet appear.
  EXPECT_EQ(hash.toBase64(), "+/8A");
  Hash other;
  EXPECT_TRUE(other.fromBase64("+/\r\n8A", hash_md5));
  EXPECT_EQ(other.get(), hash.get());
  // The bytes are equal, but the type counts in the comparison.
  EXPECT_NE(other, hash);
  hash.clear();
  EXPECT_TRUE(hash.empty() && !hash.isValid());
}

TEST_F(Crypt, DerivesKeysByHashing) {
  // Password and salt are simply joined and then hashed, so "ab" with "c" gives the same key as
  // "abc".
  Key key("ab", "c");
  EXPECT_EQ(key.key(), manager.sha256("abc", 3).get());
  EXPECT_EQ(key, Key("abc", 3));
  // An update hashes the old key followed by the new text, so the key depends on all updates and
  // their order.
  const std::string chained = TextOf(key.key()) + "more";
  EXPECT_EQ(key.updateKey("more"), manager.sha256(chained.data(), chained.size()).get());
  // Worked out first, because setKey gets the key's own buffer as input and replaces it.
  const Hash of_own_key = manager.sha256(key.key().data(), 32);
  EXPECT_EQ(key.setKey(key.key()), of_own_key.get());
  key.updateIV("first");
  // The number is hashed as four bytes, lowest first. Nothing of "first" remains: unlike the key,
  // the IV is not chained.
  EXPECT_EQ(key.updateIV(1), manager.md5("\1\0\0\0", 4).get());

  const Key before = key;
  EXPECT_EQ(ErrorOf([&] { key.generateKey("", "salt"); }), "Invalid password");
  EXPECT_EQ(ErrorOf([&] { key.setKey("x", 0); }), "Invalid key");
  EXPECT_EQ(ErrorOf([&] { key.updateIV(nullptr, 4); }), "Invalid iv");
  // A refused call leaves key and IV as they were.
  EXPECT_EQ(key, before);
  // The known HMAC-SHA1 of an empty message under an empty key.
  EXPECT_EQ(Key().hmac("", 0).toHex(), "FBDB1D1B18AA6C08324B7D64B71FB76370690E1D");
}

TEST_F(Crypt, CipherGivesThePublishedText) {
  // NIST SP 800-38A, F.5.5. No derivation leads to this key and counter, so they are put in its place.
  Key key;
  const_cast<Buffer&>(key.key()).fromHex("603DEB1015CA71BE2B73AEF0857D77811F352C073B6108D72D9810A30914DFF4");
  auto& iv = const_cast<Buffer&>(key.iv());
  iv.fromHex("F0F1F2F3F4F5F6F7F8F9FAFBFCFDFEFF");
  Buffer text;
  text.fromHex("6BC1BEE22E409F96E93D7E117393172AAE2D8A571E03AC9C9EB76FAC45AF8E51");
  // Encrypts in place: the output buffer is also the input.
  ASSERT_TRUE(manager.encrypt(key, text.data(), text.size(), text, false));
  const std::string published = "601EC313775789A5B7A7F504BBF3D228F443E3CA4D62B59ACA84E990CACAF5C5";
  EXPECT_EQ(text.toHex(), published);

  // Leaves 8 of the 16 bytes of the IV, so this key is as useless as an empty one. Such a refusal
  // does not touch the output.
  iv.erase(0, 8);
  for (const Key& useless : {key, Key()}) {
    EXPECT_FALSE(manager.encrypt(useless, "x", 1, text, false) ||
                 manager.decrypt(useless, "x", 1, text, false));
    EXPECT_EQ(text.toHex(), published);
  }
}

TEST_F(Crypt, OpensslOpensWhatWeEncrypt) {
  // Not a multiple of the 16-byte block, so the end of the counter stream is tested too.
  std::string plain(100'003, '\0');
  manager.random(plain.data(), plain.size());
  folder.write("plain", plain);
  Key key("password", "salt");
  // The tool computes the HMAC-SHA1 of the plain text under the same key, for comparison below.
  Openssl("dgst -sha1 -mac HMAC -macopt hexkey:" + key.key().toHex() + " -binary -out code plain");

  for (const bool authenticate : {false, true}) {
    if (authenticate) key.updateIV(7);
    Buffer text = BufferOf(plain);
    ASSERT_TRUE(manager.encrypt(key, text.data(), text.size(), text, authenticate) && text.save("secret"));
    const std::string iv = authenticate ? key.iv().toHex() : std::string(32, '0');
    Openssl("enc -d -aes-256-ctr -in secret -out opened -K " + key.key().toHex() + " -iv " + iv);
    // With authentication the code stands before the plain text and is encrypted along with it.
    // Without it the text has the length of the input.
    EXPECT_TRUE(folder.read("opened") == (authenticate ? folder.read("code") : "") + plain);
    ASSERT_TRUE(manager.decrypt(key, text.data(), text.size(), text, authenticate));
    EXPECT_TRUE(TextOf(text) == plain);
  }
}

TEST_F(Crypt, GivesNothingOfATextThatWasChanged) {
  const Key key("password", "");
  Buffer secret, out;
  ASSERT_TRUE(manager.encrypt(key, "abc", 3, secret, true));
  // Tries each byte with one bit flipped, and each shorter length from 0 up. Both must be refused,
  // and the old output must be gone, so that no caller takes it for a result.
  for (std::uint32_t i = 0; i < secret.size(); ++i) {
    Buffer changed = secret;
    changed[i] ^= 1;
    for (const Buffer& bad : {changed, BufferOf(TextOf(secret.block(i)))}) {
      out = BufferOf("old");
      EXPECT_FALSE(manager.decrypt(key, bad.data(), bad.size(), out, true)) << i;
      EXPECT_TRUE(out.empty());
    }
  }
  // An empty message is still a valid one: what is encrypted is its code alone.
  ASSERT_TRUE(manager.encrypt(key, nullptr, 0, secret, true));
  EXPECT_TRUE(manager.decrypt(key, secret.data(), secret.size(), out, true));
  EXPECT_FALSE(manager.encrypt(key, "too long for a buffer", Buffer::max_size, out, true));
}

TEST_F(Crypt, OpensslUnderstandsOurRsaAndWeItsOwn) {
  Buffer secret_key, public_key;
  ASSERT_TRUE(manager.generateKeys(1024, secret_key, public_key, "seed"));
  ASSERT_TRUE(secret_key.save("secret.der") && public_key.save("public.der"));
  // The tool gets a PEM copy of the secret key for the decryption below.
  Openssl("pkcs8 -nocrypt -inform DER -in secret.der -out secret.pem");
  const std::string described = Openssl("pkey -pubin -inform DER -in public.der -noout -text");
  EXPECT_NE(described.find("(1024 bit)"), std::string::npos);
  EXPECT_NE(described.find("Exponent: 17 "), std::string::npos);

  folder.write("message", "message");
  Buffer text = BufferOf("message");
  // The signature replaces the message in the same buffer, which is why the text is set again
  // before the encryption.
  ASSERT_TRUE(manager.sign(secret_key, text.data(), text.size(), text) && text.save("signature"));
  EXPECT_EQ(Openssl("dgst -sha1 -keyform DER -verify public.der -signature signature message"),
            "Verified OK\n");
  text = BufferOf("message");
  ASSERT_TRUE(manager.rsaEncrypt(public_key, text.data(), text.size(), text) && text.save("ours"));
  EXPECT_EQ(Openssl("pkeyutl -decrypt -inkey secret.pem -pkeyopt rsa_padding_mode:oaep -in ours"), "message");

  // Now the other way round: the tool makes the keys, the signature and the encrypted text, and
  // the library has to read them.
  Openssl("genrsa -out their.pem 1024");
  Openssl("pkcs8 -topk8 -nocrypt -in their.pem -outform DER -out their_secret.der");
  Openssl("pkey -in their.pem -pubout -outform DER -out their_public.der");
  Openssl("dgst -sha1 -sign their.pem -out signature message");
  EXPECT_TRUE(manager.verify(Loaded("their_public.der"), "message", 7, Loaded("signature")));
  Openssl("pkeyutl -encrypt -inkey their.pem -pkeyopt rsa_padding_mode:oaep -in message -out theirs");
  text = Loaded("theirs");
  EXPECT_TRUE(manager.rsaDecrypt(Loaded("their_secret.der"), text.data(), text.size(), text));
  EXPECT_EQ(TextOf(text), "message");
}

TEST_F(Crypt, RsaIsNeverTheSameTwiceAndRefusesWhatDoesNotFit) {
  Buffer secret_key, public_key, other_secret, other_public, out, again;
  ASSERT_TRUE(manager.generateKeys(512, secret_key, public_key, "seed"));
  // The same seed must still give another pair, so it cannot be the only source of randomness.
  ASSERT_TRUE(manager.generateKeys(512, other_secret, other_public, "seed"));
  EXPECT_TRUE(manager.checkKeys(secret_key, public_key));
  EXPECT_FALSE(manager.checkKeys(secret_key, other_public));

  ASSERT_TRUE(manager.sign(secret_key, "a", 1, out));
  EXPECT_FALSE(manager.verify(public_key, "b", 1, out));
  out.erase(0, 1);
  EXPECT_FALSE(manager.verify(public_key, "a", 1, out));

  ASSERT_TRUE(manager.rsaEncrypt(public_key, "a", 1, out) && manager.rsaEncrypt(public_key, "a", 1, again));
  // The padding contains random bytes, so equal messages encrypt differently.
  EXPECT_NE(out, again);
  // None of these can be read as a secret key, and the output then keeps its old content. A proper
  // key that does not match, as in the check after this loop, empties it.
  for (const Buffer& no_key : {Buffer(), public_key, BufferOf(TextOf(secret_key.block(100)))}) {
    EXPECT_FALSE(manager.rsaDecrypt(no_key, again.data(), again.size(), out));
    EXPECT_FALSE(out.empty());
  }
  EXPECT_FALSE(manager.rsaDecrypt(other_secret, again.data(), again.size(), out));
  EXPECT_TRUE(out.empty());
  EXPECT_FALSE(manager.rsaDecrypt(secret_key, again.data(), again.size() - 1, out));
  // A 512-bit key has 64 bytes, of which OAEP with SHA-1 takes 2 * 20 + 2 = 42. That leaves 22,
  // and 64 - 41 = 23 is one too many.
  EXPECT_FALSE(manager.rsaEncrypt(public_key, again.data(), 64 - 41, out));
  // The size is too small for a key, and the pair made earlier is cleared from both buffers.
  EXPECT_FALSE(manager.generateKeys(8, secret_key, public_key));
  EXPECT_TRUE(secret_key.empty() && public_key.empty());
}

}  // namespace
