#pragma once

#include "store/record.h"
#include "store/sql.h"

namespace kmx::data {

// Which requests the servers still have to get, across restarts.
class ServerRequestsState {
 public:
  class Flag {
   public:
    Flag(MasterDb& db, db::Sql column) : db_(db), column_(column) {}
    Flag(const Flag&) = delete;
    Flag& operator=(const Flag&) = delete;

    // The flag as it is when a request leaves; the answer clears it unless it was set again
    // meanwhile.
    class Copy {
     public:
      explicit Copy(Flag& flag) : flag_(&flag), generation_(flag.generation_) {}
      void clear() {
        if (flag_->generation_ == generation_) flag_->setDirty(false);
      }

     private:
      Flag* flag_;
      std::uint64_t generation_;
    };

    bool dirty() const { return dirty_; }
    std::uint64_t generation() const { return generation_; }  // times that it was set
    void setDirty(bool dirty);

   private:
    friend class ServerRequestsState;
    MasterDb& db_;
    const db::Sql column_;
    bool dirty_ = false;
    std::uint64_t generation_ = 0;
  };

  explicit ServerRequestsState(MasterDb& db);

  Flag policy;
  Flag vanityPin;
  Flag blockedUsersList;
  Flag blockUser;
  Flag orgInfo;
};

}  // namespace kmx::data
