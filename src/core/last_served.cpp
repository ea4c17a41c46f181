/*
 * Writes the configuration as one line of JSON, appends a line for each live change, and later
 * rebuilds the configuration from those lines. Keep replaces the file with a new first line. Note
 * opens a file but doesn't create one, so its changes count only after a Keep. Read restores the
 * ids of the inbounds, hands the later lines in order to Replay, and finishes with the shadowsocks
 * inbounds that have no clients taken out.
 */
#include "core/last_served.h"

#include <ranges>

#include <fcntl.h>

#include "base/files/files.h"
#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/config/names.h"
#include "core/config/users.h"
#include "core/program/executable.h"

namespace core {
namespace {

// In bytes: 1 << 20 is 1,048,576, set aside behind the first line by Keep.
constexpr std::int64_t roomForChanges = 1 << 20;

// The first line of the file. All others are changes.
struct Whole {
  core::Config Config;
  RawJson Rows;  // ids of traffic rows by the clients' names
  RawJson Inbounds;  // ids of inbounds by tag

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Nested<&Whole::Config>("config"), Key<&Whole::Rows>("rows"),
                                       Key<&Whole::Inbounds>("inbounds")};
    return fields;
  }
};

// An object cannot hold a line break but between its members.
std::string lineOf(std::string json) {
  // Read splits the file at line breaks, so a single one left inside the JSON would cut the first
  // line short and make Read fail.
  std::ranges::replace_if(
      json, [](char c) { return c == '\n' || c == '\r'; }, ' ');
  return json + '\n';
}

json::object toJson(const People& rows) {
  json::object written;
  for (const auto& [name, row] : rows) written[name] = row;
  return written;
}

void addRows(People& rows, const json::object& written) {
  for (const auto& [name, row] : written) rows[name] = row.to_number<std::int64_t>();
}

// What is absent has a meaning to Replay. {"id":3,"name":"ann"} has no user, so ann has left;
// {"id":3} has no name and no inbound, so inbound 3 was removed.
std::string lineOf(const LastServed::Change& change) {
  json::object line{{"id", change.InboundID}};
  if (!change.Name.empty()) line["name"] = change.Name;
  if (change.User) line["user"] = *change.User;
  if (change.Inbound) line["inbound"] = ParseJson(ToJson(*change.Inbound).Text).value_or(nullptr);
  if (!change.Rows.empty()) line["rows"] = toJson(change.Rows);
  return CompactJson(line) + '\n';
}

// Puts the changes into a configuration.
class Replay {
 public:
  // Both arguments are changed in place and must outlive the object. Rows and inbounds are updated
  // by Add, clients only by Finish.
  Replay(Config& config, People& rows) : config_(config), rows_(rows) {}

  // The order of calls counts: a later change to the same user overwrites the earlier one. If ann
  // joins and then leaves, null is what remains for her.
  void Add(const json::object& change) {
    const std::string tag = tagOf(change);
    const std::string name(FindText(change, "name"));
    if (const json::object* rows = FindObject(change, "rows")) addRows(rows_, *rows);
    if (name.empty()) return putInbound(tag, change);
    users_[tag][name] = At(change, "user");
  }

  // Each inbound's settings are parsed and written once here, however many of its users have
  // changed. Users noted for a tag that no inbound has by now are dropped.
  void Finish() {
    for (const auto& [tag, users] : users_)
      for (InboundConfig& inbound : config_.InboundConfigs)
        if (inbound.Tag == tag) changeUsers(inbound, users);
  }

 private:
  using Users = std::map<std::string, json::value>;  // null for those who have left

  // Returns the tag that the changed inbound has in the core. Earlier versions have noted that.
  std::string tagOf(const json::object& change) const {
    // The id goes first because a change may bring a new tag. If inbound 3 is "a" and its
    // replacement is "b", this returns "a", so that putInbound takes out the old one.
    const json::value* id = FindMember(change, "id");
    for (const InboundConfig& inbound : config_.InboundConfigs)
      if (id && inbound.InboundID == id->to_number<std::int64_t>()) return inbound.Tag;
    const std::string_view added = FindText(At(change, "inbound"), "tag");
    return std::string(added.empty() ? FindText(change, "tag") : added);
  }

  void putInbound(const std::string& tag, const json::object& change) {
    std::erase_if(config_.InboundConfigs, [&](const InboundConfig& inbound) { return inbound.Tag == tag; });
    // The new inbound brings its own clients. Users noted before it would otherwise be put on top
    // of them in Finish.
    users_.erase(tag);
    const json::object* added = FindObject(change, "inbound");
    auto inbound = added ? FromJson<InboundConfig>(CompactJson(*added)) : Fail("it was removed");
    if (!inbound) return;
    // tagOf finds an inbound by this id when later lines change it again.
    if (const json::value* id = FindMember(change, "id")) inbound->InboundID = id->to_number<std::int64_t>();
    config_.InboundConfigs.push_back(*std::move(inbound));
  }

