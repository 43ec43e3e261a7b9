// Input that begins with "KMX!" is restored as a file; any other is put into a proper one first.
// What could be restored can be backed up again.
#include <cstdlib>

#include "runtime/db/transaction.h"
#include "runtime/io/async_loop.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "runtime/text/files.h"
#include "services/backup/backup_file.h"
#include "services/backup/backup_manager.h"
#include "services/backup/document.h"
#include "testing/local_user.h"

using namespace kmx::core;
using testing_support::crypto;

namespace {

struct Device : testing_support::LocalUser {
  Device() { yul::log::setThreshold(0); }

  yul::io::AsyncLoop loop;
  const std::string file = db.folder() / "b.bak";
  BackupManager manager{{loop, db, crypto(), profile, ui, [] {}},
                        DirectoryWhitelist({db.folder()})};
};

Device& theDevice() {
  static Device device;
  return device;
}

}  // namespace

// The start doesn't count towards the first input's time.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
  theDevice();
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  auto& device = theDevice();
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  if (input.starts_with("KMX!")) {
    yul::string::writeFile(device.file, input, 0600);
  } else {
    BackupFile::Writer writer(device.profile, crypto(), device.file);
    writer.write(input);
    writer.finish();
  }
  const yul::db::Transaction undone(device.db->database());
  device.manager.restore(device.file);
  device.shown.clear();

  std::string document;
  backup::writeDocument(device.db, [&](std::string_view piece) { document += piece; });
  yul::json::parser::parse(document);
  return 0;
}
