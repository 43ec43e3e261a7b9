#include "groups/storage/device/contact.h"

#include <ostream>

#include "runtime/db/errors.h"
#include "runtime/db/query.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"

namespace kgx::data {
namespace {

constexpr char logName[] = "KGX::data::Contact";

template <class T>
bool read(yul::db::Query& row, T& column, const char* complaint, int level = 5) try {
  row >> column;
  return true;
} catch (const yul::db::db_error& e) {
  YUL_LOG(level) << logName << complaint << e.what();
  return false;
}

}  // namespace

Contact::Contact(yul::db::Query& row) {
  read(row, contactId, "::Contact(db):  can't read contactId.  DB Error. ", 2);
  uri = utils::Uri::contact(contactId);
  row >> registrationId >> registrationIdTime;

  std::string pinText;
  read(row, pinText, "::Contact(db):  couldn't read pin: ");
  if (yul::pin::isValid(pinText)) pin = yul::pin::Pin(pinText);

  constexpr char noName[] = "::Constructor - couldn't read name: ";
  std::optional<std::string> name, path;
  std::optional<std::uint64_t> named;
  const bool hasName = read(row, name, noName), hasTime = read(row, named, noName);
  if (hasName && hasTime) displayName = name.value_or("");
  nameTime = hasName && hasTime ? named.value_or(0) : 1;

  read(row, path, "::Constructor - couldn't read avatarPath: ");
  if (path && !path->empty()) {
    avatar = *path;
    YUL_LOG(6) << logName << "::path: " << *path;
  }
  read(row, avatarTime, "::Constructor - couldn't read avatarTime: ");
  if (avatarTime == 0u) avatarTime.reset();

  if (!displayName.empty()) return;
  if (pin == yul::pin::Pin()) {
    YUL_LOG(3) << logName << "::Contact(db): no display name, no pin";
  } else {
    YUL_LOG(5) << logName << "::Contact(db): setting display name to pin";
    displayName = yul::pin::toUpper(pin.text());
  }
}

Contact::Contact(std::string name, const yul::pin::Pin& pin, utils::Uri uri,
                 std::int64_t registrationId)
    : uri(std::move(uri)), registrationId(registrationId), pin(pin), displayName(std::move(name)) {
  if (!displayName.empty()) return;
  YUL_LOG(5) << logName << "::Contact: no display name, will show pin";
  displayName = yul::pin::toUpper(pin.text());
}

void Contact::toJson(JsonWriter& element) const {
  element.add("displayName", displayName).add("uri", uri.text()).add("pin", pin.text());
  if (avatar) element.add("avatar", avatar->string());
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

std::ostream& operator<<(std::ostream& out, const GroupContactInactive& contact) {
  return out << " uri=" << contact.uri << " timestamp=" << contact.timestamp << ')';
}

}  // namespace kgx::data
