#pragma once

#include "channels/store/record.h"

namespace kmx::channels::data {

// An image of a post that is, or will be, in a file of the channel's folder. The record knows the
// path; others write the file.
struct PostImage {
  // One that isn't available here.
  PostImage(std::string url, ChannelExternalUri channel, std::string sequence)
      : url(std::move(url)), channelUri(std::move(channel)), sequence(std::move(sequence)) {}
  // Finds the image of the URL, or stores a new one if asked; else throws not_found.
  PostImage(MasterDb& db, ChannelExternalUri channel, std::string sequence, std::string url,
            bool create);

  // Removes the images whose posts aren't stored any more, with their files, and adds them to the
  // list. Throws db_error.
  static void removeUnreferenced(MasterDb& db, const std::string& channelExternalId,
                                 std::vector<PostImage>& removed);
  void toJson(JsonWriter& element) const;

  std::string url;
  ChannelExternalUri channelUri;
  std::string sequence;  // the post's
  std::int64_t channelDataId = 0;
  std::optional<std::string> path;
};

std::ostream& operator<<(std::ostream& out, const PostImage& image);

}  // namespace kmx::channels::data
