#pragma once

#include "programs/server/services/messaging/group_files.h"
#include "runtime/text/files.h"
#include "testing/group_story.h"
#include "testing/pictures.h"

namespace testing_support {

// A story with pictures in a group's gallery.
struct PictureStory : EitherGroupStory {
  static constexpr char upload[] = "POST /pelta/FlashPutFile";
  static constexpr char download[] = "GET /pelta/FlashGetFile";

  // An upload then begins at once, as a retry, instead of after ten seconds.
  static void hurry(Phones phones) {
    for (Phone& phone : phones) {
      phone.options.settings.groups["connections.unsentRetryTimeout"] = "1";
      phone.options.settings.groups["connections.messageRetryTimer"] = "200";
    }
  }

  // A file on that phone.
  static std::string takePhoto(Phone& phone, std::uint32_t width = 700,
                               std::uint32_t height = 100) {
    const std::string file = phone.home() / fill("photo$.jpg", width);
    yul::string::writeFile(file, makeJpeg(samplePixels(width, height)), 0600);
    return file;
  }
  // Answers the picture as the phone shows it; `more` begins with a comma.
  static Json share(Phone& phone, const Group& group, const std::string& file,
                    const std::string& caption, const std::string& more = {}) {
    phone.groups.say(R"({"groupPictureShare":{"groupUri":"$","picturePath":"$","caption":"$"$}})",
                     uriOf(phone, group), file, caption, Raw{more});
    phone.groups.sees(R"({"groupPictureShareResponse":{"status":"Succeeded"}})");
    return seesPicture(phone, caption);
  }
  static Json seesPicture(Phone& phone, const std::string& caption) {
    return phone.groups.seesIn("groupPicture", R"({"caption":"$"})", caption);
  }
  // Until it is shown as changed, which its time says; answers the bytes of its full size.
  static std::string seesFullSize(Phone& phone, const Json& picture) {
    phone.groups.seesIn("groupPicture", R"({"uri":"$","timestamp":"$"})", picture["uri"],
                        picture["timestamp"].number() + 1);
    return bytesOf(picture["picturePathFullsize"]);
  }
  static std::string bytesOf(const std::string& file) {
    std::string bytes;
    EXPECT_TRUE(yul::string::readFile(file, bytes)) << file;
    return bytes;
  }
  static std::size_t filesBeside(const Json& picture) {
    const std::filesystem::path file = picture["picturePathThumbnail"].str();
    return std::ranges::distance(std::filesystem::directory_iterator(file.parent_path()));
  }

  // Until the states of the phone's stored transfers are these.
  static void awaitTransfers(Phone& phone, const std::vector<std::string>& states) {
    eventually(phone.displayName + "'s transfers", [&] {
      return rows(phone, "select State from UnsentMessages where MessageType = 'CURL'") == states;
    });
  }
};

}  // namespace testing_support
