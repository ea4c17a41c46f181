/*
 * Turns an inline query into a page of results, and the message that a chosen result sends into a
 * screen. AnswerSearch parses the query, lets find pick the list to search, and gives each result
 * a marker such as "inb:7" as its text. TakeMarker later receives that text as an ordinary message
 * and splits it again, so nothing is remembered between the two, and a kind that a finder writes
 * must be one that split knows. Paging works likewise: the offset of the next page goes out with
 * the answer and comes back in the next query. Where the inline mode is off, the search buttons
 * lead to a help screen instead.
 */
#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "model/clients/emails_of.h"
#include "notify/figures.h"
#include "notify/telegram/chat/limits.h"
#include "notify/telegram/clients/client_screens.h"
#include "notify/telegram/inbounds/inbounds.h"
#include "store/views/client_search.h"
#include "store/views/overview.h"

namespace notify::telegram {
namespace {

// The product is 2,592,000,000, which a 32-bit int can't hold, so the first factor already has the
// type of the result.
constexpr UnixMs month = UnixMs{30} * 86'400'000;

// ---- queries

struct Search {
  enum { Inbounds, InboundsForNewClient, Clients } For = Inbounds;
  std::string Inbound;  // a number, or "" for all
  std::string Text;
};

bool startsWith(std::string_view text, std::string_view word) {
  // substr stops at the end of the text, so a text shorter than the word is compared whole and
  // doesn't match.
  return EqualIgnoringCase(text.substr(0, word.size()), word);
}

// "cl 12 anna" gives Inbound "12" and Text "anna", while "cl anna" gives only the text, as its
// first word is no number. "cl 12" has nothing left to search for and so stands for the clients of
// inbound 12.
Search parse(const std::string& query) {
  const std::string text = AsMeant(query);
  if (startsWith(text, "add")) return {.For = Search::InboundsForNewClient, .Text = Trim(text.substr(3))};
  if (!startsWith(text, "cl")) return {.Text = text};
  Search search{.For = Search::Clients, .Text = Trim(text.substr(2))};
  // Without a space find returns npos, and the first word is the whole text.
  const std::string first = search.Text.substr(0, search.Text.find(' '));
  if (!ParseInteger(first)) return search;
  search.Text = Trim(search.Text.substr(first.size()));
  search.Inbound = first;
  return search;
}

// ---- results

// One page of a list.
struct Found {
  std::vector<InlineResult> Results;
  std::int64_t Next = 0;  // where the next page begins; 0 if there is none
};

InlineResult makeResult(const std::string& marker, std::string title, std::string description) {
  // A marker that reaches the limit is replaced by a digest, which is the same each time for the
  // same marker. Nobody has to turn the id back into a client or an inbound, since the whole
  // marker travels in Text.
  return {.Id = marker.size() < LongestResultId ? marker : "h:" + HexEncode(Sha256(marker).substr(0, 16)),
          .Title = std::move(title),
          .Description = std::move(description),
          .Text = marker};
}

// Reads all inbounds for each page and filters them here. The offset counts matches, not rows, so
// a page turn is right only with the same text. An empty text is contained in everything and lists
// all inbounds.
Result<Found> findInbounds(const Tools& tools, const std::string& text, const char* kind,
                           std::int64_t offset) {
  const auto inbounds = TRY(store::GetInboundOverviews(tools.Database));
  const std::string wanted = LowerUnicode(text);
  Found found;
  std::int64_t matches = 0;
  for (const store::InboundOverview& inbound : inbounds) {
    const std::string title = NameOf(inbound);
    // The protocol and the port stand side by side, so "vless 443" matches as well as a part of
    // the name.
    const std::string all = LowerUnicode(fmt::format("{} {} {}", title, inbound.Protocol, inbound.Port));
    // The counter moves only for an inbound that matches, because || doesn't evaluate it
    // otherwise. With offset 50 the matches 0 to 49 are passed over.
    if (!all.contains(wanted) || matches++ < offset) continue;
    // Reached only by a match that no longer fits. A last page that is exactly full therefore
    // leaves Next at 0 and promises no empty page.
    if (std::ssize(found.Results) == MostResults) {
      found.Next = offset + MostResults;
      break;
    }
    found.Results.push_back(makeResult(
        fmt::format("{}:{}", kind, inbound.Id), title,
        fmt::format("#{} · {} · {} · 🚦 {}\n👥 {}", inbound.Id, inbound.Protocol, inbound.Enable ? "✅" : "❌",
                    FormatAmount(inbound.Up + inbound.Down), inbound.Clients)));
  }
  return found;
}

std::string timeLeft(const Texts& texts, UnixMs expiry, UnixMs now) {
  if (expiry == 0) return texts.Plain("tgbot.unlimited");
  // A positive expiry is a point in time. A negative one is a duration that begins with the first
  // use, so its size is the time left, whatever the clock says.
  const UnixMs left = expiry < 0 ? -expiry : expiry - now;
  if (left <= 0) return texts.Plain("tgbot.inline.expired");
  // Months are for fixed dates only: 75 days ahead give 75 / 30 = 2 months. A duration from the
  // first use keeps the unit of InLargestUnit.
  const auto [count, unit] =
      expiry > 0 && left >= month ? std::pair(left / month, "tgbot.months") : InLargestUnit(left);
  const std::string time = fmt::format("{} {}", count, texts.Plain(unit));
  return expiry < 0 ? fmt::format("{} ({})", time, texts.Plain("tgbot.inline.fromFirstUse")) : time;
}

std::string describeService(const Texts& texts, const ClientService& service) {
  // Only the first hindrance is named, to keep the result short. The sign tells whether the client
  // is served in spite of it.
  if (service.Hindrances.empty()) return "✅";
  return fmt::format("{} {}", service.IsServed ? "⚠️" : "⛔",
                     texts.Plain("hindrance." + service.Hindrances.front().Reason));
}

std::string describeFound(const Texts& texts, const store::FoundClient& client, const ClientService& service,
                          UnixMs now) {
  std::string text = describeService(texts, service);
  if (!client.Remark.empty()) text += " · " + client.Remark;
  text += fmt::format("\n🚦 {} / ", FormatAmount(client.Used));
  // A total below 1 means no limit, and this branch also keeps zero out of the division. The
  // percentage is cut, not rounded: 2 of 3 give 66%. It passes 100 if more was used than allowed.
  if (client.Total < 1) text += texts.Plain("tgbot.unlimited");
  else
    text += fmt::format("{} · {}%", FormatAmount(client.Total),
                        static_cast<std::int64_t>(100.0 * double(client.Used) / double(client.Total)));
  return text + "\n📅 " + timeLeft(texts, client.ExpiryTime, now);
}

Result<Found> findClients(const Tools& tools, const Search& search, std::int64_t offset) {
  const UnixMs now = tools.Now();
  const auto inbound = ParseInteger(search.Inbound);
  // The number must print back as it was typed. "007", if read as 7, finds nothing rather than the
  // clients of inbound 7.
  if (inbound && std::to_string(*inbound) != search.Inbound) return Found();
  // Asks for one client more than a page holds. If it arrives there is a next page, and no
  // separate count is needed.
  auto clients = TRY(store::SearchClients(
      tools.Database, {.Text = search.Text, .InboundId = inbound, .Offset = offset, .Most = MostResults + 1},
      now));
  Found found;
  if (std::ssize(clients) > MostResults) {
    // The extra client goes before the services are looked up, as it belongs to the next page.
    clients.pop_back();
    found.Next = offset + MostResults;
  }
  // One call for the whole page instead of one for each client.
  auto services = TRY(tools.Hindrances.ServicesOf(EmailsOf(clients)));
  for (const store::FoundClient& client : clients)
    found.Results.push_back(makeResult("cl:" + client.Email, client.Email,
                                       describeFound(tools.Texts, client, services[client.Email], now)));
  return found;
}

Result<Found> find(const Tools& tools, const Search& search, std::int64_t offset) {
  switch (search.For) {
    case Search::Clients: return findClients(tools, search, offset);
    case Search::InboundsForNewClient: return findInbounds(tools, search.Text, "add", offset);
    case Search::Inbounds: return findInbounds(tools, search.Text, "inb", offset);
  }
  std::unreachable();
}

// ---- screens

void showInboundClients(const Tools& tools, const Recipient& chat, std::int64_t id) {
  // Looked up afresh, since the inbound may have been deleted after the result or button that
  // leads here was made.
  const auto inbound = FindInbound(tools, id);
  if (!inbound) return Tell(tools, chat, "tgbot.answers.getInboundsFailed");
  tools.Screens.Show(
      chat,
      {.Kind = ScreenKind::Clients,
       .Text = DescribeInbound(tools.Texts, *inbound) +
               tools.Texts("tgbot.messages.clientsCount", {{"Count", std::to_string(inbound->Clients)}}),
       .Rows = {SearchRow(tools, fmt::format("cl {}", id), "tgbot.buttons.searchClients")}});
}

void showAllClients(const Tools& tools, const Recipient& chat) {
  const auto count = store::CountClients(tools.Database);
  // A failed count is logged and shown as 0, so that the search button remains within reach.
  logger::WarnIfFailed(count, "Cannot count clients for the browser");
  tools.Screens.Show(chat, {.Kind = ScreenKind::Clients,
                            .Text = tools.Texts("tgbot.messages.clientsCount",
                                                {{"Count", std::to_string(count.value_or(0))}}) +
                                    tools.Texts("tgbot.messages.inlineHint"),
                            .Rows = {SearchRow(tools, "cl", "tgbot.buttons.searchClients")}});
}

void showHelp(const Tools& tools, const Recipient& chat) {
  tools.Screens.Show(chat, {.Kind = ScreenKind::Commands,
                            .Text = tools.Texts("tgbot.inline.offTitle") + Html("\r\n\r\n") +
                                    tools.Texts("tgbot.inline.offBody"),
                            .Rows = {{tools.Texts.MakeButton("tgbot.inline.recheck", "inline_recheck")}}});
}

// The operator may have turned the inline mode on meanwhile.
void recheck(const Tools& tools, const Recipient& chat) {
  tools.Screens.ResolveArt();
  if (tools.Screens.SupportsInline()) ShowInbounds(tools, chat);
  else showHelp(tools, chat);
}

// ---- markers

struct Marker {
  std::string_view Kind;  // "" if the text is none
  std::string Value;
};

// Needs at least one character after the colon, so "inb:" is no marker. Only the first colon
// separates: "cl:a:b" has the value "a:b". Kind points to a literal and stays valid without the
// text, while Value is a copy.
Marker split(const std::string& text) {
  for (const std::string_view kind : {"inb", "add", "cl", "none"})
    if (text.size() > kind.size() + 1 && text.starts_with(kind) && text[kind.size()] == ':')
      return {kind, text.substr(kind.size() + 1)};
  return {};
}

}  // namespace

ButtonRow SearchRow(const Tools& tools, const std::string& search, std::string_view label) {
  if (!tools.Screens.SupportsInline())
    return {tools.Texts.MakeButton("tgbot.buttons.inlineDisabled", "inline_help")};
  return {{.Label = tools.Texts.Plain(label), .Search = search}};
}

void AnswerSearch(const Tools& tools, const InlineQuery& query, Level level) {
  // A missing, unreadable or negative offset means the first page.
  const std::int64_t offset = std::max<std::int64_t>(ParseInteger(query.Offset).value_or(0), 0);
  // Others than admins get an empty list without a look at the database, and see the same answer
  // as an admin whose search finds nothing.
  auto found = level == Level::Admin ? find(tools, parse(query.Text), offset) : Found();
  if (logger::WarnIfFailed(found, "Cannot list results for inline mode")) found = Found();
  // Only the first page says that there is nothing. On a later one an empty list just ends the
  // scrolling. The text is a marker too, so that TakeMarker removes the message if somebody taps
  // this result.
  if (found->Results.empty() && offset == 0) {
    const std::string title = tools.Texts.Plain("tgbot.inline.noneTitle");
    found->Results.push_back({.Id = "none", .Title = title, .Text = "none:" + title});
  }
  // An empty next offset tells Telegram that there are no more pages.
  tools.Messenger.Answer(query, found->Results, found->Next ? std::to_string(found->Next) : "");
}

bool TakeMarker(const WizardTools& tools, const Message& message, const Actor& by) {
  const auto [kind, value] = split(message.Text);
  if (kind.empty()) return false;
  // True although nothing was done: the text is a marker, and the caller shouldn't take it for
  // anything else.
  if (!by.IsAdmin()) return true;

  // The marker has done its work once it is split, so its message leaves the chat before the
  // screen appears.
  tools.Messenger.Delete(by, message.Id);
  // An email may itself look like a number, so "cl" is tested without regard to the id. "none", or
  // an inbound whose id can't be read, opens nothing.
  const auto id = ParseInteger(value);
  if (kind == "cl") ShowClient(tools, by, value);
  else if (id && kind == "add") StartWizard(tools, by, *id);
  else if (id && kind == "inb") showInboundClients(tools, by, *id);
  return true;
}

std::vector<Action> SearchActions(const Tools& tools) {
  // The handlers keep a reference to the tools, which must outlive the actions.
  return {{.Code = "cli", .Run = Showing(tools, showAllClients)},
          {.Code = "get_clients",
           .HasArguments = true,
           .Run =
               [&tools](const Press& press) {
                 const auto id = ParseInteger(press.Arguments.front());
                 // The press is answered in both cases, with an error text if the id can't be
                 // read, and before the screen is built.
                 tools.Messenger.Answer(press.Query,
                                        id ? "" : tools.Texts.Plain("tgbot.answers.errorOperation"));
                 if (id) showInboundClients(tools, press.By, *id);
               }},
          {.Code = "inline_help", .Run = Showing(tools, showHelp)},
          {.Code = "inline_recheck", .Run = Showing(tools, recheck)}};
}

}  // namespace notify::telegram
