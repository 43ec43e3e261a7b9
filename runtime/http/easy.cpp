/*
 * Runs one HTTP transfer on a libcurl easy handle, from its options to the answer handed to the
 * Request. The constructor turns the options into handle settings and registers the Callbacks
 * functions. While libcurl works, these feed it the body, decide whether a request may go out, and
 * collect headers and data in response_ or responseFile_. At the end complete() or abort() reports
 * through prv_notify, which lets go of the Request, so it hears of one end at most. A Request that
 * is gone counts as cancelled, and the callbacks that receive data then stop the transfer.
 */
#include "runtime/http/easy.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <limits>
#include <ostream>
#include <utility>

#include "runtime/guarded.h"
#include "runtime/http/errors.h"
#include "runtime/http/logged_url.h"
#include "runtime/os/file.h"
#include "runtime/text/files.h"

namespace yul::http::detail {

namespace {

// The header lines for the log, without their values.
std::string namesOf(const curl_slist* headers) {
  std::string text = " with headers:\n";
  for (; headers; headers = headers->next) {
    // Header lines may carry credentials, so the text after the colon is left out: "Cookie: a=b"
    // becomes "Cookie: *sensitive*".
    const std::string_view line = headers->data;
    (text += line.substr(0, line.find(':'))) += ": *sensitive*\n";
  }
  return text;
}

// Scheme, host and port.
std::string serverOf(const char* url) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parts(curl_url(), curl_url_cleanup);
  // A URL that can't be parsed stands for itself, and then equals nothing but the very same text.
  if (!parts || curl_url_set(parts.get(), CURLUPART_URL, url, 0)) return url;
  std::string server;
  for (const CURLUPart part : {CURLUPART_SCHEME, CURLUPART_HOST, CURLUPART_PORT}) {
    char* text = nullptr;
    // The default port is filled in, so an https URL without a port and one with :443 both give
    // "https host 443 " and count as one server.
    if (curl_url_get(parts.get(), part, &text, CURLU_DEFAULT_PORT)) return url;
    const std::unique_ptr<char, decltype(&curl_free)> owner(text, curl_free);
    (server += text) += ' ';
  }
  return server;
}

}  // namespace

// What libcurl calls. Nothing may be thrown through it, so a failure ends the transfer.
struct Easy::Callbacks {
  static Easy& self(void* data) { return *static_cast<Easy*>(data); }

  template <class Result, class Call>
  static Result safely(Easy& transfer, Result failure, Call call) {
    try {
      return call();
    } catch (const std::exception& error) {
      YUL_LOG(2) << transfer << ": " << error.what();
      return failure;
    }
  }

  static size_t readMemory(char* buffer, size_t size, size_t count, void* data) {
    // data is the entity here and in seekMemory, not the transfer as in the other callbacks;
    // prv_setMethod pairs the functions with the right pointer.
    return static_cast<SeekableEntity*>(data)->read(buffer, size * count);
  }
  static int seekMemory(void* data, curl_off_t offset, int origin) {
    return static_cast<SeekableEntity*>(data)->seek(offset, origin) ? CURL_SEEKFUNC_OK
                                                                    : CURL_SEEKFUNC_FAIL;
  }
  static size_t readFile(char* buffer, size_t size, size_t count, void* data) {
    return self(data).prv_readFile(buffer, size * count);
  }
  static int seekFile(void* data, curl_off_t offset, int origin) {
    return self(data).prv_seekFile(offset, origin);
  }
  static int beforeRequest(void* data, char*, char*, int, int) {
    return safely(self(data), false, [&] { return self(data).prv_maySend(); })
               ? CURL_PREREQFUNC_OK
               : CURL_PREREQFUNC_ABORT;
  }
  // Any number but that of the bytes given ends the transfer with a write error.
  static size_t header(char* text, size_t size, size_t count, void* data) {
    return safely(self(data), size_t{0}, [&] {
      // One byte less than was given counts as a refusal.
      return self(data).prv_receiveHeader({text, size * count}) ? size * count : size * count - 1;
    });
  }
  static size_t write(char* text, size_t size, size_t count, void* data) {
    return safely(self(data), size_t{0}, [&] {
      return self(data).prv_receive({text, size * count});
    });
  }
  static int progress(void* data, curl_off_t downloadTotal, curl_off_t downloadNow,
                      curl_off_t uploadTotal, curl_off_t uploadNow) {
    // A negative amount becomes 0, where a plain conversion to uint64_t would make it huge.
    const auto amount = [](curl_off_t bytes) { return bytes > 0 ? uint64_t(bytes) : 0; };
    return safely(self(data), 1, [&] {
      return self(data).prv_progress({.downloadTotal = amount(downloadTotal),
                                      .downloadNow = amount(downloadNow),
                                      .uploadTotal = amount(uploadTotal),
                                      .uploadNow = amount(uploadNow)})
                 ? 0
                 : 1;
    });
  }
};

