/*
 * Wires the core together: the constructor makes the components, gives them references to each
 * other, and starts them. Settings come from ComponentOptions, and the stored state from DbSetup,
 * shared through store_. Many references point to members that are made later, so the whole is
 * usable only once the last member exists; lambdas that capture this look such members up when
 * they are called. A database error on the way is handed to onDatabaseFailure and still leaves the
 * constructor as an exception.
 */
#include "host/main/main.h"

#include "host/main/component_options.h"
#include "messaging/conversations/removal/message_expiry.h"
#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/protection/chat_protection.h"
#include "platform/ids.h"
#include "ports/analytics/counter.h"
#include "ports/device/notifier.h"
#include "ports/device/sdk_receiver.h"
#include "ports/device/service.h"
#include "runtime/db/errors.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "store/messages/conversations/conversation.h"
#include "ui_service/ui_messenger/account/profile_requests.h"

namespace kmx::marlow {
namespace {

// Neighbours of many components that do nothing on this platform.
system::Notifier notifier;
// The three objects stand at namespace scope, so they are there before a Main made at run time
// needs them, and still there when its last member is destroyed. This one goes to conversations_
// and hvxMessenger_.
const metrics::Counter counter;
// Goes to uiMessenger_, users_ and hvxMessenger_. A second Main in the same process would share
// it.
core::SdkReceiver sdk;

// The cast checks nothing, so the handle has to point to a ZTL::ZTL that lives as long as the
// components using it. Null is ruled out earlier: DbSetup throws for it, and store_ is made before
// emitter_, the first member to call this function; policies_ and groups_ follow. Keep store_
// ahead of all three if the members are ever moved.
ZTL::ZTL& analytics(Service& service) { return *reinterpret_cast<ZTL::ZTL*>(service.ztlHandle()); }

// What a component sends to the user interface, under the number of its engine.
kmxds::MessageSender::Deliver uiDelivery(Service& service) {
  // The capture refers to the Service itself, not to the parameter, so the function stays usable
  // after uiDelivery has returned, for as long as the Service lives. The second text that is
  // passed in has no name and is dropped; the JSON goes out unchanged as MessageType::Core.
  return [&service](const std::string& json, const std::string&) {
    service.sendUiMessage(Service::MessageType::Core, json);
  };
}

}  // namespace

// The program's name isn't used. ComponentOptions is a temporary that lives until the private
// constructor returns, so a component must not keep a reference to it. options.config is
// different: it refers to the caller's Config, so what log_ and uiChannel_ receive doesn't end
// with the temporary.
Main::Main(yul::io::AsyncLoop& loop, const yul::main::Config& config, const std::string&,
           Service& service)
    : Main(loop, ComponentOptions(config, service), service) {}

// C++ makes the members in the order of main.h, whatever this list says, so a move there can break
// a step here. Some arguments are read at once: sqlite_ and store_ take dataDirectory_, tokens_
// asks store_.profile for its state, images_ gets a directory from store_.db, and hvxMessenger_,
// channelsClient_, channels_ and bus_ call tokens_. prv_tokenFetchers and prv_consumers run on a
// half-made object, so they may refer to later members but not use them. curl_, crypto_ and
// searches_ aren't listed and are default-constructed.
Main::Main(yul::io::AsyncLoop& loop, const ComponentOptions& options, Service& service) try
    // The ground.
    : log_(options.config, service),
      loop_(loop),
      http_(curl_, loop, options.http()),
      dataDirectory_(options.dataDirectory()),
      sqlite_({.useTempDirectory = true,
               .tempDirectory = dataDirectory_,
               .skipConfiguration = service.sqliteConfigured}),
      store_(
          loop, service, sqlite_, crypto_, options, dataDirectory_, [this] { prv_eraseOthers(); },
          [this](const data::Profile&) { prv_publishProfile(); }),
      stats_(store_.db),
      identity_(loop, ids_get_token),
      tokens_(
          store_.profile.qaidState() != data::QaidState::Unknown, loop, prv_tokenFetchers(),
          [this] {
            // Given to tokens_ to call: it clears qaidAuthorized in the profile, and leaves the
            // other fields of Changes as they are constructed. It needs store_ whenever it runs,
            // and store_ is declared before tokens_, so it is made earlier and destroyed later.
            // The first argument above, in contrast, is worked out once, now: QaidState::Unknown
            // gives false, any other state true.
            data::Profile::Changes changes;
            changes.qaidAuthorized = false;
            store_.profile.update(changes);
          },
          std::chrono::minutes(10)),

