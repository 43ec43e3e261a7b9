/*
 * Sets libcurl up for the process when asked to, logs its versions, and creates handles through
 * which requests share cookies. A Curl made with init pairs curl_global_init with
 * curl_global_cleanup, so it has to outlive the shares and transfers.
 */
#include "runtime/http/curl.h"

#include <curl/curl.h>

#include "runtime/http/errors.h"
#include "runtime/log/log.h"

namespace yul::http {

Curl::Curl(bool init, bool initTls) : init_(init) {
  if (init) {
    // CURL_GLOBAL_ALL includes TLS; the other choice leaves TLS to the host program.
    const CURLcode code = curl_global_init(initTls ? CURL_GLOBAL_ALL : CURL_GLOBAL_WIN32);
    if (code) throw init_error(std::string("cURL global init error: ") + curl_easy_strerror(code));
  }
  const auto* info = curl_version_info(CURLVERSION_NOW);
  YUL_LOG(5) << *this << ": " << (init ? "Initialized " : "Assuming pre-initialized ") << "cURL v"
             << info->version << " with c-ares v" << (info->ares ? info->ares : "NONE")
             << (initTls ? " (initialized TLS)" : " (assuming pre-initialized TLS)");
}

Curl::~Curl() {
  if (init_) {
    YUL_LOG(5) << *this << ": Cleaning up";
    curl_global_cleanup();
  } else {
    YUL_LOG(5) << *this << ": Finished using pre-initialized cURL";
  }
}

std::ostream& operator<<(std::ostream& out, const Curl&) { return out << "yul::http::Curl"; }

// The Curl argument isn't used; asking for it makes callers set libcurl up first. The last owner
// of the handle frees it.
Share::Share(const Curl&, uint32_t flags) : handle_(curl_share_init(), &curl_share_cleanup) {
  if (!handle_) throw init_error("Can't create cURL share");
  if (flags & Cookies) {
    const auto code = curl_share_setopt(handle_.get(), CURLSHOPT_SHARE, CURL_LOCK_DATA_COOKIE);
    if (code) {
      throw init_error("Can't set cURL share flags=" + std::to_string(CURL_LOCK_DATA_COOKIE) +
                       ": " + curl_share_strerror(code));
    }
  }
}

}  // namespace yul::http
