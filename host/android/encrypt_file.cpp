#include "host/android/encrypt_file.h"

#include "runtime/unbuilt.h"

namespace kmx::android {

bool encryptFile(const std::string&, const std::string&, const std::string&) {
  yul::unbuilt("kmx::android::encryptFile");
}

}  // namespace kmx::android
