/*
 * Remembers which masters lead something on this panel and answers by whose calendar and clock an
 * inbound or client goes. TakeCalendar keeps the masters as a JSON list in one setting, in order
 * of arrival, and Calendars::Read turns that list into a snapshot for one moment. Both first leave
 * out the masters that have been silent for too long, so whoever is then at the front sets the
 * zone for all.
 */
#include "store/traffic/calendars.h"

#include "store/traffic/lifecycle.h"

namespace store {
namespace {

constexpr const char* key = "calendarsOfMasters";  // a setting that only this file knows
// The product, 2,592,000,000, doesn't fit into 32 bits, so the wide type has to come first.
constexpr UnixMs longestSilence = UnixMs{30} * 86'400'000;
constexpr std::size_t mostMasters = 16;

// The clock may have been ahead when the master came.
bool isSilent(const MasterCalendar& master, UnixMs now) {
  return std::abs(now - master.ToldAt) > longestSilence;
}

// Returns the masters that count, in the order in which they came.
Result<std::vector<MasterCalendar>> present(db::Handle& handle, const Settings& settings, UnixMs now) {
  const std::string stored = TRY(settings.GetStored(handle, key)).value_or("");
  if (stored.empty()) return std::vector<MasterCalendar>();
  // A text that can't be parsed counts as no masters instead of failing the caller. Nothing is
  // written here: the shortened list is stored at the next TakeCalendar.
  auto masters = ListFromJson<MasterCalendar>(stored).value_or(std::vector<MasterCalendar>());
  std::erase_if(masters, [&](const MasterCalendar& master) { return isSilent(master, now); });
  return masters;
}

bool isKnown(const std::string& zone) { return !zone.empty() && zone != "Local" && TimeZone::Load(zone); }

}  // namespace

std::span<const Field> MasterCalendar::Fields() {
  static constexpr Field fields[] = {
      Key<&MasterCalendar::MasterGuid>("masterGuid").Must("required,max=64"),
      Key<&MasterCalendar::TimeZone>("timeZone").Must("required,max=64"),
      Key<&MasterCalendar::LeadsAll>("leadsAll"),
      Key<&MasterCalendar::Inbounds>("inbounds"),
      Key<&MasterCalendar::ClockAheadSecs>("clockAheadSecs").Must("min=0,max=10000000000").OmitEmpty(),
      Key<&MasterCalendar::Since>("since").OmitEmpty(),
      Key<&MasterCalendar::ToldAt>("toldAt").OmitEmpty(),
  };
  return fields;
}

Result<std::string> TakeCalendar(Write& write, const Settings& settings, MasterCalendar told) {
  std::vector<MasterCalendar> masters = TRY(present(write, settings, write.Now));
  const auto known = std::ranges::find(masters, told.MasterGuid, &MasterCalendar::MasterGuid);
  // Repeated calls keep the first arrival. A master that returns after its silence is no longer in
  // the list, so it starts anew, at the end.
  told.Since = known == masters.end() ? write.Now : known->Since;
  told.ToldAt = write.Now;
  const bool leads = isKnown(told.TimeZone) && (told.LeadsAll || !told.Inbounds.empty());
  // A known master is replaced in its place, which keeps the order of arrival. One that leads
  // nothing any more is removed, and the next in line takes over.
  if (!leads && known != masters.end()) masters.erase(known);
  else if (leads && known != masters.end()) *known = std::move(told);
  else if (leads && masters.size() < mostMasters) masters.push_back(std::move(told));
  // Written even if only ToldAt has changed, since that is what keeps a master from counting as
  // silent.
  TRY(settings.SetAll(write, {{key, ToJson(masters).Text}}));
  return masters.empty() ? TRY(settings.GetTimeLocation()).Name() : masters.front().TimeZone;
}

Result<Calendars> Calendars::Read(db::Handle& handle, const Settings& settings, UnixMs now) {
  return Read(handle, settings, Calendar(TRY(settings.GetTimeLocation())), now);
}

Result<Calendars> Calendars::Read(db::Handle& handle, const Settings& settings, Calendar own, UnixMs now) {
  Calendars calendars(own);
  const std::vector<MasterCalendar> masters = TRY(present(handle, settings, now));
  if (masters.empty()) return calendars;
  // From here on, masters_ is set. Of() relies on that: leadsAll_ and led_ are filled only below,
  // so no inbound is given to a master without a calendar.
  calendars.masters_ = Calendar(TRY(TimeZone::Load(masters.front().TimeZone)));
  calendars.since_ = masters.front().Since;
  // Milliseconds, as TimeOf subtracts it from a UnixMs: 120 seconds become 120,000.
  calendars.ahead_ = masters.front().ClockAheadSecs * 1000;
  for (const MasterCalendar& master : masters) {
    calendars.leadsAll_ |= master.LeadsAll;
    calendars.led_.insert(master.Inbounds.begin(), master.Inbounds.end());
  }
  return calendars;
}

Leader Calendars::LeaderOf(std::int64_t inboundId) const {
  return leadsAll_ || led_.contains(inboundId) ? Leader::Master : Leader::ThisPanel;
}

Result<std::unordered_set<std::string>> Calendars::LedClients(db::Handle& handle,
                                                              const std::vector<std::string>& emails) const {
  std::unordered_set<std::string> led;
  if (leadsAll_) return std::unordered_set(emails.begin(), emails.end());
  if (!HasMaster()) return led;
  // One led inbound is enough: a client on inbounds 3 and 7 is led even if a master leads only 7.
  for (const Attachment& attachment : TRY(AttachmentsOf(handle, emails)))
    if (led_.contains(attachment.InboundId)) led.insert(attachment.Email);
  return led;
}

}  // namespace store
