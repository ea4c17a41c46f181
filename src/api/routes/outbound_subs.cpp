// Outbounds from share links: a single one, and lists at other servers that are subscribed to.
#include "api/routes/tables.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/links/reader.h"
#include "wiring/outbounds.h"

namespace api {
namespace {

// Reads the integer at the beginning of a text, as in "7abc".
std::optional<std::int64_t> leadingInteger(std::string_view text) {
  // Dropped so that "+5" is read like "5". A minus is kept, since it belongs to the number.
  if (text.starts_with('+')) text.remove_prefix(1);
  // The start position is the bool of starts_with: 1 behind a minus, otherwise 0. "7abc" gives 1
  // and "-12x" gives 3, so "7" and "-12" remain.
  const std::size_t end = text.find_first_not_of("0123456789", text.starts_with('-'));
  // If there are digits to the end, find_first_not_of gives npos and substr takes the whole text.
  // For "abc" the end is 0, and ParseInteger gets an empty text.
  return ParseInteger(text.substr(0, end));
}

// The flags and the interval are kept as written: a form sends texts, JSON other values too.
struct SubscriptionForm {
  std::string Remark;
  std::string Url;
  std::string TagPrefix;
  std::string UserAgent;
  // For this flag and the three below, readSubscription compares the Text with "true" or "false"
  // and takes no other spelling.
  RawJson Enabled;
  RawJson AllowPrivate;
  RawJson AllowInsecure;
  RawJson Prepend;
  RawJson UpdateInterval;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&SubscriptionForm::Remark>("remark"),
        Key<&SubscriptionForm::Url>("url"),
        Key<&SubscriptionForm::TagPrefix>("tagPrefix"),
        Key<&SubscriptionForm::UserAgent>("userAgent"),
        Key<&SubscriptionForm::Enabled>("enabled"),
        Key<&SubscriptionForm::AllowPrivate>("allowPrivate"),
        Key<&SubscriptionForm::AllowInsecure>("allowInsecure"),
        Key<&SubscriptionForm::Prepend>("prepend"),
        Key<&SubscriptionForm::UpdateInterval>("updateInterval"),
    };
    return fields;
  }
};

// Described by OutboundSubscription, though the handlers read the body as a SubscriptionForm. The
// keys of both have to agree for the description to hold.
constexpr JsonShape subscriptionBody = Shape<OutboundSubscription>(
    R"({"remark": "", "url": "https://example.org/list", "tagPrefix": "", "userAgent": "", "enabled": true,)"
    R"( "allowPrivate": false, "allowInsecure": false, "prepend": false, "updateInterval": 600})");
// Outbounds are passed on as plain JSON with no type of their own here, so there is an example and
// no field list.
constexpr JsonShape outboundList = {.Example = R"([{"tag": "sub1-berlin", "protocol": "vless"}])"};

// Shared by creating, updating and previewing, so that all three understand a body alike. The Id
// isn't set here; updateOutboundSub has to add it.
Result<OutboundSubscription> readSubscription(web::Request& request) {
  auto form = TRY(ReadBody<SubscriptionForm>(request));
  // The defaults differ: Enabled is on unless the text is exactly "false", the other flags are off
  // unless it is exactly "true". So "0" leaves a subscription enabled, and "1" doesn't turn
  // Prepend on. An interval of "600s" becomes 600, and one without a number becomes 0.
  return OutboundSubscription{.Remark = std::move(form.Remark),
                              .Url = std::move(form.Url),
                              .Enabled = form.Enabled.Text != "false",
                              .AllowPrivate = form.AllowPrivate.Text == "true",
                              .AllowInsecure = form.AllowInsecure.Text == "true",
                              .UserAgent = std::move(form.UserAgent),
                              .TagPrefix = std::move(form.TagPrefix),
                              .UpdateInterval = leadingInteger(form.UpdateInterval.Text).value_or(0),
                              .Prepend = form.Prepend.Text == "true"};
}

// Calls the operation with the id in the path. None of the messages is in a catalogue.
template <class Operation>
Answer withId(web::Request& request, const char* failed, const Operation& operation) {
  // Uses the lenient reading, so a path that ends in "7abc" means subscription 7. Without a number
  // the operation isn't called at all.
  const auto id = leadingInteger(request.Parameters.at("id"));
  if (!id) return Answer(Fail("expected integer\n")).Saying("Invalid id");
  Answer answer = operation(*id);
  // Puts the one text on every failure of the operation, be it the body, the storage or the fetch,
  // and replaces a text that the operation may have set. The error itself stays in the answer.
  return answer.Value ? std::move(answer) : std::move(answer).Saying(failed);
}

