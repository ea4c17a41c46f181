/*
 * Recognizes text commands and carries them out. IsCommand checks prefix, name, channel and
 * author; Answer looks the name up again in the same table and runs one method of a Command that
 * lives for that call. Answer doesn't repeat the checks of channel and author, so call it for
 * messages that IsCommand has accepted. The methods gather data from the store and the monitor and
 * reply through DiscordService; a reply that can't be sent ends as a warning in the log.
 */
#include "notify/discord/commands.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "notify/figures.h"
#include "store/traffic/calendars.h"
#include "store/traffic/rows.h"
#include "store/views/bots.h"
#include "store/views/overview.h"

namespace notify {
namespace {

// What Discord takes in one message.
constexpr std::size_t mostFieldsInEmbed = 25;
// Ten embeds of 25 fields, so embedsOf never makes more than ten cards of one group.
constexpr std::size_t mostFields = 250;
// Counted in UTF-16 units over all embeds of a message together, not for each card.
constexpr std::size_t mostUnits = 6000;

// "inbounds" for "!Inbounds all".
std::string commandNameOf(const std::vector<std::string_view>& words) {
  // Strips all leading "!" and "/", so "!!status" works too. For a word of nothing else, the
  // search returns npos and the whole name is erased; the empty name matches no command.
  std::string name = words.empty() ? "" : LowerAscii(words.front());
  return name.erase(0, name.find_first_not_of("!/"));
}

// All that usageCard needs about one client, read beforehand by findUsage, so that an error there
// gets an answer of its own instead of half a card.
struct ClientUsage {
  ClientTraffic Client;
  ClientService Service;
  std::vector<store::InboundOverview> Inbounds;  // on which the client is
};

// Ignores the case of the email. Returns nullopt if there is no such client.
Result<std::optional<ClientUsage>> findUsage(const DiscordSources& panel, std::string_view email) {
  const std::string wanted = LowerUnicode(email);
  for (ClientTraffic& row : TRY(store::GetAllClientTraffics(panel.Database, panel.Now()))) {
    if (LowerUnicode(row.Email) != wanted) continue;
    const auto details = TRY(store::GetCardDetails(panel.Database, {row.Email}));
    if (details.empty()) break;  // the traffic of a client who was deleted
    // This moves the row away, so the lines below take the email from `usage` and no longer from
    // `row`.
    ClientUsage usage{.Client = std::move(row), .Inbounds = TRY(store::GetInboundOverviews(panel.Database))};
    usage.Service = TRY(panel.Hindrances.ServicesOf({usage.Client.Email}))[usage.Client.Email];
    const std::vector<std::int64_t>& ids = details.begin()->second.InboundIds;
    // Keeps the inbounds that the client is on. The binary search needs the ids in ascending
    // order; in any other order it could miss some and drop their inbounds.
    std::erase_if(usage.Inbounds, [&](const auto& one) { return !std::ranges::binary_search(ids, one.Id); });
    return usage;
  }
  return std::nullopt;
}

// Splits fields among messages, so that none has more than Discord takes. `base` is the length of the texts
// around them, which each message repeats.
std::vector<std::vector<EmbedField>> splitAmongMessages(const std::vector<EmbedField>& fields,
                                                        std::size_t base) {
  // Fills groups greedily and keeps the order of the fields. With a base of 200 and fields of 1200
  // units each, four fields make 5000; the fifth would make 6200, so it opens a new group, which
  // starts at 200 again. Without fields there is no group, and thus no message.
  std::vector<std::vector<EmbedField>> groups;
  std::size_t size = 0;
  for (const EmbedField& field : fields) {
    const std::size_t length = CountUnits(field.Name) + CountUnits(field.Value);
    // The check for no groups must come first, because back() needs one. A new group takes its
    // first field whatever its length, so no field is lost and no group is empty.
    if (groups.empty() || groups.back().size() == mostFields || size + length > mostUnits) {
      groups.emplace_back();
      size = base;
    }
    groups.back().push_back(field);
    size += length;
  }
  return groups;
}

// One command under way.
class Command {
 public:
  Command(const Context& context, const DiscordSources& panel, std::vector<std::string_view> words)
      : context_(context), panel_(panel), text_(panel.Discord.Texts()), words_(std::move(words)) {}

