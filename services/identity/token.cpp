#include "services/identity/token.h"

#include "runtime/log/names.h"

namespace yul::qaid {

std::ostream& operator<<(std::ostream& out, Status::type status) {
  return log::printName(out, status,
                        {{Status::Ok, "Ok"},
                         {Status::TemporaryFailure, "TemporaryFailure"},
                         {Status::PermanentFailure, "PermanentFailure"}});
}

}  // namespace yul::qaid
