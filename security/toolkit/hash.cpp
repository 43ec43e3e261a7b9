/*
 * Defines the software provider's entry tables with empty braces, so each holds its type's
 * defaults without run-time initialization.
 */
#include "security/toolkit/register.h"

namespace qe::software {

constinit const HashEntries sha1{}, sha224{}, sha256{}, sha384{}, sha512{};
constinit const HmacEntries hmacSha256{}, hmacSha512{};
constinit const KdfEntries kdf{};
constinit const RngEntries ansiRng{}, fips140AnsiRng{};
constinit const AesEntries aes{};
constinit const ModeEntries ccm{}, ccmStar{};

}  // namespace qe::software
