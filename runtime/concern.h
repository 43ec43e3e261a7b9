#pragma once

// How a class that does much is divided. The owner's header lists its concerns, each an object with
// a header, sources and state of its own:
//
//   class ConversationManager {
//     const std::unique_ptr<Conferences> conferences;
//     const std::unique_ptr<PrivateChats> privateChats;
//
// Others call conversations.conferences->startConference(…). A concern reaches the rest of the core
// through core_, and its siblings through owner_:
//
//   class Conferences : public yul::Concern<ConversationManager> {
//    public:
//     using Concern::Concern;
namespace yul {

template <class Owner>
class Concern {
 public:
  Concern(Owner& owner, const typename Owner::Neighbours& core) : owner_(owner), core_(core) {}
  Concern(const Concern&) = delete;
  Concern& operator=(const Concern&) = delete;

 protected:
  ~Concern() = default;

  Owner& owner_;
  const typename Owner::Neighbours& core_;
};

}  // namespace yul
