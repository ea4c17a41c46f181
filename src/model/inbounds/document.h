// The settings of an inbound, including the entries of its clients: parsed once, changed in place, serialized
// once.
//
//   SettingsDocument settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
//   settings.ChangeClients([&](json::object& client) {
//     if (FindText(client, "email") != email) return false;
//     client["enable"] = false;
//     return true;
//   });
//   TRY(store::CommitInboundClientSettings(write, inbound, settings));
//
// Unknown fields are preserved, and an unchanged document keeps its exact bytes. Stored settings may hold
// several entries with the same email, and entries that are not objects. Not thread-safe, not even the const
// methods, which fill caches.
#pragma once

#include <functional>
#include <memory>
#include <unordered_map>

#include "model/clients/client.h"

class SettingsDocument {
 public:
  // Fails if the text is blank or not a JSON object.
  static Result<SettingsDocument> Parse(std::string text);

  // Always an object.
  const json::value& Root() const { return *root_; }

  // Returns the elements of the "clients" array; none if there is no such array.
  std::span<const json::value> Entries() const;

  // Whether there is a "clients" array, even an empty one.
  bool HasClients() const;

  // Returns the first entry with exactly this email, or null. The first call after a change builds an index;
  // further calls take constant time.
  const json::object* FindClient(std::string_view email) const;

  // Returns typed copies of all entries, in order. Fails if any of them is malformed.
  Result<std::vector<Client>> Clients() const;

  // Marks the document as changed and returns it for editing. Call it again for every edit that follows a
  // call of Text or FindClient, whose caches it clears.
  json::object& Edit();

  // Calls `change` for every entry that is an object; `change` returns whether it modified the entry. Returns
  // whether any entry was modified.
  bool ChangeClients(const std::function<bool(json::object& client)>& change);

  // Removes the entries for which `leaves` returns true, and returns their number.
  std::size_t RemoveClients(const std::function<bool(const json::object& client)>& leaves);

  // Creates the "clients" array if necessary. Doesn't check for duplicates.
  void AppendClient(json::object client);

  // Replaces this document's entries with those of `stored`.
  void KeepStoredClients(const SettingsDocument& stored);

  // Merges with `stored`, a newer text of the same settings, which becomes the base: the changes made since
  // parsing are applied on top of it. Where both sides changed the same field, this document wins. An entry
  // that this document removed stays removed; one that `stored` lacks is dropped unless this document added
  // or changed it.
  Result<void> Rebase(std::string stored);

  // Returns the text that was parsed.
  const std::string& Base() const { return base_; }

  // Returns Base() while the document is unchanged, and its serialized form after a change.
  const std::string& Text() const;

  bool IsChanged() const { return Text() != base_; }

 private:
  explicit SettingsDocument(json::object root) : root_(std::make_unique<json::value>(std::move(root))) {}

  std::string base_;
  std::unique_ptr<json::value> root_;  // a pointer, as assignment between JSON memory resources would copy
  bool isChanged_ = false;
  mutable std::optional<std::string> written_;

  mutable bool isIndexed_ = false;
  mutable std::unordered_map<std::string_view, std::size_t> byEmail_;  // the keys lie in root_
};

// Parses settings and returns their clients. An empty text fails with "inbound settings is empty\n".
Result<std::vector<Client>> ParseInboundSettingsClients(std::string_view settings);

// Returns the email of an entry, or "" if it has none.
std::string_view EmailOf(const json::object& client);
std::string_view EmailOf(const json::value& entry);
