#include "security/kp_crypto.h"

#include <gtest/gtest.h>

TEST(KpCrypto, Works) {
  yul::crypto::KpCrypto crypto;
  std::string out;
  crypto.sha256("abc", out);
  EXPECT_EQ(out.size(), 32u);
  std::string key;
  crypto.generateAes256Key(key);
  std::string c, p;
  crypto.encryptToBase64(key, "hello", c, true);
  crypto.decryptFromBase64(key, c, p, true);
  EXPECT_EQ(p, "hello");
  EXPECT_EQ(yul::crypto::sensitive(crypto, ""), "d41d8cd98f00b204e9800998ecf8427e");
}
