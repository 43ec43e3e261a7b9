#include "groups/core/contacts/contact.h"

#include "runtime/db/query.h"
#include "runtime/unbuilt.h"

namespace kgx::data {

Contact::Contact(yul::db::Query& row) {
  std::string pinText;
  std::optional<std::string> name, path;
  std::optional<std::uint64_t> named;
  row >> contactId >> registrationId >> registrationIdTime >> pinText >> name >> named >> path >>
      avatarTime;
  uri = utils::Uri::contact(contactId);
  if (yul::pin::isValid(pinText)) pin = yul::pin::Pin(pinText);
  displayName = name.value_or("");
  nameTime = named.value_or(0);
  if (displayName.empty() && pin != yul::pin::Pin()) displayName = yul::pin::toUpper(pin.text());
  if (path && !path->empty()) avatar = *path;
  if (avatarTime == 0) avatarTime.reset();
}

void Contact::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::Contact::toJson", element);
}

bool Contact::hasDisplayName() const { yul::unbuilt("kgx::data::Contact::hasDisplayName"); }

void GroupContactInactive::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupContactInactive::toJson", element);
}

}  // namespace kgx::data
