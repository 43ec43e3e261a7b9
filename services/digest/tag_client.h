#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "services/digest/client_header.h"
#include "services/digest/qaid_digest_client.h"

namespace yul::pavane {

// Talks to the tag service, which notes and counts what users do with posts, channels and ads: it
// attaches a tag such as "READ" to the id of such an object.
//
// Every request returns whether it was sent; only then its completion is called.
class TagClient {
 public:
  struct Status {
    enum type : std::uint32_t { Success, AuthenticationFailure, TemporaryError, PermanentError };
  };

  using Texts = std::vector<std::string>;
  using Counts = std::map<std::string, unsigned>;
  using CountsByTag = std::map<std::string, Counts>;  // tag, then id
  using Results = std::map<std::string, Status::type>;
  template <class Result>
  using Completion = std::function<void(Status::type, const Result&)>;

  struct TagDetail {
    std::string id = {};  // only for saveTags, whose results go by it
    std::string path;     // the tag's name
    std::string tag;      // the object's id
    Texts parentIds = {};
    std::optional<std::string> content = {};
    bool contentIsJson = false;
    std::optional<std::string> trackingUrls = {};  // JSON
    std::optional<std::string> impressionId = {}, oppId = {};
  };

  // Throws std::invalid_argument unless maxRequestItems is from 1 to 50.
  TagClient(http::Multi& http, const crypto::KpCrypto& crypto, const ClientHeader& clientHeader,
            QaidDigestClient::Options options, qaid::TokenManager::Token& token,
            ClientHeader::Kind::type headerKind, unsigned maxRequestItems);

  // With getCount these ask how often the object has the tag now. Saving needs no completion.
  bool saveTag(const TagDetail& detail, bool getCount,
               Completion<std::optional<unsigned>> completion = {});
  bool deleteTag(const std::string& path, const std::string& tag, const Texts& parentIds,
                 bool getCount, Completion<std::optional<unsigned>> completion);
  bool deleteTag(const std::string& path, const std::string& tag, bool getCount,
                 Completion<std::optional<unsigned>> completion);
  // From one to maxRequestItems of them.
  bool saveTags(const std::vector<TagDetail>& details, Completion<Results> completion = {});

  // Of one object, by tag.
  bool getCount(const std::string& id, const Texts& tags, Completion<Counts> completion);

  // These two go in batches of maxRequestItems, and complete once for each. They stop at a batch
  // that can't be sent, and return true unless that is the first.
  //
  // Saves one tag on all the objects; the counts are by id.
  bool getCountsForIds(const std::string& tag, const Texts& ids, const Texts& parentIds,
                       const std::optional<std::string>& trackingUrls,
                       const Completion<Counts>& completion);
  bool getCountsForIds(const Texts& tags, const Texts& ids,
                       const Completion<CountsByTag>& completion);

 private:
  bool prv_send(http::Method::type method, std::string path, bool getCount, std::string body,
                std::function<void(const http::Response&)> completion);
  bool prv_delete(http::Method::type method, const std::string& path, const std::string& tag,
                  bool getCount, std::string body, Completion<std::optional<unsigned>> completion);
  bool prv_inBatches(const Texts& ids, const std::function<bool(const Texts&)>& send) const;

  const ClientHeader& clientHeader_;
  QaidDigestClient digest_;
  const ClientHeader::Kind::type headerKind_;
  const unsigned maxRequestItems_;
};

std::ostream& operator<<(std::ostream& out, TagClient::Status::type status);

}  // namespace yul::pavane
