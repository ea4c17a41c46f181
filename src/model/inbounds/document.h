// The settings of an inbound, which hold its clients: parsed once, changed in place, written once.
//
//   SettingsDocument settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
//   settings.ChangeClients([&](json::object& client) {
//     if (FindText(client, "email") != email) return false;
//     client["enable"] = false;
//     return true;
//   });
//   TRY(store::CommitInboundClientSettings(write, inbound, settings));
//
// Members that nobody here knows survive, and a document that was not changed keeps its bytes. Two entries
// may have the same email, so changes go by all of them; an entry may also be no object at all. One thread at
// a time.
#pragma once

#include <functional>
#include <memory>
#include <unordered_map>

#include "model/clients/client.h"

class SettingsDocument {
 public:
  static Result<SettingsDocument> Parse(std::string text);

  const json::value& Root() const { return *root_; }  // always an object
  std::span<const json::value> Entries() const;  // the clients; none when there is no list of them
  bool HasClients() const;  // whether there is a list, be it empty

  // The first client with exactly this email. Quick however many are asked for.
  const json::object* FindClient(std::string_view email) const;

  // Typed copies of all clients, in their order. One that does not read fails the list.
  Result<std::vector<Client>> Clients() const;

  // The whole document, as changed from now on.
  json::object& Edit();

  // Hands over every client object; the call answers whether it changed it.
  bool ChangeClients(const std::function<bool(json::object& client)>& change);
  std::size_t RemoveClients(const std::function<bool(const json::object& client)>& leaves);
  void AppendClient(json::object client);

  // Takes the clients of another document in place of its own.
  void KeepStoredClients(const SettingsDocument& stored);

  // Does to another text of these settings what was done to this one since it was parsed. Where both changed
  // the same member of a client, this document wins; a client that one of them removed is gone, unless this
  // document changed it.
  Result<void> Rebase(std::string stored);

  // The text that was parsed.
  const std::string& Base() const { return base_; }
  // The same text, or the written form after a change.
  const std::string& Text() const;
  bool IsChanged() const { return Text() != base_; }

 private:
  explicit SettingsDocument(json::object root) : root_(std::make_unique<json::value>(std::move(root))) {}

  std::string base_;
  std::unique_ptr<json::value> root_;  // assigning a value of another memory would copy it
  bool isChanged_ = false;
  mutable std::optional<std::string> written_;

  mutable bool isIndexed_ = false;
  mutable std::unordered_map<std::string, std::size_t> byEmail_;
};

// The clients of a settings text alone. An empty text fails with "inbound settings is empty\n".
Result<std::vector<Client>> ParseInboundSettingsClients(std::string_view settings);

// The email of an entry, "" when it has none.
std::string_view EmailOf(const json::object& client);
std::string_view EmailOf(const json::value& entry);
