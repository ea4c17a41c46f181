// Accounts at VPN providers, from which the pages make outbounds. An account's keys go to the page, which
// writes them into the outbound.
#include "api/routes/tables.h"
#include "wiring/outbounds.h"

namespace api {
namespace {

// Returns the text, which is "" after a failure.
Answer asText(Result<std::string> text, std::source_location where = std::source_location::current()) {
  Answer answer = text ? Answer(json::value(*text), where) : Answer(std::move(text).error(), where);
  answer.Beside = {R"("")"};
  return answer;
}

Answer asText(Result<void> done, std::source_location where = std::source_location::current()) {
  return asText(std::move(done).map([] { return std::string(); }), where);
}

// WARP ----------------------------------------------------------------------------------------------------

struct WarpForm {
  std::string PrivateKey;
  std::string PublicKey;
  std::string License;
  RawJson Interval;  // a form sends a text, JSON a number

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&WarpForm::PrivateKey>("privateKey"),
        Key<&WarpForm::PublicKey>("publicKey"),
        Key<&WarpForm::License>("license"),
        Key<&WarpForm::Interval>("interval"),
    };
    return fields;
  }
};

Answer warp(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<WarpForm>(request));
  const std::string& action = request.Parameters.at("action");
  outbounds::WarpService& warp = panel.Outbounds.Warp;
  if (action == "data") return asText(warp.GetWarpData());
  if (action == "reg") return asText(warp.RegWarp(request.Caller, form.PrivateKey, form.PublicKey));
  if (action == "regMasque") return asText(warp.RegWarpMasque(request.Caller));
  if (action == "config") return asText(warp.GetWarpConfig(request.Caller));
  if (action == "license") return asText(warp.SetWarpLicense(request.Caller, form.License));
  if (action == "changeIp") return asText(panel.Outbounds.WarpRotation.ChangeNow(request.Caller));
  if (action == "interval") return asText(panel.Outbounds.WarpRotation.SetInterval(form.Interval.Text));
  if (action == "del") return asText(warp.DelWarpData());
  return json::value("");
}

// NordVPN -------------------------------------------------------------------------------------------------

struct NordForm {
  std::string Token;
  std::string Key;
  RawJson CountryId;  // a form sends a text, JSON a number

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        ::Key<&NordForm::Token>("token"),
        ::Key<&NordForm::Key>("key"),
        ::Key<&NordForm::CountryId>("countryId"),
    };
    return fields;
  }
};

Answer nord(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<NordForm>(request));
  const std::string& action = request.Parameters.at("action");
  outbounds::NordService& nord = panel.Outbounds.Nord;
  if (action == "data") return asText(nord.GetNordData());
  if (action == "reg") return asText(nord.GetCredentials(request.Caller, form.Token));
  if (action == "setKey") return asText(nord.SetKey(form.Key));
  if (action == "countries") return asText(nord.GetCountries(request.Caller));
  if (action == "servers") return asText(nord.GetServers(request.Caller, form.CountryId.Text));
  if (action == "del") return asText(nord.DelNordData());
  return json::value("");
}

// PIA -----------------------------------------------------------------------------------------------------

struct PiaForm {
  std::string Username;
  std::string Password;
  std::string Hostname;
  std::string CountryCode;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&PiaForm::Username>("username"),
        Key<&PiaForm::Password>("password"),
        Key<&PiaForm::Hostname>("hostname"),
        Key<&PiaForm::CountryCode>("countryCode"),
    };
    return fields;
  }
};

// PIA's errors are sentences; the API ends them with a line feed.
Answer ended(Answer answer) {
  if (!answer.Value && !answer.Value.error().Kinds.empty()) answer.Value.error().Text += '\n';
  return answer;
}

template <class Record>
Answer orNull(const std::optional<Record>& record) {
  return record ? Answer(*record) : Answer(Nothing());
}

Answer askPia(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<PiaForm>(request));
  const std::string& action = request.Parameters.at("action");
  outbounds::PiaService& pia = panel.Outbounds.Pia;
  if (action == "data") return orNull(TRY(pia.GetPiaData()));
  if (action == "reg") return TRY(pia.Login(request.Caller, form.Username, form.Password));
  if (action == "countries") return TRY(pia.GetCountries(request.Caller));
  if (action == "servers") return TRY(pia.GetServers(request.Caller, form.CountryCode));
  if (action == "addKey") return TRY(pia.AddKey(request.Caller, form.Hostname));
  if (action != "del") return Answer(Fail("unknown action\n")).Saying("unknown action");
  return pia.DelPiaData();
}

Answer pia(const Services& panel, web::Request& request) { return ended(askPia(panel, request)); }

constexpr Route providerRoutes[] = {
    {.Method = "POST",
     .Pattern = "/xray/warp/:action",
     .Handler = warp,
     .Summary =
         "The panel's device at Cloudflare WARP. The actions: data, config, reg with new keys or yours, "
         "regMasque, license, changeIp, interval (in days; 0 for never), del",
     .Body = Shape<WarpForm>(),
     .Reply = {.Example = R"("{\"access_token\":\"\",\"device_id\":\"\",\"private_key\":\"\"}")"},
     .IsSecret = true},
    {.Method = "POST",
     .Pattern = "/xray/nord/:action",
     .Handler = nord,
     .Summary = "An account at NordVPN. The actions: data, reg with an access token, setKey, countries, "
                "servers of a country, del",
     .Body = Shape<NordForm>(),
     .Reply = {.Example = R"("{\"private_key\":\"\",\"token\":\"\"}")"},
     .IsSecret = true},
    {.Method = "POST",
     .Pattern = "/xray/pia/:action",
     .Handler = pia,
     .Summary = "An account at Private Internet Access. The actions: data, reg with name and password, "
                "countries, servers of a country, addKey for a server, del",
     .Body = Shape<PiaForm>(),
     .IsSecret = true},
};

}  // namespace

std::span<const Route> ProviderRoutes() { return providerRoutes; }

}  // namespace api
