#include "api/frame/client_change.h"

#include "base/maps.h"
#include "model/emails.h"
#include "store/directory/rows.h"
#include "wiring/storage.h"

namespace api {
namespace {

constexpr const char* idMeaning = "the client's number, which stays his under any name";

}  // namespace

std::span<const Field> SkippedById::Fields() {
  static const std::vector<Field> fields =
      WithMore(SkippedClient::Fields(), {Key<&SkippedById::ClientId>("id").Means(idMeaning).OmitEmpty()});
  return fields;
}

std::span<const Field> StillOffById::Fields() {
  static const std::vector<Field> fields =
      WithMore(StillOffClient::Fields(), {Key<&StillOffById::ClientId>("id").Means(idMeaning).OmitEmpty()});
  return fields;
}

NamedClients::NamedClients(const std::vector<std::string>& emails)
    : noting_([this, names = TrimmedUniqueEmails(emails)](db::Handle& handle) -> Result<void> {
        for (const auto& [email, client] : TRY(store::ClientRecordsByEmail(handle, names)))
          ids_[email] = client.Id;
        return {};
      }) {}

template <class ById, class Client>
std::vector<ById> NamedClients::withIds(const std::vector<Client>& clients) const {
  std::vector<ById> told;
  for (const Client& client : clients) told.push_back({client, ValueIn(ids_, client.Email).value_or(0)});
  return told;
}

std::vector<SkippedById> NamedClients::Tell(const std::vector<changes::SkippedClient>& skipped) const {
  return withIds<SkippedById>(skipped);
}

std::vector<StillOffById> NamedClients::Tell(const std::vector<changes::StillOffClient>& off) const {
  return withIds<StillOffById>(off);
}

std::span<const Field> ClientChange::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientChange::NodePending>("nodePending").OmitEmpty(),
      Nested<&ClientChange::StillOff>("stillOff").Means(changes::StillOffClient::Meaning).OmitEmpty()};
  return fields;
}

Answer AnswerFor(const Services& panel, const std::string& email, bool isNodePending) {
  ClientChange change{.NodePending = isNodePending};
  for (auto& off : changes::FindStillOff(panel.Storage.Database, {email}, panel.Now())) {
    const auto client = store::GetRecordByEmail(panel.Storage.Database, off.Email);
    change.StillOff.push_back({std::move(off), client ? client->Id : 0});
  }
  if (!change.NodePending && change.StillOff.empty()) return Nothing();
  return change;
}

}  // namespace api