// Takes the entity, and in prv_setHeaders the header lines, out of options although it is const;
// the same options can't serve a second transfer.
Easy::Easy(std::weak_ptr<Request> request, const std::string& url, const RequestOptions& options,
           const Multi::Settings& defaults)
    : entity_(std::exchange(options.entity, {})),
      entityFile_(std::move(options.entityFile)),
      responseFile_(std::move(options.responseFile)),
      progress_(options.progress),
      request_(std::move(request)),
      response_(std::make_shared<Response>()),
      recordEffectiveUrl_(options.recordEffectiveUrl),
      limitResponseSize_(options.limitResponseSize),
      logResponseEntity_(options.logResponseEntity),
      maxResponseSize_(options.maxResponseSize),
      share_(options.share),
      isPost_(options.method == Method::POST),
      handle_(curl_easy_init()) {
  if (!handle_) throw init_error("Can't create cURL easy handle");
  response_->collectHeaders = options.collectHeaders;
  response_->entityToFile = responseFile_ != nullptr;

  // Lets code that has just the handle find this object, which therefore must stay at one address.
  // The callbacks' data pointers need that too.
  prv_set(CURLOPT_PRIVATE, this);
  if (share_) {
    prv_set(CURLOPT_SHARE, share_.get());
    prv_set(CURLOPT_COOKIEFILE, "");  // no file, but shared cookies are sent only with this
  }
  prv_set(CURLOPT_PROTOCOLS_STR, "http,https");
  // Redirects are held to the same two protocols, so an answer can't lead the transfer to a file
  // or another scheme.
  prv_set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  // Keeps libcurl from using signals for its timeouts, which would disturb other threads of the
  // process.
  prv_set(CURLOPT_NOSIGNAL, 1L);
  // Or a transfer that ends would wait for the thread that looks up its server's name, and all else
  // with it. Versions before 7.87 know no other way.
  curl_easy_setopt(handle(), CURLOPT_QUICK_EXIT, 1L);
  if (progress_) {
    prv_set(CURLOPT_XFERINFOFUNCTION, &Callbacks::progress);
    prv_set(CURLOPT_XFERINFODATA, this);
  }
  // Without a progress function a cancelled request is noticed when the next header or data
  // arrives.
  prv_set(CURLOPT_NOPROGRESS, progress_ ? 0L : 1L);
  prv_set(CURLOPT_URL, url.c_str());
  prv_set(CURLOPT_SSL_VERIFYPEER, options.verifyTls ? 1L : 0L);
  prv_set(CURLOPT_SSL_VERIFYHOST, options.verifyTls ? 2L : 0L);
  prv_setText(CURLOPT_CAPATH, options.caPath, defaults.caPath);
  prv_setText(CURLOPT_CAINFO, options.caInfo, defaults.caInfo);
  prv_setText(CURLOPT_SSL_CIPHER_LIST, options.cipherList, defaults.cipherList);
  // With 0 a redirect is an ordinary answer and is returned as it is. A negative number would
  // switch following on with a limit of 0, so the first redirect would fail the transfer.
  prv_set(CURLOPT_FOLLOWLOCATION, options.maxRedirects ? 1L : 0L);
  prv_set(CURLOPT_MAXREDIRS, std::max<long>(options.maxRedirects, 0));
  prv_setHeaders(options);
  // libcurl takes 0 as no limit, so a negative timeout means none as well. The upper bound,
  // 2147483647 ms or some 24 days, fits a long of 32 bits.
  const long timeout = std::clamp<int64_t>(options.timeout, 0, std::numeric_limits<int32_t>::max());
  prv_set(CURLOPT_TIMEOUT_MS, timeout);
  // A connection that was kept may be dead since the device has slept. What is sent tells nothing
  // of that: the system takes it long before it has left.
  if (options.method == Method::GET) {
    // Less than one byte per second for silenceTimeout seconds ends the transfer with
    // CURLE_OPERATION_TIMEDOUT; 0 seconds switches the check off.
    prv_set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    prv_set(CURLOPT_LOW_SPEED_TIME, long{options.silenceTimeout});
  }
  // Lets libcurl refuse an answer by its announced length before the body comes. A body without
  // one is caught by the count in prv_receive.
  if (limitResponseSize_) prv_set(CURLOPT_MAXFILESIZE_LARGE, curl_off_t{maxResponseSize_});
  if (options.authentication != Authentication::None) {
    prv_set(CURLOPT_USERNAME, options.user.c_str());
    prv_set(CURLOPT_PASSWORD, options.password.c_str());
    prv_set(CURLOPT_HTTPAUTH,
            options.authentication == Authentication::Basic ? CURLAUTH_BASIC : CURLAUTH_DIGEST);
    prv_set(CURLOPT_UNRESTRICTED_AUTH, options.unrestrictedAuth ? 1L : 0L);
  } else if (options.method != Method::GET) {
    // libcurl begins a Digest login with a request without its body, and notes that with the
    // connection. Only a request with some credential clears the note; any other that follows there
    // would lose its body. This one is never sent: no scheme is allowed.
    prv_set(CURLOPT_XOAUTH2_BEARER, "none");
    prv_set(CURLOPT_HTTPAUTH, CURLAUTH_NONE);
  }
  prv_set(CURLOPT_HEADERFUNCTION, &Callbacks::header);
  prv_set(CURLOPT_HEADERDATA, this);
  prv_set(CURLOPT_WRITEFUNCTION, &Callbacks::write);
  prv_set(CURLOPT_WRITEDATA, this);
  prv_setMethod(options);
  if (options.transferEncoding) prv_set(CURLOPT_TRANSFER_ENCODING, 1L);
  // libcurl unpacks what arrives, so prv_receive sees and counts unpacked bytes, while the
  // announced length is that of the packed ones.
  if (options.acceptEncoding) prv_set(CURLOPT_ACCEPT_ENCODING, "gzip, deflate");

  YUL_LOG(7) << *this << ": Constructed for " << (options.showUrl ? loggedUrl(url) : "*sensitive*")
             << " timeout=" << timeout << " ms"
             << (options.logHeaders ? namesOf(headers_.get()) : "");
  if (options.logRequestEntity && !entityFile_) {
    YUL_LOG(7) << *this << ": Request entity (size=" << entity_.size() << ")";
  }
}