      // The roads.
      ui_("kmxds", uiDelivery(service)),
      router_([this](auto& from, auto& text) { uiMessenger_.dispatch(from, text); },
              [this](auto& from, auto& text) { groups_.receiveUiMessage(from, text); },
              [this](auto& from, auto& text) { ads_.receiveUiMessage(from, text); }),
      uiChannel_(service.makeUiCommunicator(loop, router_, options.config,
                                            [this] { transport_.ackQueuedMsgsAsNotSent(); })),
      emitter_(analytics(service), ui_),
      transport_(loop, store_.profile, prv_consumers(), options.limiter("YUL_IM"),
                 options.limiter("CMIME"), dataDirectory_),
      sender_({.profile = store_.profile,
               .ids = store_.ids,
               .crypto = crypto_,
               .db = store_.db,
               .transport = transport_},
              options.sender()),
      platform_(loop, "kmxcore", [this](auto& message) { prv_onPlatformMessage(message); }),

      // Chats and all that is sent in them.
      images_(store_.db.config().autoReceiveDirectory),
      transfers_({.loop = loop,
                  .db = store_.db,
                  .profile = store_.profile,
                  .ids = store_.ids,
                  .emitter = emitter_,
                  .http = http_,
                  .images = images_,
                  .ui = ui_,
                  .sender = sender_,
                  .hvxMessenger = hvxMessenger_,
                  .users = users_,
                  .conversations = conversations_,
                  .protection = protection_},
                 options.transfers()),
      partnerApps_(
          {.db = store_.db, .crypto = crypto_, .profile = store_.profile, .http = http_, .ui = ui_},
          options.partnerApps()),
      protection_({.db = store_.db,
                   .crypto = crypto_,
                   .profile = store_.profile,
                   .ids = store_.ids,
                   .dueRequests = store_.requests,
                   .stats = stats_,
                   .emitter = emitter_,
                   .ui = ui_,
                   .sender = sender_,
                   .hvxMessenger = hvxMessenger_,
                   .uiMessenger = uiMessenger_,
                   .conversations = conversations_,
                   .users = users_,
                   .bus = bus_,
                   .channels = channels_},
                  {}),
      systemMessages_(store_.db, notifier, ui_),
      internal_(platform_, conversations_, protection_),
      invitations_({.loop = loop,
                    .db = store_.db,
                    .crypto = crypto_,
                    .profile = store_.profile,
                    .ids = store_.ids,
                    .emitter = emitter_,
                    .notifier = notifier,
                    .ui = ui_,
                    .sender = sender_,
                    .hvxMessenger = hvxMessenger_,
                    .users = users_,
                    .cmime = cmime_},
                   options.invitations()),
      conversations_({.loop = loop,
                      .db = store_.db,
                      .profile = store_.profile,
                      .ids = store_.ids,
                      .stats = stats_,
                      .emitter = emitter_,
                      .counter = counter,
                      .notifier = notifier,
                      .ui = ui_,
                      .sender = sender_,
                      .hvxMessenger = hvxMessenger_,
                      .users = users_,
                      .bus = bus_,
                      .channels = channels_,
                      .transfers = transfers_,
                      .protection = protection_,
                      .goods = goods_,
                      .ads = ads_},
                     options.conversations()),
      push_({.channels = channels_,
             .systemMessages = systemMessages_,
             .users = users_,
             .ads = ads_,
             .policies = policies_}),
      uiMessenger_({.db = store_.db,
                    .crypto = crypto_,
                    .profile = store_.profile,
                    .dueRequests = store_.requests,
                    .stats = stats_,
                    .emitter = emitter_,
                    .notifier = notifier,
                    .tokens = tokens_,
                    .ui = ui_,
                    .sender = sender_,
                    .conversations = conversations_,
                    .invitations = invitations_,
                    .transfers = transfers_,
                    .protection = protection_,
                    .systemMessages = systemMessages_,
                    .hvxMessenger = hvxMessenger_,
                    .users = users_,
                    .avatars = avatars_,
                    .locationUpdater = locationUpdater_,
                    .timeZoneUpdater = timeZoneUpdater_,
                    .localeUpdater = localeUpdater_,
                    .media = media_,
                    .bus = bus_,
                    .vanityPins = vanityPins_,
                    .goods = goods_,
                    .backup = backup_,
                    .partnerApps = partnerApps_,
                    .channels = channels_,
                    .age = age_,
                    .sdk = sdk,
                    .searches = searches_},
                   options.uiMessenger(store_.ratingDelay)),
      users_({.db = store_.db,
              .profile = store_.profile,
              .dueRequests = store_.requests,
              .ui = ui_,
              .uiMessenger = uiMessenger_,
              .bus = bus_,
              .protection = protection_,
              .sdk = sdk,
              .conversations = conversations_}),
      clientStatus_({.loop = loop, .db = store_.db, .profile = store_.profile, .sender = sender_},
                    options.clientStatus()),
      hvxMessenger_({.loop = loop,
                     .db = store_.db,
                     .crypto = crypto_,
                     .profile = store_.profile,
                     .ids = store_.ids,
                     .dueRequests = store_.requests,
                     .stats = stats_,
                     .counter = counter,
                     .notifier = notifier,
                     .transport = transport_,
                     .sender = sender_,
                     .ui = ui_,
                     .token = tokens_.kmx(),
                     .conversations = conversations_,
                     .protection = protection_,
                     .invitations = invitations_,
                     .cmime = cmime_,
                     .transfers = transfers_,
                     .channels = channels_,
                     .clientStatus = clientStatus_,
                     .sdk = sdk,
                     .groups = groups_,
                     .users = users_,
                     .uiMessenger = uiMessenger_,
                     .bus = bus_,
                     .backup = backup_,
                     .avatars = avatars_,
                     .vanityPins = vanityPins_,
                     .goods = goods_,
                     .upgrades = upgrades_,
                     .policies = policies_},
                    options.hvxMessenger()),
      cmime_({.db = store_.db,
              .profile = store_.profile,
              .ids = store_.ids,
              .transport = transport_,
              .invitations = invitations_,
              .groups = groups_}),
      media_(loop, hvxMessenger_, {}),

