/*
 * Turns what a handler returns into the JSON envelope that clients read. The message is chosen and
 * translated first, then success and failure part ways, and failures are logged along with the
 * handler's place unless they list issues. Extra members such as "fault" or "missing" are spliced
 * into the finished text, so the envelope has to be complete before they are added. The caching
 * header comes last and so reaches every answer made by ToResponse.
 */
#include "api/frame/answer.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "db/record.h"
#include "web/languages.h"

namespace api {
namespace {

// "createGroup groups.cpp:41"
std::string describe(const std::source_location& where) {
  std::string_view function = where.function_name();
  // "api::Answer api::createGroup(const Services&)" is cut at the parenthesis and then after the
  // last colon or space, which leaves "createGroup". If nothing is found, npos + 1 is 0 and the
  // whole name stays.
  function = function.substr(0, function.find('('));
  function = function.substr(function.find_last_of(": ") + 1);
  const std::string_view file = where.file_name();
  return fmt::format("{} {}:{}", function, file.substr(file.rfind('/') + 1), where.line());
}

std::string messageOf(const Services& panel, const Route& route, const web::Request& request,
                      const Answer& answer) {
  const std::string_view language = panel.Languages.Of(request);
  // The handler's own message wins over the route's texts, and may be plain text instead of an id.
  if (answer.Message) return panel.Languages.TextOrId(language, *answer.Message);
  const char* id = answer.Value ? route.Succeeded : route.Failed;
  // A bad id in the path gets its own text where the route has one, since the action itself never
  // began.
  if (route.BadId && !answer.Value && answer.Value.error().Is(BadPathId)) id = route.BadId;
  return *id ? panel.Languages.Text(language, id) : "";
}

web::Response listIssues(const web::Request& request, const std::string& message) {
  RawJson object{"{\"issues\":" + ToJson(request.Issues).Text + ",\"message\":"};
  AppendJsonString(object.Text, message);
  object.Text += '}';
  return Envelope(false, "request body failed validation", object);
}

web::Response reportFailure(const Services& panel, const web::Request& request, const Answer& answer,
                            std::string message) {
  const std::string& error = answer.Value.error().Text;
  // The general text steps in only if there is neither a message nor an error; an error alone
  // still tells enough.
  if (message.empty() && error.empty()) message = Translate(panel, request, "somethingWentWrong");
  const std::string place =
      fmt::format("[{} {} handler={}]", request.Method, request.Path(), describe(answer.Where));
  const std::string failed = Translate(panel, request, "fail");
  if (error.empty()) {
    logger::Warning("{} {} {}", place, message, failed);
    return Envelope(false, message, answer.Beside);
  }
  logger::Warning("{} {} {}: {}", place, message, failed, error);
  return Envelope(false, fmt::format("{} ({})", message, error), answer.Beside);
}

// Adds a member to an envelope.
void say(web::Response& envelope, const std::string& name, const std::string& value) {
  // The text goes in before the closing brace: {"obj":null} becomes {"obj":null,"missing":true}.
  // The envelope must therefore end with its brace and have a member already, and the value must
  // be JSON.
  envelope.Body.insert(envelope.Body.size() - 1, fmt::format(",\"{}\":{}", name, value));
}

bool asksForOne(const Route& route) {
  return route.Reply.Record.Fields && !route.Reply.Record.IsList && !ChangesSomething(route);
}

web::Response toResponse(const Services& panel, const Route& route, const web::Request& request,
                         Answer answer) {
  // A whole response is passed on as it is, without envelope, message or log.
  if (answer.Whole) return *std::move(answer.Whole);
  const std::string message = messageOf(panel, route, request, answer);
  if (answer.Value) {
    web::Response found = Envelope(true, message, *answer.Value);
    // The request succeeded but found no record. "missing" tells this apart from routes whose
    // "obj" is null because they return nothing.
    if (asksForOne(route) && answer.Value->Text.empty()) say(found, "missing", "true");
    return found;
  }

  const Error& error = answer.Value.error();
  const bool listsIssues = route.ListsIssues && error.Is(InvalidBody);
  web::Response refusal =
      listsIssues ? listIssues(request, error.Text) : reportFailure(panel, request, answer, message);
  // Broken rules go before the error's own fault, and only the first is named, as an envelope has
  // one "fault".
  if (!request.Issues.empty()) SayFault(refusal, request.Issues.front());
  else if (error.Fault) SayFault(refusal, *error.Fault);
  if (error.Is(db::NotFound)) say(refusal, "missing", "true");  // what the request is about, or names
  return refusal;
}

// Most answers hold keys or the ids of subscriptions, which browsers would otherwise keep on the disk, also
// after a logout.
void keepOffDisk(web::Response& response) {
  const auto tells = [](const web::Header& header) {
    return EqualIgnoringCase(header.Name, "Cache-Control");
  };
  // A handler that set its own caching rule keeps it, however the header's name is capitalized.
  if (std::ranges::none_of(response.Headers, tells))
    response.Headers.push_back({"Cache-Control", "no-store"});
}

}  // namespace

web::Response Envelope(bool success, std::string_view message, const RawJson& object) {
  std::string body = success ? "{\"success\":true,\"msg\":" : "{\"success\":false,\"msg\":";
  // The message is escaped here, but the object is inserted as it is and must already be JSON.
  AppendJsonString(body, message);
  body += ",\"obj\":";
  body += object.Text.empty() ? "null" : object.Text;
  body += '}';
  return {.Body = std::move(body)};
}

void SayFault(web::Response& envelope, const Fault& fault) { say(envelope, "fault", ToJson(fault).Text); }

void SayState(web::Response& envelope, const std::string& state) {
  // The state is quoted without escaping, so it must hold no quotes, backslashes or control
  // characters.
  say(envelope, "state", "\"" + state + "\"");
}

void SayNodePending(web::Response& envelope) { say(envelope, "nodePending", "true"); }

web::Response ToResponse(const Services& panel, const Route& route, const web::Request& request,
                         Answer answer) {
  web::Response response = toResponse(panel, route, request, std::move(answer));
  keepOffDisk(response);
  return response;
}

std::string Translate(const Services& panel, const web::Request& request, std::string_view id) {
  return panel.Languages.Text(panel.Languages.Of(request), id);
}

}  // namespace api