Easy::~Easy() { YUL_LOG(7) << *this << ": Destroying"; }

std::ostream& operator<<(std::ostream& out, const Easy& transfer) {
  return out << "yul::http::detail::Easy[" << &transfer << ']';
}

template <class T>
void Easy::prv_set(CURLoption option, T value) {
  // curl_easy_setopt takes variable arguments, so the type must be right at the call: long for
  // numbers, curl_off_t for the _LARGE options.
  const CURLcode code = curl_easy_setopt(handle(), option, value);
  if (code) {
    throw init_error("Can't set option=" + std::to_string(option) + ": " +
                     curl_easy_strerror(code));
  }
}

void Easy::prv_setText(CURLoption option, const std::string& own, const std::string& common) {
  const std::string& text = own.empty() ? common : own;
  if (!text.empty()) prv_set(option, text.c_str());
}

void Easy::prv_setHeaders(const RequestOptions& options) {
  // Not counted with unrestrictedAuth, where credentials may go to other servers too; prv_maySend
  // then skips the choice of headers.
  if (!options.unrestrictedAuth) credentialCount_ = options.credentials.size();
  // Credentials come first: prv_chooseHeaders drops them by starting further down the list.
  for (auto* const lines : {&options.credentials, &options.headers}) {
    for (const std::string& line : std::exchange(*lines, {})) {
      // On failure the old list is still whole and headers_ frees it. Once there is a list,
      // success returns the same head, which release() has to give up first, as reset() would free
      // the list that has just grown.
      curl_slist* const list = curl_slist_append(headers_.get(), line.c_str());
      if (!list) throw std::bad_alloc();
      headers_.release();
      headers_.reset(list);
    }
  }
  // libcurl keeps this pointer and doesn't copy the list, so headers_ must live as long as the
  // transfer.
  prv_set(CURLOPT_HTTPHEADER, headers_.get());
  prv_set(CURLOPT_PREREQFUNCTION, &Callbacks::beforeRequest);
  prv_set(CURLOPT_PREREQDATA, this);
}

