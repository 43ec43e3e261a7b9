#include "programs/server/services/messaging/contact_book.h"

#include <algorithm>

namespace server {

namespace im = yul::yul_im;
using Operation = im::ContactListOperation;

std::vector<ContactBook::Contact>::iterator ContactBook::prv_find(const Contact& wanted) {
  return std::ranges::find_if(contacts, [&](const Contact& contact) {
    return wanted.registrationId && contact.registrationId
               ? contact.registrationId == wanted.registrationId
               : contact.pin == wanted.pin;
  });
}

void ContactBook::put(const Contact& contact) {
  const auto known = prv_find(contact);
  (known == contacts.end() ? contacts.emplace_back() : *known) = contact;
  log_[++version] = {Action::Update, {contact}};
}

void ContactBook::remove(Contact contact) {
  if (const auto known = prv_find(contact); known != contacts.end()) contacts.erase(known);
  log_[++version] = {Action::Remove, {std::move(contact)}};
}

void ContactBook::apply(const Update& change) {
  const auto& category = *change.categories.at(0);
  const auto action = change.action.value();
  if (category.contacts.empty()) {
    categories[category.id] = {category.name, category.type == im::Category::Type::Default};
    if (action == Action::Remove) categories.erase(category.id);
    log_[++version] = {Action::Update, {}};
    return;
  }

  const auto& entry = *category.contacts[0];
  Contact contact{entry.pins,
                  entry.registrationId,
                  entry.displayName.value_or(""),
                  category.id,
                  entry.nickName.value_or(""),
                  entry.registrationPassword.value_or(""),
                  entry.encryptedEncryptionKey.value_or(""),
                  entry.clientVersion.value_or(im::ClientVersion::Version1_0)};
  const bool isReference = action == Action::Move || action == Action::Remove;
  if (const auto known = prv_find(contact); isReference && known != contacts.end()) {
    contact = *known;
    contact.category = category.id;
  }
  action == Action::Remove ? remove(std::move(contact)) : put(contact);
}

// Every message names all categories.
std::unique_ptr<ContactBook::Update> ContactBook::prv_message(Operation::type type,
                                                              std::int32_t made,
                                                              const Change& change) const {
  im::List<im::Category> list;
  for (const auto& [id, category] : categories) {
    im::List<im::Contact> entries;
    for (const auto& contact : change.contacts) {
      if (contact.category != id) continue;
      entries.emplace_back(new im::Contact(
          contact.pin, contact.displayName, contact.nickname, contact.password,
          contact.registrationId, im::ClientVersion::type{contact.clientVersion}, {}, contact.key));
    }
    const auto kind = category.isDefault ? im::Category::Type::Default : im::Category::Type::Work;
    list.emplace_back(new im::Category(id, category.name, kind, std::move(entries)));
  }
  return std::unique_ptr<Update>(new Update(0, {}, {}, std::move(list), 1, {}, made, change.action,
                                            type, 0, {}, im::ResultCode::Ok, {}));
}

std::unique_ptr<ContactBook::Update> ContactBook::delta() const {
  return prv_message(Operation::DeltaUpdate, version, log_.at(version));
}

im::List<ContactBook::Update> ContactBook::answer(
    const im::ContactListUpdateRequest& request) const {
  const Change nothing{Action::Update, {}};
  const auto type = request.requestType;
  im::List<Update> all;
  if (type == Operation::GetContactList) {
    constexpr std::int32_t size = im::ContactListLimits::NumContactsPerPacket;
    const auto count = static_cast<std::int32_t>(contacts.size()), total = count / size + 1;
    for (auto piece = total; piece > 0; --piece) {
      const Change part{Action::Add,
                        {contacts.begin() + (piece - 1) * size,
                         contacts.begin() + std::min(piece * size, count)}};
      all.push_back(prv_message(type, version, part));
      all.back()->serialId = piece;
      all.back()->serialTotal = total;
    }
  } else if (type == Operation::GetContactListVersion) {
    all.push_back(prv_message(type, version, nothing));
  } else if (const auto from = request.lastModifiedVersion.value(); log_.contains(from)) {
    for (auto change = log_.find(from); change != log_.end(); ++change) {
      all.push_back(prv_message(type, change->first, change->second));
    }
  } else {
    all.push_back(prv_message(Operation::DeltaUpdate, version, nothing));
    all.back()->resultCode = im::ResultCode::TransactionIdExpired;
  }
  for (auto& message : all) message->requestId = request.requestId;
  return all;
}

}  // namespace server
