// How long the panel takes to parse and write a large settings document, as a multiple of what the JSON
// library takes for itself.
#include "base/json/json.h"

#include "base/random.h"
#include "table.h"

namespace {

// Times ParseJson and WrittenJson on a settings text of 10,000 clients against json::parse and
// json::serialize on the same text. makeDocument builds it once, with fields that exercise a
// parser and a writer in different ways: large integers, a fraction, null, nested arrays, line
// breaks and text beyond ASCII. main allows the panel's functions twice the library's time.
std::string makeDocument() {
  json::array clients;
  for (int i = 0; i < 10'000; ++i) {
    clients.push_back({{"id", NewUuid()},
                       {"email", fmt::format("client-{}@example.org", i)},
                       {"enable", i % 10 != 0},
                       {"flow", "xtls-rprx-vision"},
                       {"password", RandomText(16)},
                       {"security", "auto"},
                       {"limitIp", i % 4},
                       {"totalGB", 107'374'182'400 + i},
                       {"expiryTime", 1'790'000'000'000 + i},
                       {"tgId", 123'456'789 + i},
                       {"subId", RandomLowerText(16)},
                       {"comment", i % 3 ? "" : "Семья, <b>2</b> устройства"},
                       {"reset", 30},
                       {"created_at", 1'750'000'000'000 + i},
                       {"updated_at", 1'760'000'000'000 + i},
                       {"group", "default"},
                       {"level", 0},
                       {"method", "chacha20-ietf-poly1305"},
                       {"ratio", 1.25},
                       {"tags", {"a", "b", "c"}},
                       {"reverse", nullptr},
                       {"publicKey", RandomText(44)},
                       {"privateKey", RandomText(44)},
                       {"preSharedKey", ""},
                       {"allowedIPs", {fmt::format("10.0.{}.{}/32", i / 250, i % 250)}},
                       {"keepAlive", 25},
                       {"deviceLimit", 5},
                       {"trafficReset", "never"},
                       {"lastOnline", 1'760'000'000'000 + i},
                       {"note", "line 1\nline 2"}});
  }
  return WrittenJson(json::object{{"clients", std::move(clients)}, {"decryption", "none"}});
}

}  // namespace

int main() {
  const std::string text = makeDocument();
  // Parsed outside the timed lambdas, so both sides write the same ready value. Each lambda
  // returns sizes that depend on its parsing and its writing, so neither result goes unused.
  const json::value document = json::parse(text);
  const bool fast = bench::AtMost(
      "document of 10,000 clients, beside Boost.JSON", 2,
      [&] { return ParseJson(text)->as_object().size() + WrittenJson(document).size(); },
      [&] { return json::parse(text).as_object().size() + json::serialize(document).size(); });
  return fast ? 0 : 1;
}
