/*
 * Builds the services of one server and hands their ownership to the caller. Each constructor is
 * given the server, where it names its routes, so making the list also sets up what the server
 * answers. Two of the services are used by others and are therefore made ahead of their place in
 * the list.
 */
#include "programs/server/service.h"
#include "programs/server/services/advertising.h"
#include "programs/server/services/avatars.h"
#include "programs/server/services/channels/channel_files.h"
#include "programs/server/services/channels/channels.h"
#include "programs/server/services/channels/tags.h"
#include "programs/server/services/directory.h"
#include "programs/server/services/file_store.h"
#include "programs/server/services/goods.h"
#include "programs/server/services/messaging/group_backups.h"
#include "programs/server/services/messaging/group_files.h"
#include "programs/server/services/messaging/messaging.h"
#include "programs/server/services/profiles.h"
#include "programs/server/services/routing.h"
#include "programs/server/services/upgrades.h"

namespace server {

std::vector<std::unique_ptr<Service>> makeServices(Server& server) {
  std::vector<std::unique_ptr<Service>> all;
  // The two group services are built on a reference to this one, so it has to exist first. Moving
  // the pointer into the list doesn't move the object, and their references hold.
  auto messaging = std::make_unique<Messaging>(server);
  all.push_back(std::make_unique<GroupBackups>(server, *messaging));
  all.push_back(std::make_unique<GroupFiles>(server, *messaging));
  all.push_back(std::move(messaging));
  all.push_back(std::make_unique<Profiles>(server));
  all.push_back(std::make_unique<Avatars>(server));
  all.push_back(std::make_unique<FileStore>(server));
  all.push_back(std::make_unique<Directory>(server));
  all.push_back(std::make_unique<Goods>(server));
  auto tags = std::make_unique<Tags>(server);
  all.push_back(std::make_unique<Channels>(server, *tags));
  // The move leaves the local pointer null, so whatever needs *tags must be built above.
  all.push_back(std::move(tags));
  all.push_back(std::make_unique<ChannelFiles>(server));
  all.push_back(std::make_unique<Upgrades>(server));
  all.push_back(std::make_unique<Routing>(server));
  all.push_back(std::make_unique<Advertising>(server));
  return all;
}

}  // namespace server
