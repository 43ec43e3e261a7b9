#include "channels/messenger/service/service_reader.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void ServiceReader::readChannel(const Object&, data::ChannelData::Fields&) {
  yul::unbuilt("kmx::channels::ServiceReader::readChannel");
}

void ServiceReader::readChannelChange(const Object&, data::ChannelData::Fields&) {
  yul::unbuilt("kmx::channels::ServiceReader::readChannelChange");
}

data::ChannelPost::Fields ServiceReader::readPost(const std::string&, const Object&,
                                                  const PostDefaults&) {
  yul::unbuilt("kmx::channels::ServiceReader::readPost");
}

data::ChannelPost::Fields ServiceReader::readPostChange(const Object&) {
  yul::unbuilt("kmx::channels::ServiceReader::readPostChange");
}

std::string ServiceReader::readPostImages(const std::string&) {
  yul::unbuilt("kmx::channels::ServiceReader::readPostImages");
}

data::ChannelComment::Fields ServiceReader::readComment(const Object&) {
  yul::unbuilt("kmx::channels::ServiceReader::readComment");
}

}  // namespace kmx::channels