      // Web services.
      routing_(store_.profile, http_, identity_, options.routing()),
      policies_(service.isPokeEnabled()
                    ? new core::IntersectMessenger({.profile = store_.profile,
                                                    .dueRequests = store_.requests,
                                                    .routing = routing_,
                                                    .protection = protection_,
                                                    .internal = internal_,
                                                    .analytics = analytics(service)})
                    : nullptr),
      location_(store_.profile, routing_, loop, options.location()),
      channelsClient_({.db = store_.db,
                       .profile = store_.profile,
                       .http = http_,
                       .ui = ui_,
                       .token = tokens_.channels()},
                      options.channelsClient()),
      channels_({.db = store_.db,
                 .crypto = crypto_,
                 .profile = store_.profile,
                 .http = http_,
                 .client = channelsClient_,
                 .tagToken = tokens_.tag(),
                 .ui = ui_,
                 .sender = sender_,
                 .ids = store_.ids,
                 .conversations = conversations_,
                 .users = users_,
                 .bus = bus_,
                 .age = age_,
                 .location = location_,
                 .ads = ads_,
                 .onChannelRemoved = [](const std::string&) {}},
                options.channels()),
      bus_({.db = store_.db,
            .crypto = crypto_,
            .profile = store_.profile,
            .ids = store_.ids,
            .dueRequests = store_.requests,
            .stats = stats_,
            .http = http_,
            .token = tokens_.kmx(),
            .avatars = avatars_,
            .onProfileAvatar =
                [this](auto&... avatar) {
                  // The pack passes on what bus_ gives and adds the state at the end: a call with
                  // a and b becomes storeProfileAvatar(a, b, InSync), and its result goes back to
                  // bus_. Parameters of type auto& bind to named values, not to plain temporaries.
                  return uiMessenger_.profile->storeProfileAvatar(avatar...,
                                                                  data::AvatarState::InSync);
                },
            .onContactAvatar =
                [this](auto id, auto&... avatar) {
                  // Takes the id by value, apart from the pack, and adds no AvatarState.
                  // uiMessenger_ is declared before bus_, so it exists for all of bus_'s life.
                  // That isn't so for age_, which onDateOfBirth uses below: it is made after bus_
                  // and destroyed before it, so bus_ must not make that call from its constructor
                  // or destructor.
                  return uiMessenger_.profile->updateContactAvatar(id, avatar...);
                },
            .onDateOfBirth = [this](auto date, auto state) { age_.onProfileSync(date, state); },
            .onOrgInfoUpdate = [this](auto& update) { protection_.chats->onOrgInfoUpdate(update); },
            .onSetupResult =
                [this](auto error) { hvxMessenger_.setup->onRegistrationResult(error); }},
           options.bus(store_.endpointId)),
      goods_({.loop = loop,
              .db = store_.db,
              .profile = store_.profile,
              .http = http_,
              .ui = ui_,
              .bus = bus_,
              .stickerPackReady = [this](auto& packId) { groups_.stickerPackReady(packId); }},
             options.goods()),
      backup_({.loop = loop,
               .db = store_.db,
               .crypto = crypto_,
               .profile = store_.profile,
               .ui = ui_,
               .onExpiringMessages = [this] { conversations_.expiry->scheduleMessageExpiry(); }},
              options.backupDirectories()),
      age_({.db = store_.db,
            .profile = store_.profile,
            .ui = ui_,
            .bus = bus_,
            .client = channelsClient_,
            .channels = channels_}),

