#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/enumeration.h"

namespace kmx::kmxds {

class Transaction;

// No message to the user interface grows much beyond this: longer lists and streams are cut.
inline constexpr std::size_t maxMessageSize = 31744;

// What a list message does with its elements; the name is the message's key. There is the whole
// list, the elements that were asked for, new elements, members that changed, the same of a list
// that the interface has in part, keys of what is gone, and the part of a list between two ids. The
// chunks continue listAll and listElements, and sparseElements.
struct ListMessage {
  YUL_IM_VALUES(std::uint32_t, listAll, listElements, listAdd, listChange, sparseChange, listRemove,
                sparseElements, listChunk, sparseChunk);
};
using yul::yul_im::nameOf;

// Where a message goes, and what of the request it repeats.
struct SendArgs {
  std::string destination = {};  // the client that asked (UiRequest::source); empty: all
  std::optional<std::string> id = {};
  std::optional<std::string> cookie = {};
  std::optional<std::string> minId = {};
  std::optional<bool> minIdInclusive = {};
  std::optional<std::string> maxId = {};
  std::optional<bool> maxIdInclusive = {};
  std::optional<std::string> estimatedTotal = {};
  std::optional<std::string> logType = {};  // what the log shows in place of the list's type
};

// Sends JSON to clients. The core's components share one sender to the user interface, their
// neighbour `ui`; InternalMessenger has another, to components of the device, and the engines of
// groups and ads speak for themselves. Lists go through sendList
// (ports/ui/list_message.h). While a Transaction is open on the sender, everything waits
// for its commit.
class MessageSender {
 public:
  using Deliver = std::function<void(const std::string& json, const std::string& destination)>;

  MessageSender(std::string name, Deliver deliver);
  MessageSender(const MessageSender&) = delete;
  MessageSender& operator=(const MessageSender&) = delete;

  // Finished messages of one list, in order.
  void send(const std::vector<std::string>& messages, const SendArgs& args, ListMessage::type kind,
            std::string_view listType, std::optional<std::size_t> count = {});
  // One finished message; the name is for the log.
  void sendMessage(const std::string& json, std::string_view name, const std::string& destination);

  // A change of a global value; the element is {"name": …, "value": …}.
  void sendGlobal(std::string_view name, const std::string& element);
  void sendGlobalFlag(std::string_view name, bool value);

  // The answer to a request for a list that can't be had now.
  void sendTemporaryError(std::string_view listType, std::string_view error, const SendArgs& args);

  // Bytes that were asked for under an id of the client's choice, or that there are none.
  void sendStream(const std::string& streamId, const std::string& destination,
                  std::string_view bytes);
  void sendStreamError(const std::string& streamId, const std::string& destination);

 private:
  friend class Transaction;
  friend std::ostream& operator<<(std::ostream& out, const MessageSender& sender);

  void prv_printSend(std::ostream& out, std::string_view name,
                     const std::string& destination) const;
  void prv_deliver(const std::string& json, const std::string& destination);

  const std::string name_;
  const Deliver deliver_;
  Transaction* openTransaction_ = nullptr;
};

std::ostream& operator<<(std::ostream& out, const MessageSender& sender);

}  // namespace kmx::kmxds