// libcurl sends a request again when a connection that was kept ends without an answer. By then the
// server may have done what a POST asks for.
bool Easy::prv_maySend() {
  // Set when a request goes out and cleared in prv_receiveHeader. A POST answered by a redirect or
  // a login demand may go again; one that finds the flag still set had no answer and is stopped.
  if (std::exchange(awaitsAnswer_, true) && isPost_) {
    YUL_LOG(4) << *this << ": Not sending a POST again that had no answer";
    return false;
  }
  return !credentialCount_ || prv_chooseHeaders();
}

// libcurl would send all headers wherever a redirect leads.
bool Easy::prv_chooseHeaders() {
  const char* url = nullptr;
  // Without the URL it can't be told where the credentials would go, so the request isn't sent.
  if (curl_easy_getinfo(handle(), CURLINFO_EFFECTIVE_URL, &url) || !url) return false;
  const std::string server = serverOf(url);
  if (!firstServer_) firstServer_ = server;
  curl_slist* list = headers_.get();
  if (server != firstServer_) {
    // With one credential and an Accept line, another server gets the list from Accept on. A
    // redirect back to the first server brings the whole list back, as the choice is made anew for
    // each request.
    for (std::size_t skipped = 0; skipped < credentialCount_; ++skipped) list = list->next;
  }
  return !curl_easy_setopt(handle(), CURLOPT_HTTPHEADER, list);
}

void Easy::prv_setMethod(const RequestOptions& options) {
  // -1 means unknown; over HTTP/1.1 libcurl then sends the body in chunks.
  int64_t size = -1;
  switch (options.method) {
    case Method::GET:
      if (entity_.size()) {
        YUL_LOG(3) << *this << ": Ignoring request entity for method " << options.method;
      }
      return;
    case Method::POST:
      prv_set(CURLOPT_POST, 1L);
      // A connection that was kept may end at any moment. After a login the request may go over one
      // that has just been used.
      prv_set(CURLOPT_FRESH_CONNECT, 1L);
      prv_set(CURLOPT_MAXAGE_CONN, 1L);
      // Without these flags libcurl turns the POST into a GET on a 301 or 302, as it does here on
      // a 303.
      prv_set(CURLOPT_POSTREDIR, (options.postOn301 ? CURL_REDIR_POST_301 : 0L) |
                                     (options.postOn302 ? CURL_REDIR_POST_302 : 0L));
      break;
    case Method::DELETE:
      // Just the verb is replaced: DELETE goes on as an upload, since it may have a body too.
      prv_set(CURLOPT_CUSTOMREQUEST, "DELETE");
      [[fallthrough]];
    case Method::PUT:
      prv_set(CURLOPT_UPLOAD, 1L);
      break;
    default:
      throw init_error("Illegal method");
  }
  if (entityFile_) {
    // The body starts where the file stands now, not at byte 0. A pipe gives -1, which
    // prv_entityFileSize refuses for a POST; a PUT or DELETE isn't measured and goes on with it.
    entityBase_ = lseek(entityFile_->descriptor(), 0, SEEK_CUR);
    if (options.method == Method::POST) size = prv_entityFileSize();
    prv_set(CURLOPT_READFUNCTION, &Callbacks::readFile);
    prv_set(CURLOPT_READDATA, this);
    prv_set(CURLOPT_SEEKFUNCTION, &Callbacks::seekFile);
    prv_set(CURLOPT_SEEKDATA, this);
  } else {
    size = static_cast<int64_t>(entity_.size());
    prv_set(CURLOPT_READFUNCTION, &Callbacks::readMemory);
    prv_set(CURLOPT_READDATA, &entity_);
    prv_set(CURLOPT_SEEKFUNCTION, &Callbacks::seekMemory);
    prv_set(CURLOPT_SEEKDATA, &entity_);
  }
  prv_set(options.method == Method::POST ? CURLOPT_POSTFIELDSIZE_LARGE : CURLOPT_INFILESIZE_LARGE,
          curl_off_t{size});
}

