/*
 * Makes an encrypted link for one client and reduces a refusal to one of two errors for the
 * caller, with the real reason in the log. The inner generate checks the switch, looks up the
 * source, encrypts it and then repeats these checks, so a link is returned only if the second
 * lookup gave the same source. The helpers report a Refusal, whose reason is a fixed word, and
 * Generate alone translates it.
 */
#include "subscription/happ/service.h"

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/random.h"
#include "store/directory/rows.h"

namespace subscription {
namespace {

// In bytes; a longer detail is cut in the log line.
constexpr std::size_t longestDetail = 160;

}  // namespace

// For the log. The detail never holds the source, which is a credential.
struct HappService::Refusal : Error {
  Refusal(std::string_view reason, std::string detail) : Error{std::move(detail), {}}, Reason(reason) {}

  // A view, so it must be given text that outlives the refusal; the callers here pass literals.
  std::string_view Reason;
};

Result<std::string> HappService::Generate(const Context& caller, std::int64_t clientId,
                                          const std::string& host) const {
  using namespace std::chrono;
  const auto start = steady_clock::now();
  auto link = generate(caller, clientId, host);
  if (link) return *std::move(link);

  const Refusal& refusal = link.error();
  logger::Warning(
      "component=happ_link operation=generate outcome=failure client_id={} reason={} elapsed_ms={} "
      "correlation_id={} detail={}",
      clientId, refusal.Reason, duration_cast<milliseconds>(steady_clock::now() - start).count(), NewUuid(),
      refusal.Text.substr(0, longestDetail));
  // The other reasons look alike to the caller: an unknown client gives the same error as a
  // disabled feature.
  if (refusal.Reason != "source_too_long") return Fail("happ link unavailable");
  return FailAs(HappSourceTooLong, "happ subscription source exceeds 8192 bytes");
}

HappService::OrRefusal<std::string> HappService::generate(const Context& caller, std::int64_t clientId,
                                                          const std::string& host) const {
  const auto refuse = [](std::string_view reason, std::string detail) {
    return tl::unexpected(Refusal(reason, std::move(detail)));
  };
  if (const auto enabled = checkEnabled(); !enabled) return tl::unexpected(enabled.error());
  if (caller.Ended()) return refuse("request_cancelled", "request cancelled");
  const auto source = currentSource(clientId, host);
  if (!source) return source;

  const Result<std::string> link = encrypt(*source);
  // The only failure of encryption that keeps its identity, because Generate passes it on as an
  // error kind of its own.
  if (!link && link.error().Is(HappSourceTooLong))
    return refuse("source_too_long", "source exceeds application byte limit");
  if (!link) return refuse("encryption", link.error().Text);

  // Don't hand out a link that was revoked meanwhile.
  if (caller.Ended()) return refuse("request_cancelled", "request cancelled");
  // A lookup that fails now gives "", which can't equal the source, as that has a non-empty base.
  // So a client deleted meanwhile is logged as "source_changed".
  if (currentSource(clientId, host).value_or("") != *source)
    return refuse("source_changed", "source changed before response");
  if (const auto enabled = checkEnabled(); !enabled) return tl::unexpected(enabled.error());
  return *link;
}

HappService::OrRefusal<void> HappService::checkEnabled() const {
  const auto enabled = settings_.Get<&AllSetting::HappLinkEnable>();
  if (enabled.value_or(false)) return {};
  // `enabled` tells here whether the setting could be read, not its value: a stored false gives
  // "integration_disabled", a failed read "settings_unavailable".
  return tl::unexpected(
      Refusal(enabled ? "integration_disabled" : "settings_unavailable", "generation unavailable"));
}

HappService::OrRefusal<std::string> HappService::currentSource(std::int64_t clientId,
                                                               const std::string& host) const {
  const auto refuse = [](std::string_view reason) {
    return tl::unexpected(Refusal(reason, "source unavailable"));
  };
  const auto client = store::GetRecordByID(database_, clientId);
  if (!client) return refuse("client_unavailable");
  const auto settings = settings_.GetDefaultSettings(host);
  if (!settings) return refuse("settings_unavailable");
  const std::string base(FindText(*settings, "subURI"));
  if (settings->at("subEnable") != true || base.empty() || client->SubID.empty())
    return refuse("source_unavailable");
  // Nothing is put between the two, so the base must already end where the id is to start.
  return base + UrlEncode(client->SubID);
}

Result<std::string> HappService::encrypt(const std::string& source) const {
  HappKey key;
  // The two files belong together: after a change of only one, the digest check fails and links
  // are refused until the other follows.
  key.Pem = TRY(ReadFile(keysFolder_ + "/happ.pem"));
  key.Sha256 = TRY(ReadFile(keysFolder_ + "/happ.sha256"));
  return EncryptHappLink(source, key);
}

}  // namespace subscription
