#include "services/digest/tag_client.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

#include "runtime/http/response.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/names.h"
#include "runtime/text/printed.h"
#include "runtime/text/uri.h"

namespace yul::pavane {
namespace {

namespace parser = json::parser;
using http::Method;
using http::Response;
using Status = TagClient::Status;
using Texts = TagClient::Texts;

constexpr char logName[] = "yul::pavane::TagClient";
constexpr char duplicate[] = "; there is duplicate data in the response";

// ---- Requests

std::string resource(const std::string& path, const std::string& tag) {
  return string::uri::encode(path) + '/' + string::uri::encode(tag);
}

void addTexts(json::Object& object, const char* key, const Texts& texts) {
  if (texts.empty()) return;
  auto array = object.addArray(key);
  for (const std::string& text : texts) array.add(text);
}

void writeDetail(json::Object&& object, const TagClient::TagDetail& detail) {
  addTexts(object, "parentIds", detail.parentIds);
  if (detail.content && detail.contentIsJson) {
    object.addRaw("content", *detail.content);
  } else {
    object.addOptional("content", detail.content);
  }
  if (detail.trackingUrls) object.addRaw("trackingUrls", *detail.trackingUrls);
  if (detail.impressionId != "") object.addOptional("impressionId", detail.impressionId);
  if (detail.oppId != "") object.addOptional("oppId", detail.oppId);
}

std::string bodyOf(const TagClient::TagDetail& detail) {
  std::string body;
  writeDetail(json::Object(body), detail);
  return body;
}

std::string countQuery(const Texts& tags, const Texts& ids) {
  std::string body;
  {
    json::Object object(body);
    addTexts(object, "tags", tags);
    addTexts(object, "ids", ids);
  }
  return body;
}

// ---- Responses

Status::type statusOf(std::int64_t code) {
  if (code == 200) return Status::Success;
  if (code == 401) return Status::AuthenticationFailure;
  return code >= 400 && code <= 499 ? Status::PermanentError : Status::TemporaryError;
}

Status::type statusOfSave(std::int64_t code) { return statusOf(code == 201 ? 200 : code); }

void logIgnored(const char* what, const Response& response) {
  YUL_LOG(5) << logName << ": Ignoring " << what << " response with status=" << response.status
             << "; no completion function supplied";
}

unsigned countOf(const parser::Node& element) {
  return std::clamp<std::int64_t>(element.asObject().get("count").asInt64(), 0,
                                  std::numeric_limits<unsigned>::max());
}

std::optional<unsigned> readCount(const Response& response, Status::type status,
                                  const char* operation, const std::string& path) {
  if (status != Status::Success || response.entity.empty()) return {};
  try {
    return countOf(parser::Object(response.entity).get(path).asArray().at(0));
  } catch (const parser::exception& error) {
    YUL_LOG(3) << logName << ": Can't parse successful response for " << operation << '=' << path
               << ": " << error.what();
    return {};
  }
}

Status::type readCountsByTag(const Response& response, TagClient::Counts& counts) {
  if (response.status != 200) return statusOf(response.status);
  try {
    for (const auto& [tag, elements] : parser::Object(response.entity)) {
      counts.emplace(tag, countOf(elements.asArray().at(0)));
    }
    if (!counts.empty()) return Status::Success;
  } catch (const parser::exception& error) {
    YUL_LOG(3) << logName << ": Can't parse the getCount response;" << error.what();
  }
  return Status::TemporaryError;
}

TagClient::Counts readCountsById(std::string_view tag, const parser::Array& elements,
                                 bool afterSave) {
  TagClient::Counts counts;
  for (const parser::Node element : elements) {
    try {
      const std::string id = element.asObject().get("id").asString();
      const unsigned count = countOf(element);
      if (counts.emplace(id, count).second) continue;
      YUL_LOG(3) << logName << ": Fail to store count for tag=" << tag
                 << (afterSave ? string::printed(", id=", id, " and count=", count)
                               : " and id=" + id)
                 << duplicate;
    } catch (const parser::exception& error) {
      YUL_LOG(3) << logName << ": Can't get count element within a tag=" << tag
                 << "; continue with the next element: " << error.what();
    }
  }
  return counts;
}

TagClient::Counts readSavedCounts(const Response& response, const std::string& tag) {
  if (statusOfSave(response.status) != Status::Success || response.entity.empty()) return {};
  try {
    return readCountsById(tag, parser::Object(response.entity).get(tag).asArray(), true);
  } catch (const parser::exception& error) {
    YUL_LOG(3) << logName << ": Can't parse successful response for saveTagForIds=" << tag << ": "
               << error.what();
    return {};
  }
}

TagClient::CountsByTag readAllCounts(const Response& response) {
  TagClient::CountsByTag counts;
  if (response.status != 200) return counts;
  try {
    for (const auto& [tag, elements] : parser::Object(response.entity)) {
      try {
        counts.emplace(tag, readCountsById(tag, elements.asArray(), false));
      } catch (const parser::exception& error) {
        YUL_LOG(3) << logName << ": Can't get the id arrays under tag=" << tag
                   << "; continue with the next tag: " << error.what();
      }
    }
  } catch (const parser::exception& error) {
    YUL_LOG(3) << logName << ": Can't parse the getCount for multiple IDs response;"
               << error.what();
  }
  return counts;
}

TagClient::Results readResults(const Response& response) {
  TagClient::Results results;
  if (response.entity.empty()) return results;
  try {
    for (const parser::Node element : parser::Object(response.entity).get("results").asArray()) {
      try {
        const std::int64_t code = element.asObject().get("statusCode").asInt64();
        const std::string id = element.asObject().get("id").asString();
        if (results.emplace(id, statusOfSave(code)).second) continue;
        YUL_LOG(3) << logName << ": Fail to store tag result for id=" << id
                   << " and status=" << code << duplicate;
      } catch (const parser::exception& error) {
        YUL_LOG(3) << logName << ": Can't parse a result for saveTags:" << error.what();
      }
    }
  } catch (const parser::exception& error) {
    YUL_LOG(3) << logName << ": Can't parse the result array for saveTags. Response entity:"
               << response.entity.size() << " bytes. Got the exception: " << error.what();
  }
  return results;
}

}  // namespace

TagClient::TagClient(http::Multi& http, const crypto::KpCrypto& crypto,
                     const ClientHeader& clientHeader, QaidDigestClient::Options options,
                     qaid::TokenManager::Token& token, ClientHeader::Kind::type headerKind,
                     unsigned maxRequestItems)
    : clientHeader_(clientHeader),
      digest_(http, crypto, std::move(options), token),
      headerKind_(headerKind),
      maxRequestItems_(maxRequestItems) {
  if (maxRequestItems < 1 || maxRequestItems > 50) {
    throw std::invalid_argument(
        "maxRequestItems has invalid value:" + std::to_string(maxRequestItems) +
        ". It should be in the range of 1 to 50, inclusive.");
  }
}

bool TagClient::saveTag(const TagDetail& detail, bool getCount,
                        Completion<std::optional<unsigned>> completion) {
  return prv_send(Method::PUT, "/tag/" + resource(detail.path, detail.tag), getCount,
                  bodyOf(detail),
                  [path = detail.path, completion = std::move(completion)](const auto& response) {
                    YUL_LOG(6) << logName << ": Processing save tag response";
                    if (!completion) return logIgnored("save tag", response);
                    const auto status = statusOfSave(response.status);
                    completion(status, readCount(response, status, "saveTag", path));
                  });
}

bool TagClient::deleteTag(const std::string& path, const std::string& tag, const Texts& parentIds,
                          bool getCount, Completion<std::optional<unsigned>> completion) {
  return prv_delete(Method::POST, path, tag, getCount,
                    bodyOf({.path = path, .tag = tag, .parentIds = parentIds}),
                    std::move(completion));
}

bool TagClient::deleteTag(const std::string& path, const std::string& tag, bool getCount,
                          Completion<std::optional<unsigned>> completion) {
  return prv_delete(Method::DELETE, path, tag, getCount, {}, std::move(completion));
}

bool TagClient::saveTags(const std::vector<TagDetail>& details, Completion<Results> completion) {
  if (details.size() > maxRequestItems_) {
    YUL_LOG(3) << logName << ": Ignoring saveTags request with more than " << maxRequestItems_
               << " number of items";
    return false;
  }
  if (details.empty()) {
    YUL_LOG(3) << logName << ": Ignoring saveTags request with empty list";
    return false;
  }
  std::string body;
  {
    json::Object object(body);
    auto tags = object.addArray("tags");
    for (const TagDetail& detail : details) {
      auto element = tags.addObject();
      element.add("id", detail.id).add("path", resource(detail.path, detail.tag));
      writeDetail(element.addObject("tag"), detail);
    }
  }
  return prv_send(Method::POST, "/tag", false, std::move(body),
                  [completion = std::move(completion)](const Response& response) {
                    YUL_LOG(6) << logName << ": Processing save tags response";
                    if (!completion) return logIgnored("save tags", response);
                    completion(statusOfSave(response.status), readResults(response));
                  });
}

bool TagClient::getCount(const std::string& id, const Texts& tags, Completion<Counts> completion) {
  if (tags.empty()) {
    YUL_LOG(3) << logName << ": Ignoring getCounts request with empty tags list";
    return false;
  }
  return prv_send(Method::POST, "/tag/count", false, countQuery(tags, {id}),
                  [completion = std::move(completion)](const Response& response) {
                    Counts counts;
                    const auto status = readCountsByTag(response, counts);
                    completion(status, counts);
                  });
}

bool TagClient::getCountsForIds(const std::string& tag, const Texts& ids, const Texts& parentIds,
                                const std::optional<std::string>& trackingUrls,
                                const Completion<Counts>& completion) {
  return prv_inBatches(ids, [&](const Texts& batch) {
    std::string body;
    {
      json::Object object(body);
      addTexts(object, "ids", batch);
      addTexts(object, "parentIds", parentIds);
      if (trackingUrls) object.addRaw("trackingUrls", *trackingUrls);
    }
    return prv_send(Method::POST, "/tag/" + string::uri::encode(tag), true, std::move(body),
                    [tag, completion](const Response& response) {
                      if (!completion) return logIgnored("save tag for ids", response);
                      YUL_LOG(6) << logName << ": Processing save tag response";
                      completion(statusOfSave(response.status), readSavedCounts(response, tag));
                    });
  });
}

bool TagClient::getCountsForIds(const Texts& tags, const Texts& ids,
                                const Completion<CountsByTag>& completion) {
  if (tags.empty()) {
    YUL_LOG(3) << logName << ": Ignoring getCountsForIds request with empty tags list";
    return false;
  }
  return prv_inBatches(ids, [&](const Texts& batch) {
    return prv_send(Method::POST, "/tag/count", false, countQuery(tags, batch),
                    [completion](const Response& response) {
                      completion(statusOf(response.status), readAllCounts(response));
                    });
  });
}

bool TagClient::prv_send(Method::type method, std::string path, bool getCount, std::string body,
                         std::function<void(const Response&)> completion) {
  // A page in place of the answer tells nothing of the tags.
  auto onResponse = [completion = std::move(completion)](const Response& response) {
    if (response.status != 200 || response.isGood()) return completion(response);
    Response failure;
    failure.status = 503;
    completion(failure);
  };
  return digest_.send({.completion = std::move(onResponse),
                       .clientHeader = clientHeader_.getValue(headerKind_, std::time(nullptr)),
                       .path = std::move(path),
                       .method = method,
                       .body = std::move(body),
                       .query = getCount ? "?getCount=true&version=8" : "?version=8"});
}

bool TagClient::prv_delete(Method::type method, const std::string& path, const std::string& tag,
                           bool getCount, std::string body,
                           Completion<std::optional<unsigned>> completion) {
  return prv_send(method, "/tag/" + resource(path, tag), getCount, std::move(body),
                  [path, completion = std::move(completion)](const Response& response) {
                    YUL_LOG(6) << logName << ": Processing delete tag response";
                    const auto status = statusOf(response.status);
                    completion(status, readCount(response, status, "deleteTag", path));
                  });
}

bool TagClient::prv_inBatches(const Texts& ids,
                              const std::function<bool(const Texts&)>& send) const {
  if (ids.empty()) {
    YUL_LOG(3) << logName << ": Ignoring getCountsForIds request with empty ids list";
  }
  auto begin = ids.begin();
  while (begin != ids.end()) {
    const auto end = begin + std::min<std::ptrdiff_t>(maxRequestItems_, ids.end() - begin);
    if (!send(Texts(begin, end))) break;
    begin = end;
  }
  return begin != ids.begin();
}

std::ostream& operator<<(std::ostream& out, Status::type status) {
  return log::printName(out, status,
                        {{Status::Success, "Success"},
                         {Status::AuthenticationFailure, "AuthenticationFailure"},
                         {Status::TemporaryError, "TemporaryError"},
                         {Status::PermanentError, "PermanentError"}});
}

}  // namespace yul::pavane
