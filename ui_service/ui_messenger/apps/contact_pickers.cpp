#include <deque>

#include "ports/device/sdk_receiver.h"
#include "store/people/contact.h"
#include "ui_service/ui_messenger/apps/app_requests.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {

void AppRequests::requestPicker(const UiRequest& request) {
  const auto app = request.body.get("tpaUri").as<data::AppUri>();
  const auto payload = request.body.get("payload").asObject();
  bool success = false;
  if (payload.find("DownloadContactPicker")) {
    success = core_.sdk.requestDownloadContactPicker(app.value());
  } else {
    YUL_LOG(4) << owner_
               << ": Unable to handle requestPicker with invalid payload: size=" << payload.size();
  }
  sendReply(core_.ui, "requestPickerResponse", request.source, [&](data::JsonWriter& reply) {
    reply.add("success", success).add("tpaUri", app.text());
    if (!success) return;
    reply.addObject("filteringCriteria")
        .add("multiselect", true)
        .add("invert", true)
        .add("removeBlockedContacts", true);
  });
}

void AppRequests::contactPickerChoiceSelected(const UiRequest& request) {
  const auto app = request.body.get("tpaUri").as<data::AppUri>();
  if (request.body.getOptionalBool("cancelled").value_or(false)) {
    YUL_LOG(6) << owner_ << ": contactPickerChoiceSelected cancelled";
    return;
  }
  std::deque<data::Contact> contacts;  // which stay in place, for the choices refer to them
  std::vector<data::ContactWithPin> choices;
  forEachElement(
      request.body.get("choices").asArray(),
      [&](const JsonNode& choice) {
        choices.emplace_back(contacts.emplace_back(core_.db, choice.as<data::UserUri>()).user);
      },
      [&](const JsonNode& choice, const char* error) {
        YUL_LOG(4) << owner_ << ": Error processing " << choice
                   << " from contactPickerChoiceSelected: " << error << "; ignoring";
      });
  core_.sdk.contactPickerChoicesSelected(app.value(), choices);
}

}  // namespace kmx::core
