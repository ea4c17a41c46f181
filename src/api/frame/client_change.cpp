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

std::vector<SkippedById> NamedClients::Tell(std::vector<changes::SkippedClient> skipped) const {
  std::vector<SkippedById> told;
  for (changes::SkippedClient& client : skipped) {
    const std::int64_t id = idOf(client.Email);
    told.push_back({std::move(client), id});
  }
  return told;
}

std::vector<StillOffById> NamedClients::Tell(std::vector<changes::StillOffClient> off) const {
  std::vector<StillOffById> told;
  for (changes::StillOffClient& client : off) {
    const std::int64_t id = idOf(client.Email);
    told.push_back({std::move(client), id});
  }
  return told;
}

std::int64_t NamedClients::idOf(const std::string& email) const { return ValueIn(ids_, email).value_or(0); }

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