  // Clients that aren't named in the changes keep their place; those named are taken out, and
  // added at the end if they have a user object. With clients a and b, changes of a to null and of
  // b to an object leave just the new b.
  static void changeUsers(InboundConfig& inbound, const Users& changed) {
    json::object settings = ParseJsonObject(inbound.Settings.Text).value_or(json::object());
    json::array users;
    for (const json::value& user : Elements(settings, UsersKey(inbound)))
      if (!changed.contains(std::string(FindText(user, "email")))) users.push_back(user);
    for (const auto& [name, user] : changed)
      if (user.is_object()) users.push_back(user);
    settings[UsersKey(inbound)] = std::move(users);
    inbound.Settings = {CompactJson(settings)};
  }

  Config& config_;
  People& rows_;
  std::map<std::string, Users> users_;  // by tag
};

// Shadowsocks 2022 lets everybody in who knows half of a former client's password.
bool isOpen(const InboundConfig& inbound) {
  // Settings that can't be parsed count as having no clients.
  const json::object settings = ParseJsonObject(inbound.Settings.Text).value_or(json::object());
  return inbound.Protocol == "shadowsocks" && Elements(settings, "clients").empty();
}

}  // namespace

LastServed::LastServed(const Environment& environment)
    : path_(environment.GetBinFolderPath() + "/last-served.json") {}

Result<void> LastServed::Keep(const Config& running) {
  Whole whole{.Config = running};
  std::erase_if(whole.Config.InboundConfigs, std::mem_fn(&InboundConfig::IsRelay));
  json::object inbounds;
  // An id of 0 means that the inbound has none, so nothing is written for it.
  for (const InboundConfig& inbound : whole.Config.InboundConfigs)
    if (inbound.InboundID) inbounds[inbound.Tag] = inbound.InboundID;
  whole.Rows = {CompactJson(toJson(running.Names ? running.Names->KnownNames() : People()))};
  whole.Inbounds = {CompactJson(inbounds)};
  // The line is complete before the lock is taken, so a waiting Note is held up by the disk work
  // alone.
  const std::string line = lineOf(ToJson(whole).Text);
  const LockGuard lock(mutex_);
  TRY(WriteFile(path_, line, 0600));
  // Whoever leaves must be noted on a full disk, too.
  const Descriptor file(open(path_.c_str(), O_WRONLY | O_CLOEXEC));
  // The reserved space doesn't change the file's length. After a line of 4,000 bytes the file
  // still ends at 4,000, where Note appends. If nothing can be reserved, the file is usable all
  // the same.
  if (file) std::ignore = fallocate(file.Get(), FALLOC_FL_KEEP_SIZE, std::ssize(line), roomForChanges);
  return {};
}

void LastServed::Note(std::span<const Change> changes) {
  // A line cut by a failed write is ended here, so it can't spoil the next change. The empty lines
  // that this leaves are skipped by Read.
  std::string lines = "\n";  // the one before may be cut
  for (const Change& change : changes) lines += lineOf(change);
  const LockGuard lock(mutex_);
  const Descriptor file(open(path_.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
  if (!file) return;  // no core has run yet
  if (write(file.Get(), lines.data(), lines.size()) != std::ssize(lines))
    logger::Warning("note who is served: {}", strerrordesc_np(errno));
}

Result<Config> LastServed::Read() const {
  const std::string text = TRY(ReadFile(path_));
  const std::vector<std::string> lines = Split(text, '\n');
  // The first line must be whole, or Read fails; a damaged later line costs just that change.
  Whole whole = TRY(FromJson<Whole>(lines.front()));
  People rows;
  addRows(rows, TRY(ParseJsonObject(whole.Rows.Text)));
  const json::object inbounds = TRY(ParseJsonObject(whole.Inbounds.Text));
  // The ids must be back before the replay, since tagOf compares them.
  for (InboundConfig& inbound : whole.Config.InboundConfigs)
    if (const json::value* id = inbounds.if_contains(inbound.Tag))
      inbound.InboundID = id->to_number<std::int64_t>();

  Replay replay(whole.Config, rows);
  for (const std::string& line : lines | std::views::drop(1))  // of which some may be cut or empty
    if (const auto change = ParseJsonObject(line)) replay.Add(*change);
  replay.Finish();
  // This has to follow Finish, which may have taken the last client out of an inbound.
  std::erase_if(whole.Config.InboundConfigs, isOpen);
  whole.Config.People = std::make_shared<const People>(std::move(rows));
  return std::move(whole.Config);
}

}  // namespace core
