#pragma once

#include <curl/curl.h>

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/http/multi.h"
#include "runtime/http/request_options.h"
#include "runtime/http/response.h"
#include "runtime/http/seekable_entity.h"

namespace yul::http::detail {

// One transfer: the libcurl handle with all that the options ask for, what feeds it with the
// request's body and what takes the response. It may outlive its request, which is then told
// nothing more: the next time that libcurl asks for something, the transfer ends.
class Easy {
 public:
  // Throws init_error. The defaults serve where the options are empty.
  Easy(std::weak_ptr<Request> request, const std::string& url, const RequestOptions& options,
       const Multi::Settings& defaults);
  ~Easy();
  Easy(const Easy&) = delete;
  Easy& operator=(const Easy&) = delete;

  CURL* handle() const { return handle_.get(); }
  const std::shared_ptr<Response>& response() const { return response_; }

  // Either tells the request, once. What that throws is logged; a fatal_error passes.
  void complete(CURLcode result);
  void abort();

  std::list<std::unique_ptr<Easy>>::iterator position;  // in the client's list

 private:
  struct Callbacks;
  struct FreeHandle {
    void operator()(CURL* handle) const { curl_easy_cleanup(handle); }
  };
  struct FreeList {
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
  };

  template <class T>
  void prv_set(CURLoption option, T value);
  void prv_setText(CURLoption option, const std::string& own, const std::string& common);
  void prv_setHeaders(const RequestOptions& options);
  bool prv_maySend();
  bool prv_chooseHeaders();
  void prv_setMethod(const RequestOptions& options);
  int64_t prv_entityFileSize() const;

  std::size_t prv_readFile(char* buffer, std::size_t size);
  int prv_seekFile(int64_t offset, int origin);
  bool prv_receiveHeader(std::string_view line);
  std::size_t prv_receive(std::string_view data);
  bool prv_reserve();
  std::size_t prv_append(std::string_view data);
  std::size_t prv_write(std::string_view data);
  bool prv_progress(const ProgressInfo& amounts);

  bool prv_notify(void (*tell)(Request& request));

  SeekableEntity entity_;
  std::shared_ptr<os::BasicDescriptor> entityFile_;
  std::shared_ptr<os::BasicDescriptor> responseFile_;
  std::function<bool(const ProgressInfo&)> progress_;
  ProgressInfo reported_;
  std::weak_ptr<Request> request_;
  const std::shared_ptr<Response> response_;
  const bool recordEffectiveUrl_;
  const bool limitResponseSize_;
  const bool logResponseEntity_;
  const uint32_t maxResponseSize_;
  uint32_t received_ = 0;
  int64_t entityBase_ = 0;  // where the body begins in its file
  const std::shared_ptr<void> share_;
  std::unique_ptr<curl_slist, FreeList> headers_;  // the credentials first
  std::size_t credentialCount_ = 0;
  std::optional<std::string> firstServer_;
  const bool isPost_;
  bool awaitsAnswer_ = false;
  std::unique_ptr<CURL, FreeHandle> handle_;
};

std::ostream& operator<<(std::ostream& out, const Easy& transfer);

}  // namespace yul::http::detail