      // What the device tells, and what else concerns the local user.
      locationUpdater_(ui_, hvxMessenger_, store_.profile),
      timeZoneUpdater_(store_.db, ui_, hvxMessenger_, store_.profile),
      localeUpdater_(channels_),
      upgrades_(
          {.loop = loop, .db = store_.db, .profile = store_.profile, .http = http_, .ui = ui_},
          options.upgrades()),
      vanityPins_({.db = store_.db,
                   .profile = store_.profile,
                   .dueRequests = store_.requests,
                   .ui = ui_,
                   .bus = bus_,
                   .users = users_,
                   .hvxMessenger = hvxMessenger_}),
      avatars_(store_.db, store_.profile, images_, options.largeAvatars()),

      // The other engines.
      groups_({.loop = loop,
               .service = service,
               .http = http_,
               .sqlite = sqlite_,
               .crypto = crypto_,
               .keyStore = store_.keyStore,
               .ids = store_.ids,
               .stats = stats_,
               .analytics = analytics(service),
               .transport = transport_,
               .sender = sender_,
               .hvxMessenger = hvxMessenger_,
               .cmime = cmime_,
               .bus = bus_,
               .goods = goods_,
               .images = images_},
              options.groups()),
      ads_({.loop = loop,
            .service = service,
            .http = http_,
            .sqlite = sqlite_,
            .crypto = crypto_,
            .profile = store_.profile,
            .tokens = tokens_,
            .transport = transport_,
            .conversations = conversations_,
            .channels = channels_,
            .location = location_},
           options.ads()) {
  // All members exist here, searches_ included, so this is the first point at which components may
  // use the references they were given. Work that calls from one component into a later one
  // belongs here, not in a constructor. The body is covered by the try as well: a db_error from
  // prv_startUp ends in the handler below, just like one from a member.
  prv_startUp(service);
} catch (const yul::db::db_error& error) {
  // The members that had been made are already destroyed here, in reverse order, so the handler
  // must not touch them and works with the error alone. The order matters: onDatabaseFailure may
  // delete database files, and store_ is gone by then. A constructor's handler can't swallow an
  // exception: at its end the same one is thrown again, so the caller sees the db_error and gets
  // no Main. What isn't a db_error skips this handler and goes straight to the caller.
  onDatabaseFailure(error);
}

// Writes a fixed name and reads no member, so the text is the same in every state of the object.
std::ostream& operator<<(std::ostream& out, const Main&) { return out << "kmx::marlow::Main"; }

}  // namespace kmx::marlow
