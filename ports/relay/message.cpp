/*
 * Builds outgoing messages for an endpoint and gives the relay's types their printed form. The
 * printers build on each other: those for messages and delivery reports call the ones for
 * endpoints, modes, states and errors, while printName() turns enum values into names. Of a
 * message's data only the size is printed, so the content stays out of any log that prints one.
 */
#include "ports/relay/message.h"

#include "runtime/log/names.h"

namespace yul::hvx {
namespace {

// The bracket is printed in place of the first separator, so a and b give [a, b]. An empty list
// would give a lone closing bracket; callers check for that beforehand.
void printJoined(std::ostream& out, const std::vector<std::string>& texts) {
  const char* separator = "[";
  for (const std::string& text : texts) out << std::exchange(separator, ", ") << text;
  out << ']';
}

}  // namespace

MessageOut MessageOut::toEndpoint(const Endpoint& endpoint, std::uint32_t id,
                                  std::string_view data) {
  MessageOut message{.id = id, .data = data, .to = endpoint.address};
  // An endpoint without a qualifier leaves the list empty rather than holding one empty text, so
  // that printing adds no slash.
  if (!endpoint.qualifier.empty()) message.qualifiers = {endpoint.qualifier};
  return message;
}

std::ostream& operator<<(std::ostream& out, SendResult::type result) {
  // The names are listed by hand here and in the printers below: a new value of an enum needs its
  // own pair.
  return log::printName(out, result,
                        {{SendResult::Ok, "Ok"},
                         {SendResult::TemporaryFailure, "TemporaryFailure"},
                         {SendResult::PermanentFailure, "PermanentFailure"}});
}

std::ostream& operator<<(std::ostream& out, DeliveryResult::type result) {
  return log::printName(
      out, result,
      {{DeliveryResult::Delivered, "Delivered"}, {DeliveryResult::NotDelivered, "NotDelivered"}});
}

std::ostream& operator<<(std::ostream& out, DeliveryInfoMode::type mode) {
  return log::printName(out, mode,
                        {{DeliveryInfoMode::None, "None"},
                         {DeliveryInfoMode::All, "All"},
                         {DeliveryInfoMode::Acked, "Acked"},
                         {DeliveryInfoMode::AckedOrError, "AckedOrError"}});
}

std::ostream& operator<<(std::ostream& out, DeliveryInfo::Status status) {
  using Status = DeliveryInfo::Status;
  return log::printName(
      out, status,
      {{Status::Error, "Error"}, {Status::Acked, "Acked"}, {Status::Delivered, "Delivered"}});
}

std::ostream& operator<<(std::ostream& out, DeliveryInfo::Error::type error) {
  using Error = DeliveryInfo::Error;
  // Error means the struct of reasons here, not the status of the same name that the printer above
  // handles.
  return log::printName(out, error,
                        {{Error::GeneralFailure, "GeneralFailure"},
                         {Error::NotSent, "NotSent"},
                         {Error::Refused, "Refused"},
                         {Error::Cancelled, "Cancelled"},
                         {Error::Timeout, "Timeout"},
                         {Error::BadDestination, "BadDestination"},
                         {Error::ServiceBlocked, "ServiceBlocked"},
                         {Error::RouteFailure, "RouteFailure"},
                         {Error::Stale, "Stale"},
                         {Error::FailureAtService, "FailureAtService"},
                         {Error::UnhandledCommand, "UnhandledCommand"},
                         {Error::BadFormat, "BadFormat"},
                         {Error::TooBig, "TooBig"},
                         {Error::HvxTimeout, "HvxTimeout"},
                         {Error::InvalidServiceIdentifier, "InvalidServiceIdentifier"},
                         {Error::DecryptionError, "DecryptionError"},
                         {Error::HvxServiceBlocked, "HvxServiceBlocked"},
                         {Error::TransportBlocked, "TransportBlocked"},
                         {Error::MfhServiceBlocked, "MfhServiceBlocked"},
                         {Error::InvalidPin, "InvalidPin"},
                         {Error::MessageBlocked, "MessageBlocked"},
                         {Error::Disabled, "Disabled"},
                         {Error::InvalidHvxIdentifier, "InvalidHvxIdentifier"}});
}

std::ostream& operator<<(std::ostream& out, const Endpoint& endpoint) {
  out << endpoint.address;
  // An address 2b000002 with the qualifier YUL_IM gives 2b000002/YUL_IM, and without one just the
  // address.
  return endpoint.qualifier.empty() ? out : out << '/' << endpoint.qualifier;
}

std::ostream& operator<<(std::ostream& out, const MessageIn& message) {
  return out << "yul::hvx::MessageIn[id=" << message.id << " size=" << message.data.size()
             << " from=" << message.from << ']';
}

std::ostream& operator<<(std::ostream& out, const MessageOut& message) {
  out << "yul::hvx::MessageOut[id=" << message.id << " size=" << message.data.size()
      << " to=" << message.to;
  // A single qualifier is printed as an Endpoint would print it, such as 2b000002/a; two give
  // 2b000002/[a, b]. With none, nothing follows the address.
  if (message.qualifiers.size() == 1) out << '/' << message.qualifiers.front();
  if (message.qualifiers.size() > 1) printJoined(out << '/', message.qualifiers);
  return out << " di=" << message.mode << ' ' << message.kind.code << ':' << message.kind.detail
             << ']';
}

std::ostream& operator<<(std::ostream& out, const DeliveryInfo& info) {
  out << "yul::hvx::DeliveryInfo[" << info.id << ' ' << info.status;
  // The reason and its code are printed for failures only; with other states they are left out
  // even if set.
  if (info.status == DeliveryInfo::Status::Error) {
    out << ' ' << info.error;
    // The opening text is written before printHex() gets the stream, so the code lands between the
    // brackets, right after the error's name.
    if (info.code) log::printHex(out << "[code=", *info.code) << ']';
  }
  // Unlike a single qualifier above, a single destination keeps its brackets. An acknowledged
  // message 7 for a gives yul::hvx::DeliveryInfo[7 Acked [a]].
  if (!info.destinations.empty()) printJoined(out << ' ', info.destinations);
  return out << ']';
}

}  // namespace yul::hvx
