// The walk over the inbounds and clients of one response, which turns them into entries.
#pragma once

#include "subscription/collect/content.h"
#include "subscription/collect/hosts.h"

namespace subscription {

class Walk {
 public:
  struct Options {
    subscription::Format Format = subscription::Format::Links;
    std::string Address;  // of the inbounds that have no address of their own
    bool HostsFirst = false;
  };

  // A client as it is on one inbound, with its traffic row if it has one.
  struct Member {
    ::Client Client;
    const ClientTraffic* Traffic = nullptr;
  };

  Walk(db::Handle& database, Options options) : database_(database), options_(std::move(options)) {}

  // Adds the entries of an inbound's clients. Call it in the order of the output.
  void Add(const std::shared_ptr<const InboundView>& inbound, std::vector<Member> members);

  // Moves the entries into `content`, in their final order.
  void Finish(Content& content);

 private:
  std::string addressOf(const Inbound& inbound);
  store::HostPlaces placesOf(const std::vector<Member>& members);
  std::vector<Endpoint> endpointsOf(const Hosts& hosts, const Entry& entry);

  db::Handle& database_;
  const Options options_;
  std::optional<store::NodeAddresses> nodes_;
  HostEndpoints hostEndpoints_;

  std::vector<std::shared_ptr<const InboundView>> inbounds_;
  std::vector<std::pair<Entry, const Host*>> entries_;  // with the entry's one host, if hosts come first
  bool hasHiddenClient_ = false;
};

}  // namespace subscription
