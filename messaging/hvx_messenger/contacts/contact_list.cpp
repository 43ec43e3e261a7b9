/*
 * Defines three methods of the contact list, whose bodies do nothing but pass their own qualified
 * name to yul::unbuilt. The parameters of the two receivers are unnamed because nothing reads
 * them, and no member is touched.
 */
#include "messaging/hvx_messenger/contacts/contact_list.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool ContactList::processRequests() { yul::unbuilt("kmx::core::ContactList::processRequests"); }

void ContactList::receiveContactListUpdate(const EnvelopeIn&, const yul::yul_im::ContactListUpdate&,
                                           const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::ContactList::receiveContactListUpdate");
}

void ContactList::receiveContactListUpdateResponse(const EnvelopeIn&,
                                                   const yul::yul_im::ContactListUpdateResponse&,
                                                   const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::ContactList::receiveContactListUpdateResponse");
}

}  // namespace kmx::core
