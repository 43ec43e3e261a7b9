#include "services/routing/zdrs_client.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

ZdrsClient::ZdrsClient(const data::Profile& profile, yul::http::Multi& http,
                       marlow::QaidClient& tokens, Options options)
    : profile_(profile), http_(http), tokens_(tokens), options_(std::move(options)) {}

bool ZdrsClient::reportLocation(const ZdrsLocation&, OnDone) {
  yul::unbuilt("kmx::core::ZdrsClient::reportLocation", profile_, http_, tokens_,
               isPokeOutstanding_);
}

void ZdrsClient::poke(const std::string&, OnDone) { yul::unbuilt("kmx::core::ZdrsClient::poke"); }

void ZdrsClient::ack(const std::string&, bool, OnDone) {
  yul::unbuilt("kmx::core::ZdrsClient::ack");
}

}  // namespace kmx::core
