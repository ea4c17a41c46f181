#include "db/share.h"

namespace db {

class Share::Turn {
 public:
  explicit Turn(Share& share) : share_(share) {
    std::unique_lock lock(share_.mutex_);
    share_.freed_.wait(lock, [this] { return share_.free_ > 0; });
    --share_.free_;
  }

  ~Turn() {
    const std::lock_guard lock(share_.mutex_);
    ++share_.free_;
    share_.freed_.notify_one();
  }

 private:
  Share& share_;
};

Result<std::int64_t> Share::Run(const std::string& sql, std::span<const Value> values, const EachRow& each) {
  const Turn turn(*this);
  return database_.Run(sql, values, each);
}

Result<void> Share::Snapshot(const std::function<Result<void>(Handle&)>& work) {
  const Turn turn(*this);
  return database_.Snapshot(work);
}

}  // namespace db
