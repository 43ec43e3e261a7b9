#pragma once

#include <fstream>
#include <random>

#include "protocol/chats/file_transfer.h"
#include "runtime/text/files.h"
#include "testing/protection_story.h"

namespace testing_support {

// A story in which Ann sends files to Bob. Transfers are named by their id on the phone at hand.
struct TransferStory : ProtectionStory {
  using Path = std::filesystem::path;
  using Blob = yul::yul_im::FileTransferBlob;
  static constexpr std::size_t chunk = 15360;
  static constexpr std::uint32_t cloudClient = plainClient | 0x400;

  static std::string noise(std::size_t size) {
    std::mt19937 random(size);
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
  }
  Path fileWith(const std::string& name, const std::string& bytes) const {
    std::ofstream(folder / name, std::ios::binary) << bytes;
    return folder / name;
  }
  static std::string bytesOf(const std::string& path) {
    std::string bytes;
    return yul::string::readFile(path, bytes) ? bytes : "no file at " + path;
  }
  static Texts namesIn(const Path& directory) {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(directory)) {
      names.insert(entry.path().filename());
    }
    return {names.begin(), names.end()};
  }
  static Texts staged(Phone& phone) {
    phone.settle();
    return namesIn(phone.home() / "kmxcore/fileTransfer");
  }

  // Ann's, with these others.
  void startConference(const std::vector<server::Account>& others) {
    chat = "kmxpim://conversation/k1";
    std::string invitees;
    for (const auto& other : others) {
      invitees += fill(R"($ {"pin":"$"})", Raw{invitees.empty() ? "" : ","}, other.pin);
    }
    ann.say(R"({"startConference":{"conversationUri":"$","invitees":[$]}})", chat, Raw{invitees});
  }

  // Answer the id. `more` is further members of the request.
  std::string send(const Path& path, const std::string& more = {},
                   const char* list = "fileTransfer") {
    ann.say(R"({"fileTransferSend":{"path":"$","description":"see this","to":["$"]$}})", path, chat,
            Raw{more.empty() ? "" : ',' + more});
    return added(ann, list)["id"];
  }
  std::string sendPicture(const Path& path, const std::string& more = {}) {
    return send(path, more, "picture");
  }
  static Json added(Phone& phone, const char* list = "fileTransfer") {
    return phone.sees(R"({"listAdd":{"type":"$"}})", list)["elements"].at(0);
  }
  static void accept(Phone& phone, const std::string& id, const Path& path) {
    phone.say(R"({"fileTransferAccept":{"id":"$","path":"$"}})", id, path);
  }
  static void ask(Phone& phone, const char* request, const std::string& id) {
    phone.say(R"({"$":{"id":"$"}})", request, id);
  }
  static Json becomes(Phone& phone, const std::string& id, const char* status) {
    return phone.seesIn("fileTransfer", R"({"id":"$","status":"$"})", id, status);
  }
  static void fails(Phone& phone, const std::string& id, const char* reason) {
    EXPECT_EQ(becomes(phone, id, "Aborted")["abortReason"], reason) << phone.displayName;
  }
  static void pictureFails(Phone& phone, const std::string& id, const char* reason) {
    phone.seesIn("picture", R"({"id":"$","mostRecentError":"$"})", id, reason);
  }
  // The phone accepts the next offer; answers what it gets.
  std::string fetch(Phone& phone) {
    const std::string id = added(phone)["id"];
    const Path path = folder / (phone.displayName + id);
    accept(phone, id, path);
    becomes(phone, id, "Done");
    return bytesOf(path);
  }

  // What Ann would never say, with nothing optional.
  static std::unique_ptr<Blob> blob(Blob::Type::type type, std::int32_t fileId,
                                    std::int32_t size = 0, const char* contentType = "a/b") {
    return std::unique_ptr<Blob>(
        new Blob(contentType, size, fileId, 0, type, {}, {}, {}, {}, nullptr, {}, {}, {}, {}));
  }
  static std::unique_ptr<Blob> chunkOf(std::int32_t fileId, int sequence, int count,
                                       const std::string& bytes) {
    auto one = blob(Blob::Type::Chunk, fileId);
    one->blobId = sequence << 16 | count;
    one->fileSlice = std::make_unique<yul::yul_im::FileSlice>(bytes, 0, bytes.size());
    return one;
  }
  void toBob(const std::unique_ptr<Blob>& message) { forge(ann, bob, *message, plainClient); }

  static auto isBlob(const Phone& from, Blob::Type::type type) {
    return [pin = from.pin, type](const server::Packet& packet) {
      return packet.from == pin && carries(packet, Type::FileTransferBlob) &&
             messageIn<Blob>(packet)->type == type;
    };
  }
  std::unique_ptr<Blob> awaitBlob(const Phone& from, Blob::Type::type type, std::size_t nth = 1) {
    return messageIn<Blob>(server.awaitPacket(isBlob(from, type), nth));
  }

  const TempDir folder;
  std::string chat;  // Ann's
};

}  // namespace testing_support
