#include "messaging/hvx_messenger/presence/contact_news.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void ContactNews::receiveNotificationDataBlob(const EnvelopeIn&,
                                              const yul::yul_im::NotificationDataBlob&,
                                              const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::ContactNews::receiveNotificationDataBlob");
}

void ContactNews::receiveDisplayImageUpdate(const EnvelopeIn&,
                                            const yul::yul_im::DisplayImageUpdate&,
                                            const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::ContactNews::receiveDisplayImageUpdate");
}

void ContactNews::receiveChangeInfoBlob(const EnvelopeIn&, const yul::yul_im::ChangeInfoBlob&,
                                        const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::ContactNews::receiveChangeInfoBlob");
}

void ContactNews::receiveLike(const EnvelopeIn&, const yul::yul_im::Like&,
                              const data::ContactWithPin&) {
  yul::unbuilt("kmx::core::ContactNews::receiveLike");
}

}  // namespace kmx::core