  void Help() {
    Embed card = panel_.Discord.NewEmbed(text_, text_("discord.commands.helpTitle"), Color::Blue);
    card.Description = text_("discord.commands.helpDescription");
    card.Fields = {{"!status", text_("discord.commands.helpStatus")},
                   {"!report", text_("discord.commands.helpReport")},
                   {"!backup", text_("discord.commands.helpBackup")},
                   {"!usage <email>", text_("discord.commands.helpUsage")},
                   {"!inbounds", text_("discord.commands.helpInbounds")},
                   {"!restart", text_("discord.commands.helpRestart")},
                   {"!help", text_("discord.commands.helpHelp")}};
    say(std::move(card));
  }

  void Status() {
    const host::Status status = panel_.Monitor.CurrentStatus();
    Embed card = panel_.Discord.NewEmbed(text_, text_("discord.commands.statusTitle"), Color::Green);
    card.Description = text_("discord.commands.statusDescription", {{"Host", HostName("korvo")}});
    const auto add = [&](const char* name, const std::string& value) {
      card.Fields.push_back(CleanField(text_(name), value, true));
    };
    AddFigures(card, status, text_);
    add("pages.index.historyTitleOnline", std::to_string(CountOnlineClients(panel_.Xray)));
    add("pages.index.historyTabConnections", FormatConnections(status));
    add("pages.index.sent", FormatAmount(status.NetTraffic.Sent));
    add("pages.index.received", FormatAmount(status.NetTraffic.Recv));
    say(std::move(card));
  }

  void Report() { note(SendReport(context_, panel_)); }

  void Backup() {
    Embed card = panel_.Discord.NewEmbed(text_, text_("discord.commands.backupTitle"), Color::Blue);
    // Repeats the card's own timestamp in the text, so that both show the same moment.
    card.Description = text_("discord.commands.backupDescription", {{"Time", card.Timestamp}});
    note(SendBackup(context_, panel_, {.Embeds = {std::move(card)}}));
  }

  void Usage() {
    // Words after the email are ignored.
    if (words_.size() < 2) return say(text_("discord.commands.usageHint"));
    // The result has two layers: an error means that reading failed, an empty optional inside a
    // success that the client wasn't found. Each gets a different answer.
    const auto found = findUsage(panel_, words_[1]);
    if (!found) return cantRead(found.error());
    if (!*found) return say(text_("discord.commands.clientNotFound", {{"Email", words_[1]}}));
    say(usageCard(**found));
  }

  void Inbounds() {
    const auto inbounds = store::GetInboundOverviews(panel_.Database);
    if (!inbounds) return cantRead(inbounds.error());
    if (inbounds->empty()) return say(text_("discord.commands.noInbounds"));
    std::vector<EmbedField> fields;
    // Collects all fields before anything is sent, since the split needs their lengths.
    for (const store::InboundOverview& inbound : *inbounds)
      fields.push_back(CleanField("📍 " + NameOf(inbound), told(inbound), false));

    Embed head = panel_.Discord.NewEmbed(text_, text_("discord.commands.inboundsTitle"), Color::Blue);
    head.Description =
        text_("discord.commands.inboundsDescription", {{"Count", std::to_string(inbounds->size())}});
    // Must follow the assignment of the description, whose length varies with the count. Color and
    // timestamp don't count toward Discord's limit.
    const std::size_t base = CountUnits(head.Title) + CountUnits(head.Description) + CountUnits(head.Footer);
    for (const auto& group : splitAmongMessages(fields, base)) {
      const auto sent = panel_.Discord.SendMessage(context_, {.Embeds = embedsOf(head, group)});
      // Once the context has ended, the remaining groups are not tried. Any other failed send is
      // logged, and the loop goes on with the next group.
      if (context_.Ended()) return;
      note(sent);
    }
  }

