/*
 * Defines the members of Participant so that each hands its qualified name to yul::unbuilt and
 * touches neither the database nor its arguments. The stream operator is the exception and prints
 * a participant's id.
 */
#include "store/messages/participant.h"

#include "protocol/packet.h"
#include "runtime/unbuilt.h"

namespace kmx::data {

// Adjacent string literals are joined, so UNBUILT("loadById") passes
// "kmx::data::Participant::loadById". The argument therefore has to be a literal, not a variable.
#define UNBUILT(name) yul::unbuilt("kmx::data::Participant::" name)

Participant Participant::addOrUpdate(MasterDb&, const Conversation&, const User&, State::type) {
  UNBUILT("addOrUpdate");
}
Participant Participant::addOrUpdateLocalUser(MasterDb&, const Conversation&) {
  UNBUILT("addOrUpdateLocalUser");
}
Participant Participant::loadById(MasterDb&, std::int64_t) { UNBUILT("loadById"); }
Participant Participant::loadByConversationAndUser(MasterDb&, const Conversation&, const User&) {
  UNBUILT("loadByConversationAndUser");
}
// Members are initialized before the body runs, so user is constructed with id 0 from the
// request's database before the call below.
Participant::Participant(const ListRequest& request, const JsonReader&) : user(request.db, 0) {
  UNBUILT("Participant");
}
bool Participant::loadAll(const ListRequest&, std::vector<Participant>&) { UNBUILT("loadAll"); }
bool Participant::loadByConversation(MasterDb&, std::int64_t, std::vector<Participant>&) {
  UNBUILT("loadByConversation");
}
bool Participant::loadMatching(const ListRequest&, std::vector<Participant>&) {
  UNBUILT("loadMatching");
}
bool Participant::loadResendable(MasterDb&, std::int64_t, std::optional<std::int32_t>,
                                 std::vector<Participant>&) {
  UNBUILT("loadResendable");
}
bool Participant::loadAllActive(MasterDb&, std::int64_t, std::vector<Participant>&) {
  UNBUILT("loadAllActive");
}
bool Participant::loadAddresses(MasterDb&, std::int64_t,
                                std::vector<yul::yul_im::RecipientAddress>&,
                                const std::optional<Pin>&) {
  UNBUILT("loadAddresses");
}
void Participant::setState(MasterDb&, State::type) { UNBUILT("setState"); }
void Participant::toJson(JsonWriter&) const { UNBUILT("toJson"); }
std::ostream& operator<<(std::ostream& out, const Participant& participant) {
  return out << "kmx::data::Participant[id=" << participant.id << ']';
}

}  // namespace kmx::data