Answer listOutboundSubs(const Services& panel, web::Request&) {
  const auto list = panel.Outbounds.Subscriptions.List();
  // Both branches are made Answers explicitly, as the conditional operator needs a common type.
  return list ? Answer(*list) : Answer(list.error()).Saying("Failed to list outbound subscriptions");
}

Answer getOutboundSub(const Services& panel, web::Request& request) {
  return withId(request, "Failed to read outbound subscription", [&](std::int64_t id) -> Answer {
    // Searches the same list that listOutboundSubs returns, so one subscription looks the same in
    // both answers.
    const auto list = TRY(panel.Outbounds.Subscriptions.List());
    const auto found = std::ranges::find(list, id, &OutboundSubscription::Id);
    // An id that isn't in the list is reported as NotFound, and withId then adds its text.
    if (found == list.end()) return FailAs(db::NotFound, "record not found");
    return *found;
  });
}

// Without what is fetched, as that changes by itself.
Result<std::string> outboundSubAsStored(const Services&, db::Handle& handle, const web::Request& request) {
  // There is no refusal for a bad id as in withId: it becomes 0, and the lookup decides what that
  // means.
  const std::int64_t id = leadingInteger(request.Parameters.at("id")).value_or(0);
  OutboundSubscription stored = TRY(store::GetOutboundSubscription(handle, id));
  stored.LastFetchedOutbounds.clear();
  stored.LastError.clear();
  // The times are reset along with the fetched list and the last error, so that a refresh between
  // two readings doesn't look like a change of the settings.
  stored.LastUpdated = stored.UpdatedAt = 0;
  return ToJson(stored).Text;
}

Answer createOutboundSub(const Services& panel, web::Request& request) {
  // The lambda is there for TRY, which returns from the function around it. A body that can't be
  // read thus ends just the lambda, and the line below gives it the same text as a failed
  // creation.
  const auto create = [&]() -> Result<OutboundSubscription> {
    return panel.Outbounds.Subscriptions.Create(request.Caller, TRY(readSubscription(request)));
  };
  const auto created = create();
  return created ? Answer(*created)
                 : Answer(created.error()).Saying("Failed to create outbound subscription");
}

Answer updateOutboundSub(const Services& panel, web::Request& request) {
  return withId(request, "Failed to update outbound subscription", [&](std::int64_t id) -> Answer {
    OutboundSubscription subscription = TRY(readSubscription(request));
    // The id comes from the path, as the form has none. Without this line Update wouldn't know
    // which subscription is meant.
    subscription.Id = id;
    TRY(panel.Outbounds.Subscriptions.Update(request.Caller, subscription));
    // Success carries an empty string as its value; deleting and moving answer in the same way.
    return json::value("");
  });
}

// Serves two routes, the DELETE and the POST that ends in "/del", so both behave alike.
Answer deleteOutboundSub(const Services& panel, web::Request& request) {
  return withId(request, "Failed to delete outbound subscription", [&](std::int64_t id) -> Answer {
    TRY(panel.Outbounds.Subscriptions.Delete(id));
    return json::value("");
  });
}

// Hands on request.Caller because Refresh fetches from another server, and answers with the
// outbounds that it returns.
Answer refreshOutboundSub(const Services& panel, web::Request& request) {
  return withId(request, "Refresh failed", [&](std::int64_t id) -> Answer {
    return json::value(TRY(panel.Outbounds.Subscriptions.Refresh(request.Caller, id)));
  });
}

struct MoveForm {
  std::string Dir;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&MoveForm::Dir>("dir")};
    return fields;
  }
};

Answer moveOutboundSub(const Services& panel, web::Request& request) {
  return withId(request, "Failed to reorder outbound subscription", [&](std::int64_t id) -> Answer {
    const auto form = TRY(ReadBody<MoveForm>(request));
    // Only the exact text "up" moves towards the start. Anything else, such as "down", "UP" or an
    // empty text, moves towards the end.
    TRY(panel.Outbounds.Subscriptions.Move(id, form.Dir == "up" ? store::Toward::Start : store::Toward::End));
    return json::value("");
  });
}

