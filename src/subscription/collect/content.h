// What a subscription holds, collected once and in its final order. The writers of the three formats only
// turn it into text:
//
//   for (const Entry& entry : content.Entries)
//     for (const Endpoint& endpoint : entry.Endpoints)
//       write(entry, endpoint, content.Names.EndpointRemark(entry, endpoint, entry.Inbound->Network));
//
// A plain value that belongs to one request. Tests of a writer may fill it by hand.
#pragma once

#include "model/clients/service.h"
#include "subscription/collect/names.h"

namespace subscription {

// A share link of another server: a client's external link, or one line of its external subscription.
struct ExternalLink {
  std::string Link;  // trimmed, but otherwise as it came: untrusted, and still under its own name
  std::string Name;  // the name to show; may be empty
  std::string Email;  // of the client that it belongs to
};

// A placeholder entry that leads nowhere and whose name tells the state of the subscription. It goes in front
// of the other entries. These stay when the client has run out, so that they work as soon as he has paid.
struct InfoEntry {
  enum Kind {
    None,
    Info,  // left out if there are no other entries
    Expired,
    Depleted,
    Unserved,  // switched off, or without a server
  };

  // Whether it is written, if this many other entries follow.
  bool Leads(std::size_t others) const { return Is == Info ? others > 0 : Is != None; }

  Kind Is = None;
  std::string Name;
};

struct Content {
  bool Exists = false;  // the subscription has an enabled inbound or an external link

  // In the order of the inbounds' sort index and id, then of the clients' ids. If hosts come first, there is
  // one entry for each client and host, in the order of the hosts, and those without a host follow.
  std::vector<Entry> Entries;
  std::vector<ExternalLink> External;  // they follow the entries
  InfoEntry Info;
  subscription::Names Names;

  // External links that apps may have are missing, as their source has not been read yet. An app that got
  // this content would delete them.
  bool IsPartial = false;

  bool HasHiddenClient = false;  // a client's host rules leave it nothing on some inbound
  bool HasInactiveLink = false;  // an external link is withheld because its client is disabled or expired

  // The sum over the subscription's clients. Only Up, Down, Total, ExpiryTime, ResetDay, Enable and
  // EndedBy are set.
  ClientTraffic Traffic;
  UnixMs LastOnline = 0;
  std::string Userinfo;  // the value of the header "Subscription-Userinfo"

  // How its clients are served. Only known for a Reader, and if there may be an info entry.
  ClientService Service;
  std::vector<std::string> HinderedServers;  // the names of those that don't work, if others do

  Client Owner;  // the first client with the subscription id
  TimeZone Zone;  // in which the clients' days begin
  std::string PublicHost;  // the request's host, unless clients can't reach that and a domain is configured
};

}  // namespace subscription
