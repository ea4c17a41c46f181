/*
 * Shows one client's subscription addresses, its single share links, or a sheet of QR codes. Each
 * screen first gathers the addresses with findAddresses, and if that fails, the user sees an error
 * notice in place of the screen. A single table pairs the button codes with their screen
 * functions. LinkActions makes actions of it for buttons that name a client, while LinkScreens
 * hands out the same table, so that a caller can pick the client in its own way and then call
 * Show.
 */
#include "base/encoding/encoding.h"
#include "net/url.h"
#include "notify/telegram/chat/pictures.h"
#include "notify/telegram/clients/client_screens.h"
#include "notify/telegram/clients/own_clients.h"
#include "notify/telegram/frame/server_figures.h"
#include "store/directory/rows.h"

namespace notify::telegram {
namespace {

// Where a client's apps fetch its subscription.
struct Addresses {
  std::string Host;  // the panel's own
  std::string SubId;
  std::string Subscription;
  std::string Json;  // "" if these subscriptions are off
};

// The email leads to the client's record, whose SubID ends both addresses. The first lookup that
// fails ends the function with its error, so callers get all addresses or none.
Result<Addresses> findAddresses(const LinkTools& tools, const std::string& email) {
  const ClientRecord client = TRY(store::GetRecordByEmail(tools.Database, email));
  const AllSetting settings = TRY(tools.Settings.GetAllSetting());
  const std::string host = TRY(tools.Links.GetPublicHost());
  const std::string base = TRY(tools.Settings.BuildSubURIBase(host));
  // An address of its own from the settings wins over the base with the path. The slash is added
  // only where it is missing: "x/sub" and "x/sub/" both give "x/sub/k7" for the SubID "k7". The id
  // is encoded, since it becomes part of a URL.
  const auto address = [&](const std::string& own, const std::string& path) {
    const std::string folder = own.empty() ? base + net::NormalizeBasePath(path) : own;
    return folder + (folder.ends_with('/') ? "" : "/") + UrlEncode(client.SubID);
  };
  // The order must match the fields of Addresses, which are all strings, so the compiler would not
  // notice a swap.
  return Addresses{host, client.SubID, address(settings.SubURI, settings.SubPath),
                   settings.SubJsonEnable ? address(settings.SubJsonURI, settings.SubJsonPath) : ""};
}

// Returns none if they can't be made.
std::vector<std::string> findLinks(const LinkTools& tools, const Addresses& addresses) {
  // A failure looks like an empty list here. The subscription screen then just lacks its device
  // note, while showLinks tells the user that there is no result.
  return tools.Links.GetSubLinks(addresses.Host, addresses.SubId).value_or(std::vector<std::string>());
}

// WireGuard and AmneziaWG know one device for each client.
Html deviceNote(const Texts& texts, const std::vector<std::string>& links) {
  const auto isTunnel = [](const std::string& link) {
    return link.starts_with("wireguard://") || link.starts_with("vpn://");
  };
  // One such link among many is enough, and the note still appears once. Without links the result
  // is empty Html, which callers can append unchecked.
  return std::ranges::any_of(links, isTunnel)
             ? Html(fmt::format("⚠️ {}\r\n", texts.Plain("advice.oneDevice")))
             : Html();
}

void showSubscription(const LinkTools& tools, const Actor& actor, const NamedClient& client) {
  const auto addresses = findAddresses(tools, client.Email);
  if (!addresses) return Tell(tools, actor, "tgbot.answers.errorOperation");
  const Texts& texts = tools.Texts;
  Html text =
      ClientHeading(client.Email) + texts("tgbot.messages.subURL", {{"URL", addresses->Subscription}});
  if (!addresses->Json.empty()) text += texts("tgbot.messages.jsonURL", {{"URL", addresses->Json}});
  // The links are fetched for the device note alone, so the screen still appears if they can't be
  // made.
  text += deviceNote(texts, findLinks(tools, *addresses)) + RefreshedOn(tools);
  // The buttons name the client by his row's id, as in "client_qr_links /7", so they go to the
  // actions of LinkActions and still find him after his email has changed.
  ButtonRows rows = {
      {texts.MakeButton("tgbot.buttons.individualLinks", "client_individual_links " + ClientWord(client.Id))},
      {texts.MakeButton("tgbot.buttons.qrCode", "client_qr_links " + ClientWord(client.Id))}};
  // An owner who is no admin gets no button to the card.
  if (actor.IsAdmin()) rows.push_back({ClientCardButton(texts, client.Id)});
  tools.Screens.Show(actor, {.Kind = ScreenKind::Links, .Text = std::move(text), .Rows = std::move(rows)});
}

void showLinks(const LinkTools& tools, const Actor& actor, const NamedClient& client) {
  const auto addresses = findAddresses(tools, client.Email);
  if (!addresses) return Tell(tools, actor, "tgbot.answers.errorOperation");
  const std::vector<std::string> links = findLinks(tools, *addresses);
  if (links.empty()) return Tell(tools, actor, "tgbot.noResult");
  Html text = ClientHeading(client.Email, tools.Texts.Plain("tgbot.buttons.individualLinks"));
  for (const std::string& link : links) text += Code(link) + Html("\r\n");
  // The note follows the last link, since it concerns the client and not a single link.
  text += deviceNote(tools.Texts, links);
  tools.Screens.Show(actor, {.Kind = ScreenKind::Links, .Text = std::move(text)});
}

void showCodes(const LinkTools& tools, const Actor& actor, const NamedClient& client) {
  const auto addresses = findAddresses(tools, client.Email);
  if (!addresses) return Tell(tools, actor, "tgbot.answers.errorOperation");
  const Texts& texts = tools.Texts;
  const std::vector<std::string> links = findLinks(tools, *addresses);
  // The sheet is drawn before anything is shown, so a failure leaves the user with a notice and no
  // half-made screen. The JSON address may be "" here, if those subscriptions are off.
  const auto sheet = DrawQrSheet(texts, ChooseQrCodes(addresses->Subscription, addresses->Json, links));
  if (!sheet) return Tell(tools, actor, "tgbot.answers.errorOperation");
  const std::string title = texts.Plain("tgbot.answers.qrCodeForClient", {{"Email", client.Email}});
  tools.Screens.Show(actor, {.Kind = ScreenKind::Qr,
                             .Text = ClientHeading(client.Email, title) +
                                     texts("tgbot.messages.subURL", {{"URL", addresses->Subscription}}) +
                                     sheet->Legend + deviceNote(texts, links),
                             .Rows = {{texts.MakeButton("tgbot.buttons.individualLinks",
                                                        "client_individual_links " + ClientWord(client.Id))}},
                             .Picture = sheet->Picture});
}

// These codes also stand in the buttons above and in those of own_clients.cpp, and in messages
// already sent. Renaming one here alone leaves such buttons without an action.
constexpr LinkScreen screens[] = {{"client_sub_links", showSubscription},
                                  {"client_individual_links", showLinks},
                                  {"client_qr_links", showCodes}};

}  // namespace

std::span<const LinkScreen> LinkScreens() { return screens; }

// The actions keep references to the tools, which must therefore outlive them. The reference to
// the screen stays valid because it points into the constant table and not to a copy in the loop.
std::vector<Action> LinkActions(const LinkTools& tools) {
  std::vector<Action> actions;
  for (const LinkScreen& screen : screens)
    actions.push_back({.Code = screen.Code,
                       .Least = Level::Client,
                       .NamesClient = true,
                       .Run = [&tools, &screen](const Press& press) {
                         // The answer comes before the lookups, because Telegram shows the button
                         // as busy until the press is answered.
                         tools.Messenger.Answer(press.Query);
                         screen.Show(tools, press.By, press.Client);
                       }});
  return actions;
}

}  // namespace notify::telegram