// Works without an id, so it sets its texts itself and doesn't go through withId. The subscription
// it builds serves for the preview alone.
Answer parseOutboundSubURL(const Services& panel, web::Request& request) {
  const auto subscription = readSubscription(request);
  if (!subscription) return Answer(subscription.error()).Saying("Failed to preview subscription");
  // Checked before Preview, so that a missing address gets a text of its own and nothing is
  // fetched.
  if (subscription->Url.empty()) return Answer(Fail("missing url\n")).Saying("url is required");
  auto outbounds = panel.Outbounds.Subscriptions.Preview(request.Caller, *subscription);
  if (outbounds) return json::value(*std::move(outbounds));
  // Separates an address that was refused from a list that couldn't be fetched or read. The first
  // shares its text with a body that couldn't be read.
  const bool isBadUrl = outbounds.error().Is(outbounds::BadSubscriptionUrl);
  return Answer(outbounds.error())
      .Saying(isBadUrl ? "Failed to preview subscription" : "Failed to fetch/parse subscription");
}

struct LinkForm {
  std::string Link;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&LinkForm::Link>("link")};
    return fields;
  }
};

Answer parseLink(const Services&, web::Request& request) {
  const auto form = TRY(ReadBody<LinkForm>(request));
  const auto read = ParseLink(form.Link);
  // Ties the error to the "link" field of the body, so the caller can tell which input was wrong.
  if (!read) return FailAt({"link"}, read.error());
  // Just the Outbound part of what ParseLink read is returned.
  return json::value(read->Outbound);
}

// No route here has a Succeeded or Failed key, as the handlers bring their own English texts. A
// POST to "/xray/outbound-subs/parse" also fits the pattern with ":id", so it has to reach the
// literal route: "parse" has no leading number for withId to use.
constexpr Route outboundSubRoutes[] = {
    {.Method = "POST",
     .Pattern = "/xray/parseLink",
     .Handler = parseLink,
     .Summary = "Read a share link into an outbound, without storing it",
     .Body = Shape<LinkForm>(R"({"link": "trojan://secret@example.org:443#berlin"})"),
     .Reply = {.Example = R"({"tag": "berlin", "protocol": "trojan"})"},
     .ChangesNothing = true},
    {.Method = "GET",
     .Pattern = "/xray/outbound-subs",
     .Handler = listOutboundSubs,
     .Summary = "List the outbound subscriptions, without their outbounds",
     .Reply = ListShape<OutboundSubscription>()},
    {.Method = "POST",
     .Pattern = "/xray/outbound-subs",
     .Handler = createOutboundSub,
     .Summary = "Add an outbound subscription, which is fetched within five minutes",
     .Body = subscriptionBody,
     .Reply = Shape<OutboundSubscription>()},
    {.Method = "POST",
     .Pattern = "/xray/outbound-subs/parse",
     .Handler = parseOutboundSubURL,
     .Summary = "Fetch a list and show its outbounds, without storing anything",
     .Body = Shape<OutboundSubscription>(
         R"({"url": "https://example.org/list", "userAgent": "", "allowPrivate": false, "allowInsecure": false})"),
     .Reply = outboundList,
     .ChangesNothing = true},
    {.Method = "GET",
     .Pattern = "/xray/outbound-subs/:id",
     .Handler = getOutboundSub,
     .Summary = "Read an outbound subscription, without its outbounds",
     .Reply = Shape<OutboundSubscription>(),
     .Shows = outboundSubAsStored},
    {.Method = "POST",
     .Pattern = "/xray/outbound-subs/:id",
     .Handler = updateOutboundSub,
     .Summary = "Change an outbound subscription; its outbounds stay until the next fetch",
     .Body = subscriptionBody,
     .Replaces = outboundSubAsStored},
    {.Method = "DELETE",
     .Pattern = "/xray/outbound-subs/:id",
     .Handler = deleteOutboundSub,
     .Summary = "Delete an outbound subscription with its outbounds"},
    {.Method = "POST",
     .Pattern = "/xray/outbound-subs/:id/del",
     .Handler = deleteOutboundSub,
     .Summary = "The same, for clients without DELETE"},
    {.Method = "POST",
     .Pattern = "/xray/outbound-subs/:id/refresh",
     .Handler = refreshOutboundSub,
     .Summary = "Fetch an outbound subscription now, and return its outbounds",
     .Reply = outboundList},
    {.Method = "POST",
     .Pattern = "/xray/outbound-subs/:id/move",
     .Handler = moveOutboundSub,
     .Summary = "Move an outbound subscription by one place, up or down",
     .Body = Shape<MoveForm>(R"({"dir": "up"})")},
};

}  // namespace

// Hands out a view of the static table, so the caller neither owns nor frees anything.
std::span<const Route> OutboundSubRoutes() { return outboundSubRoutes; }

}  // namespace api
