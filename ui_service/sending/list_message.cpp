/*
 * Passes the name of sendElements to yul::unbuilt and uses none of the arguments.
 */
#include "ui_service/sending/list_message.h"

#include "runtime/unbuilt.h"

namespace kmx::kmxds {

void sendElements(MessageSender&, ListMessage::type, std::string_view, std::size_t,
                  const WriteNext&, const SendArgs&) {
  yul::unbuilt("kmx::kmxds::sendElements");
}

}  // namespace kmx::kmxds