  // Announces the restart before it begins, then reports its outcome in a second message. If the
  // announcement fails for another reason than an ended context, the core is restarted all the
  // same.
  void Restart() {
    say(text_("discord.commands.restarting"));
    if (context_.Ended()) return;  // the panel may have stopped the core for good
    const auto restarted = panel_.Xray.RestartXray(core::Force::No);
    if (restarted) say(text_("discord.commands.restartSuccess"));
    else say(text_("discord.commands.restartFailed", {{"Error", restarted.error().Text}}));
  }

 private:
  // Without a right in the channel, the bot can't say there what is wrong.
  void note(const Result<void>& sent) const {
    // A send that fails because the context has ended is expected, and stays out of the log.
    if (!sent && !context_.Ended())
      logger::Warning("Discord {} command: send failed: {}", commandNameOf(words_), sent.error().Text);
  }

  void say(std::string content) const {
    note(panel_.Discord.SendMessage(context_, {.Content = std::move(content)}));
  }
  void say(Embed card) const { note(panel_.Discord.SendMessage(context_, {.Embeds = {std::move(card)}})); }

  // Answers for a failed read in Usage as well as in Inbounds.
  void cantRead(const Error& error) const {
    say(text_("discord.commands.inboundsFailed", {{"Error", error.Text}}));
  }

  std::string expiryOf(const ClientTraffic& client) const {
    const auto calendars = store::Calendars::Read(panel_.Database, panel_.Settings, panel_.Now());
    // The sign tells the kind of value. Above zero it is a moment, shown in the panel's zone, or
    // in a default one if the calendars can't be read. Zero means no expiry. Below zero it is a
    // length of time, so the sign is dropped and the rest shown as a count with its unit.
    if (client.ExpiryTime > 0)
      return FormatTime(client.ExpiryTime, calendars ? calendars->Main().Zone() : TimeZone());
    if (client.ExpiryTime == 0) return text_("unlimited");
    const auto [count, unit] = InLargestUnit(-client.ExpiryTime);
    return fmt::format("{} {}", count, text_(unit));
  }

  // Gives one line for each hindrance, followed by the names of the client's inbounds that it
  // concerns. If it concerns none of them, the line has the reason alone. A client without
  // hindrances is shown as enabled.
  std::string statusOf(const ClientUsage& usage) const {
    std::vector<std::string> lines;
    for (const Hindrance& one : usage.Service.Hindrances) {
      std::vector<std::string> where;
      for (const store::InboundOverview& inbound : usage.Inbounds)
        if (std::ranges::count(one.Inbounds, inbound.Id)) where.push_back(NameOf(inbound));
      lines.push_back(text_("hindrance." + one.Reason) + (where.empty() ? "" : ": " + Join(where, ", ")));
    }
    return lines.empty() ? text_("enabled") : Join(lines, "\n");
  }

  // Not being served outweighs everything else, so the card is red then, even with an empty list
  // of hindrances. Orange is for a client who is served although something hinders.
  static Color colorOf(const ClientService& service) {
    if (!service.IsServed) return Color::Red;
    return service.Hindrances.empty() ? Color::Green : Color::Orange;
  }

  Embed usageCard(const ClientUsage& usage) const {
    const ClientTraffic& client = usage.Client;
    Embed card = panel_.Discord.NewEmbed(
        text_, text_("discord.commands.usageTitle", {{"Email", client.Email}}), colorOf(usage.Service));
    std::vector<std::string> inbounds;
    for (const store::InboundOverview& inbound : usage.Inbounds)
      inbounds.push_back(text_("discord.commands.usageDescription",
                               {{"Remark", NameOf(inbound)}, {"Port", std::to_string(inbound.Port)}}));
    card.Description = Join(inbounds, "\n");
    const auto add = [&](const char* name, const std::string& value) {
      card.Fields.push_back(CleanField(text_(name), value, true));
    };
    add("status", statusOf(usage));
    add("pages.index.upload", FormatAmount(client.Up));
    add("pages.index.download", FormatAmount(client.Down));
    add("discord.fields.totalUsed", FormatAmount(client.Up + client.Down));
    // A quota of zero or less means that there is none.
    add("discord.fields.quota", client.Total > 0 ? FormatAmount(client.Total) : text_("unlimited"));
    add("pages.clients.expiryTime", expiryOf(client));
    return card;
  }

