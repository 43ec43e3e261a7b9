#include "ui_service/ui_messenger/contacts/lookup_requests.h"

#include "messaging/hvx_messenger/contacts/account_pins.h"
#include "services/goods/virtual_goods_manager.h"
#include "services/profile_service/bus_client.h"
#include "ui_service/ui_messenger/elements.h"
#include "ui_service/ui_messenger/lists/global_values.h"

namespace kmx::core {

using data::JsonWriter;

void LookupRequests::requestPin(const UiRequest& request) {
  std::vector<std::int64_t> regIds;
  for (const auto& id : request.body.get("regIds").asArray()) regIds.push_back(id.asInt64());
  const auto sendPinResult = [this, source = request.source,
                              cookie = request.body.get("cookie").asString()](
                                 const JsonArray* pins, std::optional<std::chrono::seconds>) {
    sendReply(core_.ui, "pinResult", source, [&](JsonWriter& reply) {
      reply.add("cookie", cookie).add("result", pins ? "Success" : "Failure");
      if (pins) reply.add("pins", *pins);
    });
    if (pins) core_.hvxMessenger.accountPins->update(*pins);
  };
  if (!core_.bus.requestPin(regIds, sendPinResult)) sendPinResult(nullptr, std::nullopt);
}

void LookupRequests::searchCloudDirectory(const UiRequest& request) {
  const auto& body = request.body;
  const auto sendResults = [this, source = request.source, cookie = body.get("cookie").asString()](
                               bool success, const std::string& entity) {
    sendReply(core_.ui, "cloudDirectoryResults", source, [&](JsonWriter& reply) {
      reply.add("cookie", cookie);
      if (success) try {
          const data::JsonReader results(entity);
          const auto total = results.get("total").asInt64();
          const auto users = results.get("users").asArray();
          reply.addNumber("total", total).add("users", users);
        } catch (const JsonError& error) {
          YUL_LOG(4) << owner_
                     << ": Received invalid results for Cloud Directory search: " << error.what();
          success = false;
        }
      reply.add("result", success ? "Success" : "Failure");
    });
  };
  const auto query = body.get("query").asString();
  const bool includeOthers = body.getOptionalBool("includeNonKMXUsers").value_or(false);
  if (!core_.bus.searchCloudDirectory(query, includeOthers, sendResults)) sendResults(false, "");
}

void LookupRequests::getVirtualGoodsContent(const UiRequest& request) {
  using ContentType = data::VirtualGoodsUpdates::ContentType;
  const auto cookie = request.body.get("cookie").asString();
  core_.goods.requestContent(request.source, cookie,
                             request.body.get("type").as<ContentType::type>());
}

void LookupRequests::search(const UiRequest& request) {
  const auto& body = request.body;
  const auto cookie = body.get("cookie").asString();
  search::SearchConversationResults results(
      body.getOptionalBool("returnIdentifier").value_or(true));
  search::SearchProvider(core_.searches)
      .search(body.get("text").asString(), body.getOptionalUint32("suggestedMaxResults"), results);
  sendReply(core_.ui, "searchResult", request.source, [&](JsonWriter& reply) {
    auto elements = reply.add("cookie", cookie).addArray("elements");
    results.toJson(elements);
  });
}

void LookupRequests::sendAuthTokenState() {
  if (core_.authTokenState) {
    owner_.globals->publish("authTokenState");
  } else {
    YUL_LOG(4) << owner_ << ": Ignoring request to send unsupported AuthTokenState";
  }
}

}  // namespace kmx::core
