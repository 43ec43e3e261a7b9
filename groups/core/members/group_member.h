#pragma once

#include "groups/common/uri.h"
#include "groups/forward.h"

namespace kgx::data {

struct GroupMember {
  static constexpr char listType[] = "groupMember";
  void toJson(JsonWriter& element) const;

  Pin pin;
  utils::Uri uri;
  bool isAdmin = false;
  bool isQuestionable = false;  // may have left
};

}  // namespace kgx::data
