// Runs docs/api.md as it stands there, with a shell.
#include <regex>

#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "base/files/files.h"
#include "base/process/child_process.h"
#include "changes/traffic/report.h"
#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "net/http_url.h"
#include "support/json.h"
#include "web/server.h"

namespace {

struct Example {
  std::string Script;
  json::value Answer;  // to the last request; null if the page shows none
};

std::vector<Example> examplesOf(const std::string& page) {
  static const std::regex block("```(sh|json)\n([^`]*)```");
  std::vector<Example> examples;
  for (std::sregex_iterator found(page.begin(), page.end(), block), end; found != end; ++found)
    if ((*found)[1] == "sh") examples.push_back({.Script = (*found)[2]});
    else examples.back().Answer = test::Json((*found)[2].str());
  return examples;
}

// Whether an answer has all that the page shows of it. "vless://..." stands for any text that begins so.
bool shows(const json::value& shown, const json::value& answer) {
  if (const json::object* members = shown.if_object())
    return answer.is_object() && std::ranges::all_of(*members, [&](const auto& member) {
             const json::value* there = answer.get_object().if_contains(member.key());
             return there && shows(member.value(), *there);
           });
  if (const json::array* elements = shown.if_array())
    return answer.is_array() && std::ranges::equal(*elements, answer.get_array(), shows);
  const std::string_view text = shown.is_string() ? std::string_view(shown.get_string()) : "";
  if (!text.ends_with("...")) return shown == answer;
  return answer.is_string() && answer.get_string().starts_with(text.substr(0, text.size() - 3));
}

class ApiPageTest : public test::ApiTest {};

TEST_P(ApiPageTest, ItsRequestsDoWhatItSays) {
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Enable = true, .Protocol = "vless", .Settings = {"{}"}}));
  WorkerPool workers(1);
  const auto listener = web::Listener::Open("127.0.0.1", 0).value();
  const auto server = web::Server::Start(
      listener, {}, [this](web::Request& request) { return Handle(request); }, workers);
  const std::string token = Panel().Access.ApiTokens.Create("shop", "admin", 0)->Token;
  const std::vector<Example> examples = examplesOf(ReadFile(API_PAGE).value());
  ASSERT_GT(examples.size(), 6u);

  const std::string start =
      std::regex_replace(examples.front().Script, std::regex("(panel|token)=.*"), "") +
      fmt::format("panel=http://127.0.0.1:{}/panel/api\ntoken={}\n", listener->Port(), token);
  for (const Example& example : std::span(examples).subspan(1)) {
    const Finished run =
        RunCommand(Context(), {.Program = "sh", .Arguments = {"-euc", start + example.Script}}).value();
    ASSERT_EQ(run.Status, 0) << example.Script << run.Errors;
    const std::string last = run.Output.substr(run.Output.rfind("{\"success\""));
    EXPECT_TRUE(shows(example.Answer, test::Json(last))) << example.Script << last;
  }
  EXPECT_EQ(Get("/clients/list")["obj"], json::array());
}

TEST_P(ApiPageTest, TrafficFiguresArriveAsItSays) {
  const std::string page = ReadFile(API_PAGE).value();
  const std::size_t start = page.find("```http\n") + 8;
  const std::string shown = page.substr(start, page.find("```", start) - start);
  const auto bodyOf = [](const std::string& message, const char* blankLine) {
    return test::Json(message.substr(message.find(blankLine)));
  };
  const json::value body = bodyOf(shown, "\n\n");
  core::CoreTraffic traffic;
  for (const json::value& client : body.at("clientTraffics").as_array())
    traffic.Clients.push_back(FromJson<ClientTraffic>(CompactJson(client)).value());
  for (const json::value& tag : body.at("inboundTraffics").as_array())
    traffic.Tags.push_back(FromJson<core::Traffic>(CompactJson(tag)).value());

  ASSERT_TRUE(Panel().Storage.Settings.SetBool("externalTrafficInformEnable", true));
  ASSERT_TRUE(Panel().Storage.Settings.SetString("externalTrafficInformURI", "http://192.0.2.1/traffic"));
  std::string sent;
  const auto send = [&](const Context&, const net::Request& request) -> Result<net::Response> {
    sent = fmt::format("{} {}\n", request.Method, net::HttpUrl::Parse(request.Url)->Target);
    for (const net::Header& header : request.Headers) sent += header.Name + ": " + header.Value + "\n";
    sent += "\n" + request.Body;
    return net::Response{.Status = 200};
  };
  changes::TrafficReport report({.Settings = Panel().Storage.Settings, .Send = send}, SteadyClock);
  report.Add(traffic);
  report.Send(Context());
  EXPECT_TRUE(shows(body, bodyOf(sent, "\n\n"))) << sent;
  std::istringstream head(shown.substr(0, shown.find("\n\n")));
  for (std::string line; std::getline(head, line);)
    EXPECT_THAT(sent, testing::HasSubstr(line.substr(0, line.find("5b0c")))) << "the page shows it";
}

TEST_ON_BOTH_ENGINES(ApiPageTest);

}  // namespace
