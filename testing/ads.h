#pragma once

#include <string>

namespace testing_support {

// An ad as the ad server sends it; as it stands, the smallest that can be shown.
struct AdText {
  // One that leads to the channel C1, with an offer for those who subscribe.
  static AdText sponsored(const std::string& type, const std::string& placement);

  std::string json() const;

  std::string type = "DNAU";
  std::string placement = "p1";
  std::string members = {};  // more of them; they hold over the usual ones
  std::string panels = R"({"id":"m","actions":[{"id":"browse","url":"http://shop"}]})";
};

// A configuration document. The texts are more members of it, and of its "adSettings".
std::string adsDocument(const std::string& members = {}, const std::string& adSettings = {});

}  // namespace testing_support
