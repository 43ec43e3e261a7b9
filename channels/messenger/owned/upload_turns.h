#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace kmx::channels {

// The last edit of a thing must win, also when the picture of one before it takes long.
class UploadTurns {
 public:
  using Edit = std::function<void()>;

  // At once, or behind the upload that is under way.
  void take(const std::string& thing, Edit edit) {
    const auto upload = waiting_.find(thing);
    upload == waiting_.end() ? edit() : upload->second.push_back(std::move(edit));
  }
  // The same for one that uploads a picture first. What follows waits until that has ended.
  void takeUpload(const std::string& thing, Edit start) {
    take(thing, [this, thing, start = std::move(start)] {
      waiting_[thing];
      start();
    });
  }
  void onUploadEnded(const std::string& thing) {
    const auto upload = waiting_.extract(thing);
    if (!upload) return;
    for (auto& edit : upload.mapped()) take(thing, std::move(edit));
  }

 private:
  std::map<std::string, std::vector<Edit>> waiting_;
};

}  // namespace kmx::channels