  std::string told(const store::InboundOverview& inbound) const {
    return text_("discord.values.inbound", {{"Protocol", inbound.Protocol},
                                            {"Port", std::to_string(inbound.Port)},
                                            {"Clients", std::to_string(inbound.Clients)},
                                            {"Up", FormatAmount(inbound.Up)},
                                            {"Down", FormatAmount(inbound.Down)},
                                            {"State", text_(inbound.Enable ? "enabled" : "disabled")}});
  }

  // Only the first card has title, description and footer.
  static std::vector<Embed> embedsOf(const Embed& head, const std::vector<EmbedField>& fields) {
    // Cuts one group into cards of at most 25 fields: 60 fields give cards of 25, 25 and 10. The
    // later cards repeat color and timestamp, neither of which adds to the length that
    // splitAmongMessages has reckoned with.
    std::vector<Embed> cards;
    for (std::size_t i = 0; i < fields.size(); i += mostFieldsInEmbed) {
      Embed card = i == 0 ? head : Embed{.Color = head.Color, .Timestamp = head.Timestamp};
      // The minimum keeps the last part within the vector; subspan must not reach past its end.
      const auto part = std::span(fields).subspan(i, std::min(mostFieldsInEmbed, fields.size() - i));
      card.Fields.assign(part.begin(), part.end());
      cards.push_back(std::move(card));
    }
    return cards;
  }

  // The references and the views in `words_` borrow from the caller: the views point into the text
  // of the message. A Command must therefore not outlive the call of Answer that made it.
  const Context& context_;
  const DiscordSources& panel_;
  const Translator text_;
  const std::vector<std::string_view> words_;
};

// Names stand here in lower case and without prefix, because commandNameOf brings the typed word
// into that form before the search. A new command needs a row here to be recognized at all;
// "start" is a second name for the help.
constexpr std::pair<std::string_view, void (Command::*)()> commands[] = {
    {"help", &Command::Help},         {"start", &Command::Help},     {"status", &Command::Status},
    {"report", &Command::Report},     {"backup", &Command::Backup},  {"usage", &Command::Usage},
    {"inbounds", &Command::Inbounds}, {"restart", &Command::Restart}};

// Returns the command that the first word names, or null.
auto commandOf(const std::vector<std::string_view>& words) -> void (Command::*)() {
  const auto found =
      std::ranges::find(commands, commandNameOf(words), [](const auto& command) { return command.first; });
  return found == std::end(commands) ? nullptr : found->second;
}

}  // namespace

// Goes from cheap to costly: the settings are read after the text has proved to be a command, so
// ordinary chat costs no lookup.
bool DiscordCommands::IsCommand(const DiscordMessage& message) const {
  // Kept in a variable because the words are views into it.
  const std::string content = Trim(message.Content);
  if (message.FromBot || !(content.starts_with('!') || content.starts_with('/'))) return false;
  if (!commandOf(WordsOf(content))) return false;
  // A setting that can't be read counts as empty, here and for the admins below. Without a channel
  // or without admins, every message is turned down.
  const std::string channel = Trim(panel_.Settings.Get<&AllSetting::DiscordChannelId>().value_or(""));
  if (channel.empty() || message.ChannelID != channel) return false;
  const auto admins = CommaList(panel_.Settings.Get<&AllSetting::DiscordAdminIds>().value_or(""));
  return std::ranges::count(admins, message.AuthorID) > 0;
}

void DiscordCommands::Answer(const Context& context, const DiscordMessage& message) const {
  const std::vector<std::string_view> words = WordsOf(message.Content);
  // Does nothing for an unknown name. The temporary Command lives to the end of this statement,
  // and so until the method has returned.
  if (const auto run = commandOf(words)) (Command(context, panel_, words).*run)();
}

}  // namespace notify
