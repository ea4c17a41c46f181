// The settings of an inbound, which hold its clients: parsed once, changed in place, written once.
//
//   SettingsDocument document = TRY(SettingsDocument::Parse(inbound.Settings.Text));
//   if (json::object* client = document.EditClient(email)) (*client)["enable"] = false;
//   inbound.Settings.Text = document.Text();
//
// Members that nobody here knows survive, and a document that was not changed keeps its bytes.
#pragma once

#include <unordered_map>

#include "model/client.h"

class SettingsDocument {
 public:
  static Result<SettingsDocument> Parse(std::string text);

  const json::object& Root() const { return root_; }
  json::object& Edit();  // the whole document, as changed from now on

  std::size_t ClientCount() const;
  const json::object* FindClient(std::string_view email) const;  // compared exactly
  json::object* EditClient(std::string_view email);
  void AppendClient(json::object client);
  bool RemoveClient(std::string_view email);

  // Typed copies of all clients, in their order. A client that does not read fails the list.
  Result<std::vector<Client>> Clients() const;

  // The text it was read from, or the written form after a change.
  const std::string& Text() const;

 private:
  std::string original_;
  json::object root_;
  bool changed_ = false;
  mutable std::string written_;
  std::unordered_map<std::string, std::size_t> byEmail_;
};

// The clients of a settings text alone.
Result<std::vector<Client>> ParseInboundSettingsClients(std::string_view settings);
