/*
 * Writes a subscription as JSON, with one configuration for each usable endpoint, balancer and
 * external link. GetJson takes the current template once, has groupsOf turn each entry into a
 * group of configurations, and has withBalancers flatten the groups with the balancers set between
 * them. External links follow, and an information line may go in front. Groups and candidates
 * point into data owned elsewhere, so the content must outlive them.
 */
#include "subscription/xray/document.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "store/inbounds/balancers.h"
#include "subscription/collect/client_side.h"
#include "subscription/xray/balancers.h"
#include "subscription/xray/outbounds.h"

namespace subscription {
namespace {

json::array only(json::object outbound) {
  json::array list;
  list.push_back(std::move(outbound));
  return list;
}

// Returns a configuration that leads nowhere. Apps show its name in their list.
json::object genDummySocksConfig(const json::object& frame, const std::string& name) {
  constexpr std::string_view text =
      R"({"protocol": "socks", "tag": "proxy", "settings": {"servers": [{"address": "127.0.0.1", "port": 1080}]}})";
  // Parsed once, on first use. Each call then copies it.
  static const json::object outbound = ParseJsonObject(text).value();
  return Configuration(frame, name, only(outbound));
}

}  // namespace

// The configurations of one entry.
struct SubJsonService::Group {
  // Points into the Content that GetJson was given. It supplies the id and the sort index for
  // placing balancers.
  const ::Inbound* Inbound;
  json::array Configurations;
};

// A mux or mask setting that isn't a JSON object becomes an empty object, which the code below
// treats as not set.
SubJsonService::SubJsonService(const AllSetting& settings, db::Handle& database, JsonRouting& routing)
    : database_(database),
      template_(settings, routing),
      mux_(ParseJsonObject(settings.SubJsonMux).value_or(json::object())),
      finalMask_(ParseJsonObject(settings.SubJsonFinalMask).value_or(json::object())),
      observatory_(ObservatoryConfig(settings.SubJsonObservatory)) {}

std::optional<std::string> SubJsonService::GetJson(Content& content, Shape shape) {
  if (!content.Exists) return std::nullopt;
  // Held for the whole call, so the configurations of one answer share a template even if another
  // thread bakes a new one meanwhile.
  const auto frame = template_.Baked();
  json::array all = withBalancers(groupsOf(content, *frame), *frame);
  for (const ExternalLink& link : content.External)
    if (auto outbound = ParsedExternalOutbound(link.Link))
      all.push_back(
          Configuration(*frame, link.Name.empty() ? link.Email : link.Name, only(*std::move(outbound))));
  if (all.empty() && !content.HasHiddenClient && !content.HasInactiveLink) return std::nullopt;

  // The information line counts towards the size below. With it, a single real configuration makes
  // an array of two, even for ObjectIfSingle. It uses the plain template, without the routing
  // profile.
  if (content.Info.Leads(all.size()))
    all.insert(all.begin(), genDummySocksConfig(template_.Plain(), content.Info.Name));

  if (all.empty()) return "";
  if (all.size() == 1 && shape == Shape::ObjectIfSingle) return WrittenJson(all.front());
  return WrittenJson(std::move(all));
}

std::vector<SubJsonService::Group> SubJsonService::groupsOf(Content& content,
                                                            const json::object& frame) const {
  std::vector<Group> groups;
  for (const Entry& entry : content.Entries) {
    const json::object stream = ClientStream(entry, finalMask_);
    // Made once for the entry with random REALITY names, so its endpoints start from the same
    // choice.
    const ClientTls own = TlsOf(entry, RealityNames::Random);
    Group group{&entry.Inbound->Row, {}};
    for (const Endpoint& endpoint : entry.Endpoints)
      if (auto outbound = ProxyOutbound(entry, endpoint, stream, own, mux_)) {
        std::string name = content.Names.EndpointRemark(entry, endpoint, entry.Inbound->Network);
        if (Trim(name).empty()) name = entry.Inbound->Row.Tag;  // apps would show a blank line
        group.Configurations.push_back(Configuration(frame, name, only(*std::move(outbound))));
      }
    // An entry without a usable endpoint leaves no group, so it doesn't count when balancers are
    // placed.
    if (!group.Configurations.empty()) groups.push_back(std::move(group));
  }
  return groups;
}

json::array SubJsonService::withBalancers(std::vector<Group> groups, const json::object& frame) const {
  // If the balancers can't be read, the subscription is still served, without them.
  const auto balancers = store::GetEnabledSubBalancers(database_);
  if (!balancers) logger::Error("SubJsonService - getEnabledSubBalancers: {}", balancers.error().Text);

  std::vector<BalancerCandidate> candidates;
  for (const Group& group : groups)
    for (const json::value& configuration : group.Configurations)
      candidates.push_back({group.Inbound->Id, &configuration.at("outbounds").at(0).as_object()});

  // A balancer follows as many groups as there are up to its sort order, whichever those are when hosts come
  // first.
  std::multimap<std::size_t, json::object> placed;
  for (const SubBalancer& balancer : balancers.value_or(std::vector<SubBalancer>()))
    if (auto configuration = BuildBalancerConfig(balancer, candidates, frame, observatory_)) {
      const auto isBefore = [&](const Group& group) {
        return group.Inbound->SubSortIndex <= balancer.SortOrder;
      };
      // With sort indexes 1, 5, 3 and a balancer of order 3, two groups count, so the balancer
      // comes after the second group, the one with 5. Balancers with the same place keep the order
      // in which they were read.
      placed.emplace(std::ranges::count_if(groups, isBefore), *std::move(configuration));
    }

  json::array all;
  auto next = placed.begin();
  // Runs one step past the last group, to emit the balancers that follow it. With two groups, i =
  // 2 adds balancers and then breaks off before groups[2] is touched.
  for (std::size_t i = 0; i <= groups.size(); ++i) {
    for (; next != placed.end() && next->first == i; ++next) all.push_back(std::move(next->second));
    if (i == groups.size()) break;
    for (json::value& configuration : groups[i].Configurations) all.push_back(std::move(configuration));
  }
  return all;
}

}  // namespace subscription