// What lies behind the current position.
int64_t Easy::prv_entityFileSize() const {
  struct stat status;
  if (fstat(entityFile_->descriptor(), &status) ||
      status.st_size > std::numeric_limits<int32_t>::max()) {
    throw init_error("Request entity too large");
  }
  if (entityBase_ < 0 || entityBase_ > status.st_size) {
    throw init_error("Request entity size indeterminable");
  }
  // A file of 1000 bytes that stands at 200 gives 800.
  return status.st_size - entityBase_;
}

// The request's body

std::size_t Easy::prv_readFile(char* buffer, std::size_t size) {
  const auto count = os::retry([&] { return ::read(entityFile_->descriptor(), buffer, size); });
  if (count < 0) {
    YUL_LOG(3) << *this << ": Returning failure from callback since read of up to " << size
               << " bytes to file failed: " << os::errorText(errno);
    return CURL_READFUNC_ABORT;
  }
  YUL_LOG(7) << *this << ": Read request entity file: max size=" << size << " result=" << count;
  // A count of 0 tells libcurl that the body has ended.
  return static_cast<std::size_t>(count);
}

int Easy::prv_seekFile(int64_t offset, int origin) {
  YUL_LOG(7) << *this << ": Seek request entity file: whence=" << origin << " offset=" << offset;
  // libcurl seeks when it has to send the body again, and counts from the body's start: with a
  // base of 200, a seek to 0 goes to byte 200 of the file.
  if (origin == SEEK_SET && entityBase_ > 0) {
    if (offset > std::numeric_limits<off_t>::max() - entityBase_) {
      YUL_LOG(3) << *this << ": Returning soft failure from callback since seek of " << offset
                 << " + " << entityBase_ << " at whence=" << origin
                 << " in file is beyond off_t limits";
      return CURL_SEEKFUNC_CANTSEEK;
    }
    offset += entityBase_;
    YUL_LOG(7) << *this << ": Adjusted offset=" << offset;
  }
  if (lseek(entityFile_->descriptor(), static_cast<off_t>(offset), origin) < 0) {
    YUL_LOG(3) << *this << ": Returning failure from callback since seek to offset=" << offset
               << " at whence=" << origin << " in file failed: " << os::errorText(errno);
    return CURL_SEEKFUNC_FAIL;
  }
  return CURL_SEEKFUNC_OK;
}

// The response

bool Easy::prv_receiveHeader(std::string_view line) {
  if (request_.expired()) {
    YUL_LOG(6) << *this << ": Returning failure from callback for cancelled Request";
    return false;
  }
  // Something came back, so prv_maySend may let the next request out.
  awaitsAnswer_ = false;
  Response& response = *response_;
  const auto colon = line.find(':');
  if (line.size() > 4 && line.starts_with("HTTP/")) {
    YUL_LOG(7) << response << ": Received: " << line;
    YUL_LOG(7) << response << ": New response starts; clearing headers and entity data";
    // One transfer may bring several answers, as with a redirect or a login. Clearing here leaves
    // the headers and data of the last one, and lengthSeen makes prv_reserve ask for the new
    // length.
    response.headers.clear();
    response.entity.clear();
    response.lengthSeen = false;
  } else if (colon != line.npos) {
    const std::string_view name = line.substr(0, colon);
    YUL_LOG(7) << response << ": Received: " << name << ": *sensitive*";
    // A line that begins with a blank continues the header before it and isn't stored. line[0]
    // exists, as a colon was found.
    if (response.collectHeaders && std::string_view(" \t\r\n").find(line[0]) == line.npos) {
      response.headers.add(name, line.substr(colon + 1));
    }
  }
  return true;
}

