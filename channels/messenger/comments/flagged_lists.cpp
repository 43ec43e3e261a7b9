#include <algorithm>

#include "channels/client/channels_client.h"
#include "channels/messenger/comments/comments.h"
#include "channels/messenger/comments/moderation.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/posts/posts.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/flagged.h"

namespace kmx::channels {
namespace {

using data::ChannelPost;
using data::FlaggedChannelPost;
using kmx::data::FlaggedChannelComment;
using Purpose = Moderation::Purpose;

// Where flagged posts and flagged comments differ.
template <class Flagged>
struct Kind;
template <>
struct Kind<FlaggedChannelPost> {
  static constexpr const char *name = "post", *path = "/flaggedFeeds",
                              *listType = list::flaggedChannelPost;
  static constexpr const char* notOwned = ". Channel is not owned by local user.";
  static constexpr int notOwnedLevel = 3, invalidUriLevel = 4;
  static void store(db::MasterDb& db, const FlaggedChannelPost& post) {
    FlaggedChannelPost(db, post.channelUri, post.id);
  }
};
template <>
struct Kind<FlaggedChannelComment> {
  static constexpr const char *name = "comment", *path = "/flaggedComments",
                              *listType = list::flaggedChannelPostComment;
  static constexpr const char* notOwned = "; channel is not owned by Channel Owner";
  static constexpr int notOwnedLevel = 2, invalidUriLevel = 3;
  static void store(db::MasterDb& db, const FlaggedChannelComment& comment) {
    FlaggedChannelComment(db, comment.channelUri, comment.postId, comment.id);
  }
};

void require(bool succeeded) {
  if (!succeeded) throw db_error("The flagged items weren't changed");
}

template <class Flagged>
std::vector<Flagged> without(std::vector<Flagged> items, const std::vector<Flagged>& others) {
  std::erase_if(
      items, [&](const auto& item) { return std::ranges::count(others, item.id, &Flagged::id); });
  return items;
}

// Makes the stored list the service's.
template <class Flagged>
void takeList(const ChannelMessenger::Neighbours& core, const std::string& channelId,
              const std::vector<Flagged>& received, const SendArgs& args, Purpose purpose) {
  using Kind = Kind<Flagged>;
  Transaction transaction(core.db.database());
  std::vector<Flagged> stored;
  require(purpose == Purpose::Answer ? Flagged::removeAll(core.db, channelId)
                                     : Flagged::loadAll(core.db, channelId, stored));
  const auto removed = without(stored, received), added = without(received, stored);
  for (const auto& item : removed) require(Flagged::remove(core.db, item.id));
  for (const auto& item : added) Kind::store(core.db, item);
  transaction.commit();

  if (purpose == Purpose::Answer) return sendList(core.ui, listAll, Kind::listType, received, args);
  sendList(core.ui, listRemove, Kind::listType, removed, {.id = args.id});
  sendList(core.ui, listAdd, Kind::listType, added, {.id = args.id});
}

// The service has pushed how often one is flagged now. Commits.
template <class Flagged>
void takeCount(const ChannelMessenger::Neighbours& core, const Flagged& item, std::uint64_t count,
               Transaction& transaction) {
  using Kind = Kind<Flagged>;
  std::vector<Emittable> removed;
  if (count) {
    Kind::store(core.db, item);
    Flagged::trim(core.db, item.channelUri.value(), removed);
  } else {
    require(Flagged::remove(core.db, item.id));
    removed.emplace_back("id", item.id);
  }
  transaction.commit();
  const SendArgs args{.id = item.channelUri.text()};
  if (count) sendOne(core.ui, listAdd, Kind::listType, item, args);
  sendList(core.ui, listRemove, Kind::listType, removed, args);
}

}  // namespace

// The lists.

template <class Flagged>
void Moderation::prv_requestFlagged(const SendArgs& args, Purpose purpose, OnList onList) try {
  using Kind = Kind<Flagged>;
  const auto channelId = ChannelExternalUri::parse(*args.id).value();
  if (!data::Channel::isOwner(core_.db, channelId)) {
    YUL_LOG(Kind::notOwnedLevel) << messengerName << ": Can't request flagged " << Kind::name
                                 << "s for Channel with channelId=" << channelId << Kind::notOwned;
    return;
  }
  const auto onFailure = [=, this] {
    YUL_LOG(4) << messengerName << ": Can't retrieve flagged " << Kind::name
               << "s for channelId=" << channelId << "; sending cached flagged channel "
               << Kind::name << "s";
    std::vector<Flagged> stored;
    if (purpose == Purpose::Answer && Flagged::loadAll(core_.db, channelId, stored)) {
      sendList(core_.ui, listAll, Kind::listType, stored, args);
    }
  };
  const auto onResponse = [=, this](const Response& response) {
    if (!owner_.removal->checkPostResponse(channelId, response)) return onFailure();
    try {
      onList(channelId, JsonArray(response.entity));
    } catch (const json_error& e) {
      YUL_LOG(2) << messengerName << ": Can't parse invalid flagged " << Kind::name
                 << "s response: " << e.what();
    } catch (const data::invalid_sequence& e) {
      YUL_LOG(2) << messengerName << ": Can't insert flagged " << Kind::name
                 << " with invalid sequence: " << e.what();
    } catch (const not_found& e) {
      YUL_LOG(2) << messengerName << ": Can't found channel: " << e.what();
    } catch (const db_error& e) {
      YUL_LOG(2) << messengerName << ": Can't insert flagged " << Kind::name << ": " << e.what();
    }
  };
  if (!core_.client.get(core_.client.channelPath(channelId) + Kind::path, onResponse)) onFailure();
} catch (const protocol::invalid_uri& e) {
  YUL_LOG(Kind<Flagged>::invalidUriLevel)
      << messengerName << ": Can't retrieve flagged " << Kind<Flagged>::name
      << "s for invalid channel URI=" << *args.id << ": " << e.what();
}

void Moderation::requestFlaggedPosts(const SendArgs& args, Purpose purpose) {
  const auto onList = [=, this](const std::string& channelId, const JsonArray& elements) {
    std::vector<ChannelPost> posts;
    std::vector<FlaggedChannelPost> flagged;
    for (const auto& element : elements) {
      try {
        posts.push_back(
            owner_.posts->readPost(channelId, element.asObject(), {.isOlderPage = true}));
        flagged.emplace_back(ChannelExternalUri(channelId), posts.back().sequence);
      } catch (const json_error& e) {
        YUL_LOG(3) << messengerName << ": Can't parse invalid post: " << e.what();
      }
    }
    takeList(core_, channelId, flagged, args, purpose);
    sendList(core_.ui, listElements, list::post, posts);
    owner_.posts->publishStored(channelId, posts);
  };
  prv_requestFlagged<FlaggedChannelPost>(args, purpose, onList);
}

void Moderation::requestFlaggedComments(const SendArgs& args, Purpose purpose) {
  const auto onList = [=, this](const std::string& channelId, const JsonArray& elements) {
    std::vector<ChannelPost> posts;
    std::vector<std::string> comments;
    std::vector<FlaggedChannelComment> flagged;
    for (const auto& element : elements) {
      try {
        const auto entry = element.asObject();
        const auto comment = owner_.reader->parseComment(entry.get("comment").asObject());
        posts.push_back(owner_.posts->readPost(channelId, entry.get("associatedFeed").asObject(),
                                               {.isOlderPage = true}));
        const auto& postId = posts.back().sequence;
        comments.push_back(Comments::elementOf(postId, comment));
        flagged.emplace_back(ChannelExternalUri(channelId), postId, comment.sequence);
      } catch (const json_error& e) {
        YUL_LOG(3) << messengerName << ": Can't parse invalid comment: " << e.what();
      }
    }
    takeList(core_, channelId, flagged, args, purpose);
    sendList(core_.ui, listElements, list::post, posts);
    owner_.posts->publishStored(channelId, posts);
    sendList(core_.ui, listElements, list::comment, comments);
  };
  prv_requestFlagged<FlaggedChannelComment>(args, purpose, onList);
}

// Pushes.

void Moderation::onFlaggedPostPush(const JsonReader& push) {
  const ChannelExternalUri channel(push.get("channelId").asString());
  const auto failure =
      ": Can't process push request for flagged post with channelId=" + inQuotes(channel.value());
  kmx::data::succeeds(messengerName, failure + ": ", [&] {
    Transaction transaction(core_.db.database());
    data::Channel::getId(core_.db, channel.value());  // it must be the user's
    const auto post = ServiceReader::readPostUpdate(push);
    if (!owner_.posts->update(post)) {
      YUL_LOG(6) << messengerName << ": Pushed flagged post is empty.";
      return;
    }
    if (!post.flagCount) {
      YUL_LOG(6) << messengerName << ": Pushed flagged post contains no flag count.";
      return transaction.commit();
    }
    takeCount(core_, FlaggedChannelPost(channel, post.sequence), **post.flagCount, transaction);
    sendOne(core_.ui, listElements, list::post, post);
    sendOne(core_.ui, sparseChange, list::channelPost, post, {.id = channel.text()});
    if (!data::Channel::isUpdateHidden(core_.db, channel.value())) {
      sendOne(core_.ui, listChange, list::recentChannelPosts, post);
    }
  });
}

void Moderation::onFlaggedCommentPush(const JsonReader& push) {
  const auto channelId = push.get("channelId").asString();
  const auto postExternalId = push.get("feedId").asString();
  const auto postId = data::makeSequence(push.get("feedTimePosted").asUint64(), postExternalId);
  const auto log = [&](const std::exception& e) {
    YUL_LOG(2) << messengerName
               << ": Can't process push request for flagged comment with channelId="
               << inQuotes(channelId) << " postId=" << inQuotes(postExternalId) << ": " << e.what();
  };
  try {
    Transaction transaction(core_.db.database());
    data::Channel::getId(core_.db, channelId);  // it must be the user's
    const auto comment = owner_.reader->parseComment(push);
    if (!comment.flagCount) {
      YUL_LOG(6) << messengerName << ": Pushed flagged comment contains no flag count.";
      return;
    }
    takeCount(core_, FlaggedChannelComment(comment.channel, postId, comment.sequence),
              *comment.flagCount, transaction);
    sendOne(core_.ui, listElements, list::comment, Comments::elementOf(postId, comment));
    sendOne(core_.ui, sparseChange, list::channelPostComment, comment,
            {.id = Comments::threadIdOf(comment)});
  } catch (const db_error& e) {
    log(e);
  } catch (const json_error& e) {
    log(e);
  }
}

}  // namespace kmx::channels
