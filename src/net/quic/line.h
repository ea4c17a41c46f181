// A first-in first-out queue of objects that stand in it at most once. Each operation takes constant time and
// allocates nothing. An object must leave before it is destroyed. Internal to net/quic.
#pragma once

#include <boost/intrusive/list.hpp>

namespace net::quic {

// An object has one such member for each line that it can stand in.
using LinePlace = boost::intrusive::list_member_hook<>;

template <class Item, LinePlace Item::*place>
class Line {
 public:
  // An item that stands in the line already keeps its place.
  void Join(Item& item) {
    if (!(item.*place).is_linked()) items_.push_back(item);
  }

  void Leave(Item& item) {
    if ((item.*place).is_linked()) items_.erase(items_.iterator_to(item));
  }

  // Null if the line is empty.
  Item* First() { return items_.empty() ? nullptr : &items_.front(); }

  // Like First, but the item leaves.
  Item* Take() {
    Item* const first = First();
    if (first) items_.pop_front();
    return first;
  }

  std::size_t Size() const { return items_.size(); }

 private:
  boost::intrusive::list<Item, boost::intrusive::member_hook<Item, LinePlace, place>> items_;
};

}  // namespace net::quic
