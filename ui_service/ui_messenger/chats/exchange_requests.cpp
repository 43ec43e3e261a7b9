#include "ui_service/ui_messenger/chats/exchange_requests.h"

#include "messaging/conversations/removal/message_removal.h"
#include "messaging/conversations/texts/ephemeral_messages.h"
#include "messaging/protection/key_exchanges.h"
#include "store/keys/user_key_exchange.h"
#include "store/master_db.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/ephemeral_meta_data.h"
#include "store/messages/texts/text_message.h"
#include "store/query.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {

using data::EphemeralMetaData;
using data::UserKeyExchange;

namespace {

using Core = UiMessenger::Neighbours;

// Goes on with an exchange that waits for the user's passphrase; nothing when it doesn't.
std::optional<UserKeyExchange::Update> enterPassphrase(const Core& core, std::int64_t id,
                                                       const std::string& passphrase) {
  using State = UserKeyExchange::State;
  db::Transaction transaction(core.db);
  auto exchange = UserKeyExchange::loadById(core.db, id);
  const data::User peer(core.db, exchange.user.value());
  UserKeyExchange::Update change{.id = id};
  if (!exchange.authenticationFailed(passphrase, &change)) return std::nullopt;

  auto& exchanges = *core.protection.keyExchanges;
  if (exchange.state == State::FailedAuthError) {
    exchanges.sendKeyExchangeFailure(peer, exchange.externalId, KeyExchanges::Reason::AuthFailed);
  } else if (!exchanges.sendKeyExchange2(peer, exchange)) {
    exchange.fail(State::FailedCancelledLocal, &change);
  }
  transaction.commit();
  return change;
}

// Stores what the user has done with a timed message; false when it is his own.
bool markEphemeral(const UiMessenger& self, const Core& core, EphemeralMetaData& metaData,
                   const data::JsonReader& element) {
  auto message = data::TextMessage::loadById(core.db, metaData.messageId);
  if (!message.isInbound()) {
    YUL_LOG(3) << self
               << ": Ignoring request to set the ephemeral viewed/captured flags for outbound "
               << message;
    return false;
  }
  // The contents go first: they must not outlast a kill or a failure, for they go only once.
  const auto viewed = element.getOptionalBool("viewed");
  const bool isNewlyViewed = viewed.value_or(false) && !metaData.isViewed;
  if (isNewlyViewed) {
    YUL_LOG(5) << self << ": User has viewed the ephemeral message; clearing contents of "
               << message;
    if (!core.conversations.removal->deleteMessageContents(message, true)) {
      throw DbError("The contents of a viewed message remain");
    }
  }
  const bool hadScreenshot = metaData.hasScreenshot;
  metaData.update(core.db, viewed, element.getOptionalBool("hidden"),
                  element.getOptionalBool("screenshot"));

  if ((isNewlyViewed || metaData.hasScreenshot != hadScreenshot) &&
      message.type != data::TextMessage::Type::Broadcast) {
    data::User sender(core.db, message.senderUserId);
    core.conversations.ephemeral->sendUpdate(*data::UserWithPin(sender).user.pin, metaData.token,
                                             metaData.hasScreenshot, metaData.isViewed);
  }
  return true;
}

}  // namespace

void ExchangeRequests::addUserKeyExchanges(const data::ListRequest&, const JsonArray& elements) {
  for (const auto& node : elements) {
    data::UserUri uri;
    try {
      const auto element = node.asObject();
      uri = element.get("userUri").as<data::UserUri>();
      const auto password = element.get("password").asString();
      const auto address = element.get("address").asString();
      const bool isAutoPassphrase = element.get("isAutoPassphrase").asBool();

      const data::User user(core_.db, uri.value());
      if (!data::User::isProtectionSupported(user, core_.profile)) {
        YUL_LOG(4) << owner_ << ": Ignoring request to add UserKeyExchange for " << user
                   << " with whom protected messaging is not possible";
        continue;
      }
      auto chat = data::Conversation::loadOneToOneChat(core_.db, user);
      if (!core_.protection.keyExchanges->sendKeyExchange1(user, &chat, isAutoPassphrase, password,
                                                           address)) {
        YUL_LOG(4) << owner_ << ": Failed to initiate key exchange with " << user;
      }
    } catch (const data::not_found& error) {
      YUL_LOG(4) << owner_ << ": Ignoring add UserKeyExchange for userUri=" << uri << ": "
                 << error.what();
    } catch (const DbError& error) {
      YUL_LOG(2) << owner_ << ": Error adding UserKeyExchange for userUri=" << uri << ": "
                 << error.what();
    } catch (const JsonError& error) {
      YUL_LOG(3) << owner_ << ": Ignoring add UserKeyExchange: " << error.what();
    }
  }
}

void ExchangeRequests::changeUserKeyExchanges(const data::ListRequest& request,
                                              const JsonArray& elements) {
  std::vector<UserKeyExchange::Update> changes;
  for (const auto& node : elements) {
    std::int64_t id = 0;
    try {
      const auto element = node.asObject();
      id = data::idMember(element);
      if (auto change = enterPassphrase(core_, id, element.get("password").asString())) {
        changes.push_back(std::move(*change));
      }
    } catch (const data::not_found&) {
      YUL_LOG(4) << owner_ << ": Ignoring change for unknown UserKeyExchange id=" << id;
    } catch (const DbError& error) {
      YUL_LOG(2) << owner_ << ": Error handling change for UserKeyExchange id=" << id << ": "
                 << error.what();
    } catch (const JsonError& error) {
      YUL_LOG(3) << owner_ << ": Ignoring change for UserKeyExchange: " << error.what();
    }
  }
  sendList(core_.ui, ListMessage::listChange, list::userKeyExchange, changes,
           {.cookie = request.cookie});
}

void ExchangeRequests::changeEphemeralMetaData(const data::ListRequest&,
                                               const JsonArray& elements) {
  std::vector<EphemeralMetaData> changed;
  for (const auto& node : elements) {
    try {
      const auto element = node.asObject();
      auto metaData = EphemeralMetaData::loadById(core_.db, data::idMember(element));
      if (markEphemeral(owner_, core_, metaData, element)) changed.push_back(std::move(metaData));
    } catch (const DbError& error) {
      YUL_LOG(2) << owner_ << ": error looking up or applying change: " << error.what();
    } catch (const JsonError& error) {
      YUL_LOG(3) << owner_ << ": Ignoring change: " << error.what();
    }
  }
  sendList(core_.ui, ListMessage::listChange, list::ephemeralMetaData, changed);
}

}  // namespace kmx::core
