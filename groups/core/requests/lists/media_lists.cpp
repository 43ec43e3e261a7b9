#include "groups/core/requests/lists/lists.h"
#include "groups/media/appointments/group_calendar.h"
#include "runtime/unbuilt.h"

namespace kgx::core::lists {

bool loadAll(const ListRequest& in, std::vector<data::GroupPicture>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupPicture>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupPictureComment>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupPictureComment>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupCalendar>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupCalendar>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupEventUpcoming>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupEventUpcoming>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

std::optional<data::GroupCalendar> addAppointment(const ListRequest& in,
                                                  const JsonObject& element) {
  yul::unbuilt("kgx::core::lists::addAppointment", in, element);
}

bool changeAppointment(const ListRequest& in, const JsonObject& element) {
  yul::unbuilt("kgx::core::lists::changeAppointment", in, element);
}

bool removeAppointment(const ListRequest& in, const JsonObject& element) {
  yul::unbuilt("kgx::core::lists::removeAppointment", in, element);
}

}  // namespace kgx::core::lists
