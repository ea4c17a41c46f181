#include "net/wireguard/sessions.h"

namespace net::wireguard {

Index::Index(IndexTable& table, Peer& peer, Random& random) : table_(&table) {
  do number_ = random.Pick(Use::Index, {0, UINT32_MAX});
  while (!table.try_emplace(number_, &peer).second);
}

Index::~Index() {
  if (table_) table_->erase(number_);
}

Session* Sessions::Find(std::uint32_t index) const {
  for (Session* session : {current_.get(), unconfirmed_.get(), previous_.get()})
    if (session && session->Own.Number() == index) return session;
  return nullptr;
}

void Sessions::Add(std::unique_ptr<Session> session) {
  if (session->Role == Role::Responder) {
    unconfirmed_ = std::move(session);
    previous_.reset();
    return;
  }
  // When two handshakes cross, the peer is about to send with the unconfirmed session.
  previous_ = std::move(unconfirmed_ ? unconfirmed_ : current_);
  current_ = std::move(session);
}

bool Sessions::Confirm(const Session& session) {
  if (&session != unconfirmed_.get()) return false;
  previous_ = std::exchange(current_, std::move(unconfirmed_));
  return true;
}

}  // namespace net::wireguard
