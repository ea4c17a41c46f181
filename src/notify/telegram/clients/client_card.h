// A client as lines of text. The buttons below them are those of client_screens.h.
//
//   const CardFacts facts = LoadCardFacts(tools, clients);
//   for (const ClientTraffic& client : clients) text += ClientCard(tools.Texts, facts, client);
#pragma once

#include <unordered_set>

#include "model/traffic/client.h"
#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// What cards tell beside the traffic rows, for any number of clients.
struct CardFacts {
  struct Client {
    bool IsEnabled = false;
    std::string Inbounds;  // their names
    ClientService Service;
  };
  std::unordered_map<std::string, Client> Clients;  // by email
  std::unordered_map<std::int64_t, std::string> Remarks;  // by inbound id
  std::unordered_set<std::string> Online;  // emails
  UnixMs Now = 0;
};

// What can't be read is missing on the cards, and goes to the log.
CardFacts LoadCardFacts(const Basics& basics, const std::vector<ClientTraffic>& clients);

// Adds what cards tell of more clients. Where they come group by group, begin with LoadCardFacts for none.
void AddCardFacts(const Basics& basics, const std::vector<ClientTraffic>& clients, CardFacts& facts);

// The lines below the client's email and inbounds. What keeps him from being served as he should be stands in
// place of Enabled and Active.
struct CardLines {
  bool Advice = false;  // tells the client himself what he can do, as his page does
  bool Enabled = true;  // by the operator
  bool Online = true;
  bool Active = true;  // enabled, and within quota and expiry
  bool Expiry = true;
  bool Traffic = true;
  bool Refreshed = false;  // the current time
};

// Ends with a line break.
Html ClientCard(const Texts& texts, const CardFacts& facts, const ClientTraffic& client,
                const CardLines& lines = {});

// The line that tells on which inbounds a client is.
Html InboundsLine(const Texts& texts, const std::string& names);

// Returns the remarks of the inbounds, and "#7" for one without.
std::string DescribeInbounds(const std::unordered_map<std::int64_t, std::string>& remarks,
                             const std::vector<std::int64_t>& ids);

}  // namespace notify::telegram
