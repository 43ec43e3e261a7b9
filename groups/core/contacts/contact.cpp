/*
 * Fills a contact from a database row and writes contacts as JSON for the user interface and as
 * text for the log. Times are kept in milliseconds and sent in seconds.
 */
#include "groups/core/contacts/contact.h"

#include <ostream>

#include "runtime/db/query.h"
#include "runtime/json/writer.h"

namespace kgx::data {

Contact::Contact(yul::db::Query& row) {
  std::string pinText;
  std::optional<std::string> name, path;
  std::optional<std::uint64_t> named;
  // The query must select its columns in just this order.
  row >> contactId >> registrationId >> registrationIdTime >> pinText >> name >> named >> path >>
      avatarTime;
  uri = utils::Uri::contact(contactId);
  if (yul::pin::isValid(pinText)) pin = yul::pin::Pin(pinText);
  displayName = name.value_or("");
  nameTime = named.value_or(0);
  // The pin in capitals stands in for a missing name; hasDisplayName compares with the same form,
  // so the two must change together.
  if (displayName.empty() && pin != yul::pin::Pin()) displayName = yul::pin::toUpper(pin.text());
  if (path && !path->empty()) avatar = *path;
  if (avatarTime == 0) avatarTime.reset();
}

void Contact::toJson(JsonWriter& element) const {
  element.add("displayName", displayName).add("uri", uri.text()).add("pin", pin.text());
  if (avatar) element.add("avatar", avatar->string());
  // The time is sent only along with an avatar: 5999 ms become "5".
  if (avatar && avatarTime) element.addQuoted("avatarTimestamp", *avatarTime / 1000);
  if (registrationId) element.addQuoted("regId", registrationId);
}

bool Contact::hasDisplayName() const {
  return !displayName.empty() && displayName != yul::pin::toUpper(pin.text());
}

std::ostream& operator<<(std::ostream& out, const Contact& contact) {
  out << "Contact(pin=" << contact.pin << " uri=" << contact.uri << " regId=";
  return (contact.registrationId ? out << contact.registrationId : out << "N/A") << ')';
}

void GroupContactInactive::toJson(JsonWriter& element) const {
  element.add("uri", uri.text()).addQuoted("timestamp", timestamp / 1000);
}

}  // namespace kgx::data
