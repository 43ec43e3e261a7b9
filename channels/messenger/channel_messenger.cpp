/*
 * Builds the messenger from its parts and clears up what the last run left behind. Each part gets
 * the messenger itself, through which it reaches the other parts, and core_, the neighbours they
 * all share. The messenger owns the parts, so they live exactly as long as it does and may refer
 * to each other without owning anything.
 */
#include "channels/messenger/channel_messenger.h"

#include "channels/messenger/account/availability.h"
#include "channels/messenger/account/channel_globals.h"
#include "channels/messenger/account/resync.h"
#include "channels/messenger/chats/channel_chats.h"
#include "channels/messenger/chats/channel_invitations.h"
#include "channels/messenger/comments/channel_conversations.h"
#include "channels/messenger/comments/channel_notifications.h"
#include "channels/messenger/comments/comments.h"
#include "channels/messenger/comments/moderation.h"
#include "channels/messenger/directory/channel_details.h"
#include "channels/messenger/directory/channel_lists.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/directory/channel_search.h"
#include "channels/messenger/directory/featured_channels.h"
#include "channels/messenger/directory/recommendations.h"
#include "channels/messenger/images/channel_images.h"
#include "channels/messenger/images/data_directory.h"
#include "channels/messenger/images/image_uploads.h"
#include "channels/messenger/images/post_images.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/membership/preferences.h"
#include "channels/messenger/membership/restrictions.h"
#include "channels/messenger/membership/subscriptions.h"
#include "channels/messenger/owned/channel_editing.h"
#include "channels/messenger/owned/post_editing.h"
#include "channels/messenger/posts/post_marks.h"
#include "channels/messenger/posts/posts.h"
#include "channels/messenger/service/pushes.h"
#include "channels/messenger/service/service_reader.h"
#include "channels/store/channel.h"
#include "channels/store/pending_post.h"

namespace kmx::channels {

// While the parts are being made, a part's constructor may keep *this but mustn't use another
// part, which may not exist yet. Members are initialised in the order of their declaration in the
// class, whatever the order here, so core_ has to be declared before the parts: their constructors
// may use it, as Resync does to add its token listener.
ChannelMessenger::ChannelMessenger(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options(std::move(options)),
      availability(std::make_unique<Availability>(*this, core_)),
      resync(std::make_unique<Resync>(*this, core_)),
      globals(std::make_unique<ChannelGlobals>(*this, core_)),
      pushes(std::make_unique<Pushes>(*this, core_)),
      reader(std::make_unique<ServiceReader>(*this, core_)),
      lists(std::make_unique<ChannelLists>(*this, core_)),
      publisher(std::make_unique<ChannelPublisher>(*this, core_)),
      details(std::make_unique<ChannelDetails>(*this, core_)),
      featured(std::make_unique<FeaturedChannels>(*this, core_)),
      recommendations(std::make_unique<Recommendations>(*this, core_)),
      search(std::make_unique<ChannelSearch>(*this, core_)),
      subscriptions(std::make_unique<Subscriptions>(*this, core_)),
      preferences(std::make_unique<Preferences>(*this, core_)),
      restrictions(std::make_unique<Restrictions>(*this, core_)),
      removal(std::make_unique<ChannelRemoval>(*this, core_)),
      editing(std::make_unique<ChannelEditing>(*this, core_)),
      postEditing(std::make_unique<PostEditing>(*this, core_)),
      images(std::make_unique<ChannelImages>(*this, core_)),
      postImages(std::make_unique<PostImages>(*this, core_)),
      uploads(std::make_unique<ImageUploads>(*this, core_)),
      posts(std::make_unique<Posts>(*this, core_)),
      marks(std::make_unique<PostMarks>(*this, core_)),
      comments(std::make_unique<Comments>(*this, core_)),
      conversations(std::make_unique<ChannelConversations>(*this, core_)),
      notifications(std::make_unique<ChannelNotifications>(*this, core_)),
      moderation(std::make_unique<Moderation>(*this, core_)),
      chats(std::make_unique<ChannelChats>(*this, core_)),
      invitations(std::make_unique<ChannelInvitations>(*this, core_)) {
  // The parameter of the same name has been moved from, so the member must be read through this.
  prepareDataDirectory(core_.db, this->options.legacyDataDirectory);
  // No request outlives the process.
  data::PendingPost::failAll(core_.db);
  // Both calls belong here, before this messenger has sent anything of its own. Later they would
  // also fail posts and channels whose answers are still to come.
  data::Channel::failAllPending(core_.db);
}

// Defined here because unique_ptr needs the complete type of each part to delete it, and the
// includes above supply them. Members go in reverse order of declaration, so core_ is still there
// when Resync removes its listener.
ChannelMessenger::~ChannelMessenger() = default;

}  // namespace kmx::channels
