#include "services/profile_service/organisation.h"

#include "runtime/json/writer.h"
#include "runtime/text/uri.h"

namespace kmx::core::bus {
namespace {

using data::OrgInfo;

std::string queryFor(const OrgInfo& stored) {
  return stored.orgId.empty() ? "" : "?orgId=" + yul::string::uri::encode(stored.orgId);
}

void clear(data::ServerRequestsState::Flag::Copy due) {
  data::succeeds(logName, ": Can't update OrgInfo request flag: ", [&] { due.clear(); });
}

// What the directory doesn't name is emptied. Nothing, if it speaks of another organisation.
std::optional<OrgInfo::Update> readEntry(const std::string& text, const OrgInfo& stored) {
  const parser::Node reply = parser::parse(text);
  const parser::Object entry = (reply.isArray() ? reply.asArray().at(0) : reply).asObject();
  if (const std::string orgId = entry.get("orgId").asString(); orgId != stored.orgId) {
    YUL_LOG(4) << logName << ": Ignoring OrgInfo response with orgId[" << orgId
               << "] that does not match current[" << stored.orgId << ']';
    return {};
  }
  const auto firstName = entry.getOptionalString("firstName");
  const auto lastName = entry.getOptionalString("lastName");
  OrgInfo::Update update;
  update.setFirstName(firstName.value_or(""));
  update.setLastName(lastName.value_or(""));
  update.readOnly = stored.activeSyncEnabled || firstName || lastName;
  update.department = entry.getOptionalString("department").value_or("");
  update.title = entry.getOptionalString("title").value_or("");
  return update;
}

}  // namespace

void Organisation::pushChange() {
  if (!core_.dueRequests.orgInfo.dirty()) return;
  const DueFlag due(core_.dueRequests.orgInfo);
  const auto stored = prv_load(": Can't retrieve OrgInfo for requests: ", "; will retry later");
  if (!stored) return;
  if (stored->busState == OrgInfo::BusState::SetNeeded) {
    const bool synced = stored->activeSyncEnabled;
    Request request{.method = Method::POST,
                    .url = requests_.makeUserDirectoryUrl(synced ? "?syncEnabled=true" : "")};
    {
      yul::json::Object body(request.body);
      body.add("orgId", stored->orgId).add("email", stored->email);
      if (synced) body.add("firstName", stored->firstName).add("lastName", stored->lastName);
    }
    prv_sendChange(std::move(request), due);
  } else if (stored->busState == OrgInfo::BusState::RemoveNeeded && !stored->orgId.empty()) {
    prv_sendChange(
        {.method = Method::DELETE, .url = requests_.makeUserDirectoryUrl(queryFor(*stored))}, due);
  } else {
    clear(due);
  }
}

void Organisation::prv_sendChange(Request request, DueFlag due) {
  const bool removes = request.method == Method::DELETE;
  request.kind = Kind::ChangeOrgInfo;
  requests_.sendRequest(std::move(request), [this, due, removes](const Response& response) {
    if (!requests_.accepts(response)) return;
    clear(due);
    prv_processOrgInfo(response);
    if (core_.dueRequests.orgInfo.dirty()) return;  // it has changed again
    OrgInfo::Update update{.busState = OrgInfo::BusState::Synced};
    if (removes) {
      update.orgId = "";
      update.readOnly = false;
    }
    prv_store(update, response);
  });
}

void Organisation::fetch() {
  const auto stored = prv_load(": Error fetching existing OrgInfo from db: ");
  if (!stored) return;
  if (!stored->activeSyncEnabled) {
    YUL_LOG(5) << logName << ": Ignoring request to fetch OrgInfo when activeSync is not enabled";
    return;
  }
  requests_.sendRequest(
      {.url = requests_.makeUserDirectoryUrl(queryFor(*stored)), .kind = Kind::GetOrgInfo},
      [this](const Response& response) {
        if (requests_.accepts(response)) prv_processOrgInfo(response);
      });
}

void Organisation::prv_processOrgInfo(const Response& response) {
  if (response.entity.empty()) return;
  const auto stored = prv_load(": Failed to lookup current OrgInfo: ",
                               "; Ignoring response: " + web::entityOf(response));
  if (!stored) return;
  if (stored->orgId.empty()) {
    YUL_LOG(5) << logName << ": Ignoring OrgInfo response when no orgId is currently set";
    return;
  }
  const auto update = readReply<std::string>(response, [&](const std::string& text) {
                        return readEntry(text, *stored);
                      }).value_or(std::nullopt);
  if (update && prv_store(*update, response)) core_.onOrgInfoUpdate(*update);
}

std::optional<OrgInfo> Organisation::prv_load(const char* failure, const std::string& outcome) const
    try {
  return OrgInfo::load(core_.db);
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << logName << failure << error.what() << outcome;
  return std::nullopt;
}

bool Organisation::prv_store(const OrgInfo::Update& update, const Response& response) {
  if (OrgInfo::update(core_.db, update)) return true;
  YUL_LOG(2) << logName << ": Failed to update OrgInfo for " << response << "; will retry later";
  return false;
}

}  // namespace kmx::core::bus