std::size_t Easy::prv_receive(std::string_view data) {
  if (request_.expired()) {
    YUL_LOG(6) << *this << ": Returning failure from callback for cancelled Request";
    return data.size() - 1;
  }
  // Compared as what is left, since a sum could overflow: with a limit of 100 and 90 received, 10
  // more bytes pass and 11 don't.
  if (limitResponseSize_ && maxResponseSize_ - received_ < data.size()) {
    YUL_LOG(3) << *this
               << ": Returning failure from callback since response size limit=" << maxResponseSize_
               << " exceeded (have " << received_ << " bytes, received " << data.size() << ")";
    response_->isTooLarge = true;
    return data.size() - 1;
  }
  received_ += static_cast<uint32_t>(data.size());
  if (responseFile_) return prv_write(data);
  return prv_reserve() ? prv_append(data) : data.size() - 1;
}

// Makes room for all of the entity when its first piece arrives; false when that fails.
bool Easy::prv_reserve() {
  if (std::exchange(response_->lengthSeen, true)) return true;
  curl_off_t length = -1;
  // Stays -1 when the server names no length. For a packed body this is the packed size, so the
  // entity may grow beyond what is reserved.
  curl_easy_getinfo(handle(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
  if (length < 0) return true;
  if (static_cast<uint64_t>(length) > string::longestText) {
    YUL_LOG(3) << *response_ << ": Can't accept " << length
               << " bytes in response; too large to represent as size_t";
    return false;
  }
  try {
    response_->entity.reserve(static_cast<std::size_t>(length));
  } catch (const std::bad_alloc& error) {
    YUL_LOG(3) << *response_ << ": Can't accept " << length
               << " bytes in response; insufficient memory: " << error.what();
    return false;
  }
  YUL_LOG(7) << *response_ << ": Reserved " << length << " bytes for entity";
  return true;
}

std::size_t Easy::prv_append(std::string_view data) {
  std::string& entity = response_->entity;
  try {
    if (data.size() > string::longestText - entity.size()) throw std::length_error("too long");
    entity += data;
  } catch (const std::exception&) {
    YUL_LOG(3) << *response_ << ": Can't accept " << data.size()
               << " more bytes when response is already " << entity.size() << " bytes";
    return 0;
  }
  YUL_LOG(7) << *response_ << ": Received " << data.size()
             << " bytes of response; total=" << entity.size();
  return data.size();
}

std::size_t Easy::prv_write(std::string_view data) {
  const int file = responseFile_->descriptor();
  long status = 0;
  curl_easy_getinfo(handle(), CURLINFO_RESPONSE_CODE, &status);
  // The body of any other answer is taken and dropped, so that an error page doesn't end up in the
  // file and the transfer can still finish with its status.
  if (status != 200 && status != 206) return data.size();
  const bool isFirst = received_ == data.size();
  // A 206 goes on behind what the file has. A 200 brings the whole entity, so a file that stands
  // at byte 500 is emptied and begun at 0.
  if (isFirst && status == 200 && lseek(file, 0, SEEK_CUR) > 0 &&
      (ftruncate(file, 0) || lseek(file, 0, SEEK_SET))) {
    YUL_LOG(3) << *this << ": Can't begin the response entity file anew: " << os::errorText(errno);
    return data.size() - 1;
  }
  YUL_LOG(7) << *this << ": Writing size=" << data.size() << " bytes to response entity file";
  const auto written = os::retry([&] { return ::write(file, data.data(), data.size()); });
  if (written != static_cast<ssize_t>(data.size())) {
    YUL_LOG(3) << *this << ": Returning failure from callback since write of " << data.size()
               << " bytes to file failed: " << (written < 0 ? os::errorText(errno) : "short write");
  }
  // A short count, or the -1 that becomes the largest size_t, differs from the bytes given, which
  // libcurl takes as an error.
  return static_cast<std::size_t>(written);
}

bool Easy::prv_progress(const ProgressInfo& amounts) {
  if (request_.expired()) return false;
  // progress_ isn't called when the amounts are those of the last report. When it returns false,
  // the transfer ends.
  return std::exchange(reported_, amounts) == amounts || progress_(amounts);
}

// The end

void Easy::complete(CURLcode result) {
  Response& response = *response_;
  long status = 0;
  if (result == CURLE_OK) {
    const CURLcode code = curl_easy_getinfo(handle(), CURLINFO_RESPONSE_CODE, &status);
    if (code || status < 200 || status > 599) {
      YUL_LOG(2) << *this << ": Can't get (valid) HTTP status=" << status << ": "
                 << curl_easy_strerror(code);
      // A success has to carry a status from 200 to 599; one outside is replaced, which leaves 0
      // to mean that the transfer failed.
      status = 599;
    }
    if (recordEffectiveUrl_) {
      const char* url = nullptr;
      const CURLcode code = curl_easy_getinfo(handle(), CURLINFO_EFFECTIVE_URL, &url);
      if (url) {
        YUL_LOG(6) << *this << ": Effective URL: " << loggedUrl(url);
        response.effectiveUrl = url;
      } else {
        YUL_LOG(6) << *this << ": Error setting effective URL: " << curl_easy_strerror(code);
      }
    }
  } else if (result == CURLE_OPERATION_TIMEDOUT) {
    double lookupTime;
    // lookupTime has no value unless the call succeeds, so the next line tests timeoutPhaseKnown
    // first. A time of 0 is taken to mean that the lookup hadn't finished.
    response.timeoutPhaseKnown =
        curl_easy_getinfo(handle(), CURLINFO_NAMELOOKUP_TIME, &lookupTime) == CURLE_OK;
    response.timedOutInNameLookup = response.timeoutPhaseKnown && lookupTime == 0;
  }

  // Closed before the Request hears, so it finds the file complete. close() may report a write
  // that failed late, which turns a success into an error. release() keeps the reset() below from
  // closing the descriptor twice.
  if (responseFile_ && !os::closeNoIntr(responseFile_->release())) {
    const std::string error = os::errorText(errno);
    if (result == CURLE_OK) {
      result = CURLE_WRITE_ERROR;
      status = 0;
      YUL_LOG(4) << *this << ": Error closing response entity file"
                 << "; failing request with completionResult=" << result << ": " << error;
    } else {
      YUL_LOG(4) << *this << ": Error closing response entity file"
                 << ", but request is already failing: " << error;
    }
  }
  responseFile_.reset();

  response.completed = true;
  response.result = result;
  // prv_receive may have set this already: its refusal arrives as a write error, not as
  // CURLE_FILESIZE_EXCEEDED.
  response.isTooLarge |= result == CURLE_FILESIZE_EXCEEDED;
  response.status = static_cast<uint32_t>(status);
  if (result) response.entity.clear();
  if (status && logResponseEntity_ && !response.entityToFile) {
    YUL_LOG(7) << response << ": Received response";
  }
  const bool told = prv_notify([](Request& request) {
    YUL_LOG(5) << request << ": Completed with " << request.response();
    request.completed();
  });
  if (!told) {
    YUL_LOG(4) << *this << ": Completed (" << curl_easy_strerror(result)
               << ") but Request is gone; ignored";
  }
}

void Easy::abort() {
  responseFile_.reset();
  const bool told = prv_notify([](Request& request) {
    YUL_LOG(5) << request << ": Aborted before completion";
    request.aborted();
  });
  if (!told) YUL_LOG(6) << *this << ": Aborted but Request is gone; ignored";
}

// Tells the request, which may destroy itself in there.
bool Easy::prv_notify(void (*tell)(Request& request)) {
  // Emptied first, so a second complete() or abort() finds nobody to tell. The pointer from lock()
  // keeps the Request alive until its callback has returned, even if its other owners let go
  // meanwhile.
  const auto request = std::exchange(request_, {}).lock();
  if (!request) return false;
  entityFile_.reset();
  // An exception from the callback is logged and still counts as told; a fatal_error goes on to
  // the caller.
  guarded(*this, [&] { tell(*request); });
  return true;
}

}  // namespace yul::http::detail
