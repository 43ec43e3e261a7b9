#include "groups/media/transfers/connection.h"

namespace kgx::corvina {

Connection::Connection(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

}  // namespace kgx::corvina
