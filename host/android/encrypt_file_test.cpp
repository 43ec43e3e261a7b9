#include "host/android/encrypt_file.h"

#include <gmock/gmock.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rsa.h>

#include <filesystem>

#include "runtime/text/files.h"
#include "testing/temp_dir.h"

using kmx::android::encryptFile;
using kmx::android::RecipientKey;

namespace {

std::string number(std::size_t value) {
  std::string bytes;
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
  return bytes;
}

const unsigned char* data(const std::string& text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* data(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

// Reads containers with libcrypto.
class Recipient {
 public:
  RecipientKey modulus() const {
    RecipientKey modulus;
    BIGNUM* n = nullptr;
    EVP_PKEY_get_bn_param(key_.get(), "n", &n);
    BN_bn2binpad(n, modulus.data(), modulus.size());
    BN_free(n);
    return modulus;
  }

  std::string decryptKey(const std::string& encrypted) const {
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
        EVP_PKEY_CTX_new(key_.get(), nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY_decrypt_init(context.get());
    EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING);
    std::string block(encrypted.size(), '\0');
    std::size_t size = block.size();
    EXPECT_EQ(
        EVP_PKEY_decrypt(context.get(), data(block), &size, data(encrypted), encrypted.size()), 1);
    return block.substr(0, size);
  }

  static std::string decrypt(const std::string& key, const std::string& iv, std::string text) {
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
        EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    EVP_DecryptInit(context.get(), EVP_aes_256_cbc(), data(key), data(iv));
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    int size = 0;
    EVP_DecryptUpdate(context.get(), data(text), &size, data(std::string(text)), text.size());
    return text;
  }

  static std::string mac(const std::string& key, const std::string& text) {
    std::string mac(32, '\0');
    HMAC(EVP_sha256(), key.data(), key.size(), data(text), text.size(), data(mac), nullptr);
    return mac;
  }

 private:
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key_{EVP_RSA_gen(1024), EVP_PKEY_free};
};

struct EncryptFileTest : testing::Test {
  std::string content(const std::string& file) {
    std::string text;
    EXPECT_TRUE(yul::string::readFile(file, text));
    return text;
  }

  const testing_support::TempDir dir;
  const std::string input = dir / "input", output = dir / "output";
  Recipient recipient;
};

}  // namespace

TEST_F(EncryptFileTest, MakesContainersThatTheRecipientReads) {
  for (const std::size_t size : {0, 3, 8, 9, 24, 8199, 8200, 8201, 20000}) {
    std::string text(size, '\0');
    for (std::size_t i = 0; i < size; ++i) text[i] = static_cast<char>(i * i >> 5);
    ASSERT_TRUE(yul::string::writeFile(input, text, 0600));
    ASSERT_TRUE(encryptFile(input, output, "2A0000ff", recipient.modulus()));

    const std::size_t padding = (24 - size % 16) % 16;
    const std::size_t payload = size + padding + 88;
    const std::string file = content(output);
    ASSERT_EQ(file.size(), 20 + payload + 8 + 128) << size;
    EXPECT_EQ(file.substr(0, 20), "FORM" + number(payload + 144) + "REDFEDMP" + number(payload));
    EXPECT_EQ(file.substr(20 + payload, 8), "EKEY" + number(128));

    const std::string key = recipient.decryptKey(file.substr(28 + payload));
    ASSERT_EQ(key.size(), 34u);
    EXPECT_EQ(key.substr(0, 2), "\x20\x06");
    const std::string plain =
        recipient.decrypt(key.substr(2), file.substr(20, 16), file.substr(36, payload - 16));
    const std::string body = number(0x2a0000ff) + text;
    EXPECT_EQ(plain.substr(32, plain.size() - 64),
              number(size + 4) + body + std::string(padding, '\0'));
    EXPECT_EQ(plain.substr(plain.size() - 32), recipient.mac(plain.substr(0, 32), body));
  }
}

TEST_F(EncryptFileTest, LeavesNothingWhenItFails) {
  const std::string text(100, 'x');
  ASSERT_TRUE(yul::string::writeFile(input, text, 0600));
  const struct {
    std::string input, output, pin;
  } cases[] = {
      {input, output, "2a00000"},
      {input, output, "2a0000001"},
      {input, output, "2a00000g"},
      {dir / "missing", output, "2a000001"},
      {input, dir / "no/file", "2a000001"},
      {dir.path(), output, "2a000001"},
      {input, input, "2a000001"},
      {"/sys/devices/system/cpu/online", output, "2a000001"},  // holds less than its size
  };
  for (const auto& [from, to, pin] : cases) {
    EXPECT_FALSE(encryptFile(from, to, pin)) << from << ' ' << to << ' ' << pin;
    EXPECT_FALSE(std::filesystem::exists(output));
  }
  EXPECT_EQ(content(input), text);
}
