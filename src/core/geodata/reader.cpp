#include "core/geodata/reader.h"

#include <set>

#include "base/text/text.h"
#include "net/address_guard.h"

namespace core {
namespace {

// Iterates over the fields of one protobuf message:
//
//   Message message(bytes);
//   while (message.Next()) if (message.IsBytes(1)) use(message.Bytes());
//   TRY(message.Finish());
class Message {
 public:
  explicit Message(std::string_view bytes) : bytes_(bytes) {}

  bool Next() {
    if (fault_ || at_ == bytes_.size()) return false;
    const std::uint64_t tag = varint();
    number_ = tag >> 3;
    type_ = static_cast<int>(tag & 7);
    if (number_ < 1 || number_ > highestField) fail("invalid field number");
    readValue();
    return !fault_;
  }

  bool IsBytes(std::uint64_t number) const { return number_ == number && type_ == 2; }
  bool IsNumber(std::uint64_t number) const { return number_ == number && type_ == 0; }
  std::string_view Bytes() const { return value_; }
  std::uint64_t Number() const { return integer_; }
  std::size_t Offset() const { return static_cast<std::size_t>(value_.data() - bytes_.data()); }

  Result<void> Finish() const {
    if (fault_) return Fail("{}", fault_);
    return {};
  }

 private:
  static constexpr std::uint64_t highestField = (1 << 29) - 1;

  void fail(const char* fault) {
    if (!fault_) fault_ = fault;
  }

  std::uint64_t varint() {
    std::uint64_t value = 0;
    for (int shift = 0; shift < 70; shift += 7) {
      if (at_ == bytes_.size()) return fail("unexpected end of data"), 0;
      const auto byte = static_cast<unsigned char>(bytes_[at_++]);
      if (shift == 63 && byte > 1) break;
      value |= static_cast<std::uint64_t>(byte & 0x7F) << shift;
      if (byte < 0x80) return value;
    }
    return fail("number too long"), 0;
  }

  void take(std::uint64_t length) {
    if (length > bytes_.size() - at_) return fail("unexpected end of data");
    value_ = bytes_.substr(at_, length);
    at_ += length;
  }

  void readValue() {
    switch (type_) {
      case 0: integer_ = varint(); return;
      case 1: return take(8);
      case 2: return take(varint());
      case 3: return skipGroup();
      case 4: return fail("mismatched end of a group");
      case 5: return take(4);
      default: return fail("reserved wire type");
    }
  }

  // Groups end with a tag of their own number.
  void skipGroup() {
    std::vector<std::uint64_t> open{number_};
    while (!fault_ && !open.empty()) {
      const std::uint64_t tag = varint();
      type_ = static_cast<int>(tag & 7);
      if (type_ == 3) open.push_back(tag >> 3);
      else if (type_ != 4) readValue();
      else if (open.back() == tag >> 3) open.pop_back();
      else fail("mismatched end of a group");
    }
    type_ = 3;
  }

  const std::string_view bytes_;
  std::size_t at_ = 0;
  const char* fault_ = nullptr;
  std::uint64_t number_ = 0;
  int type_ = 0;
  std::uint64_t integer_ = 0;
  std::string_view value_;
};

// Entries ---------------------------------------------------------------------------------------------------

// One domain or prefix. One without a value is always skipped.
struct Item {
  std::string_view Kind;
  std::string_view Value;  // an address as its bytes
  std::uint64_t Prefix = 0;
  std::vector<std::string> Attributes;

  std::string Text() const {
    if (Kind != "cidr") return std::string(Value);
    return fmt::format("{}/{}", net::Address{std::string(Value)}.Text(), Prefix);
  }
};

std::string attributeKey(std::string_view bytes) {
  Message message(bytes);
  while (message.Next())
    if (message.IsBytes(1)) return LowerAscii(message.Bytes());
  return "";
}

Result<Item> readDomain(std::string_view bytes) {
  constexpr std::string_view kinds[] = {"keyword", "regexp", "domain", "full"};
  Item item{.Kind = kinds[0]};
  bool hasKind = false;
  Message message(bytes);
  while (message.Next()) {
    if (message.IsNumber(1) && !std::exchange(hasKind, true))
      item.Kind = message.Number() < std::size(kinds) ? kinds[message.Number()] : "domain";
    if (message.IsBytes(2)) item.Value = message.Bytes();
    if (message.IsBytes(3))
      if (std::string key = attributeKey(message.Bytes()); !key.empty())
        item.Attributes.push_back(std::move(key));
  }
  TRY(message.Finish());
  return item;
}

Result<Item> readCidr(std::string_view bytes) {
  Item item{.Kind = "cidr"};
  Message message(bytes);
  while (message.Next()) {
    if (message.IsBytes(1)) item.Value = message.Bytes();
    if (message.IsNumber(2)) item.Prefix = message.Number();
  }
  TRY(message.Finish());
  const bool isAddress = item.Value.size() == 4 || item.Value.size() == 16;
  if (!isAddress || item.Prefix > item.Value.size() * 8) item.Value = {};
  return item;
}

// Calls the function for each entry of a category with a value; returns the category's code.
Result<std::string> walkCategory(std::string_view bytes, std::string_view kind,
                                 const std::function<void(Item&)>& each) {
  std::string code;
  Message category(bytes);
  while (category.Next()) {
    if (category.IsBytes(1)) code = LowerAscii(category.Bytes());
    if (!category.IsBytes(2)) continue;
    Item item = TRY(kind == "ip" ? readCidr(category.Bytes()) : readDomain(category.Bytes()));
    if (!item.Value.empty()) each(item);
  }
  TRY(category.Finish());
  return code;
}

// Files -----------------------------------------------------------------------------------------------------

Result<GeoIndex> scan(std::string_view file, std::string_view kind) {
  struct Found {
    std::int64_t Entries = 0;
    std::set<std::string> Attributes;
  };
  std::map<std::string, Found> categories;
  GeoIndex index{.Kind = std::string(kind)};
  Message list(file);
  while (list.Next()) {
    if (!list.IsBytes(1)) continue;
    Found found;
    const std::string code = TRY(walkCategory(list.Bytes(), kind, [&](Item& item) {
      ++found.Entries;
      for (std::string& attribute : item.Attributes) found.Attributes.insert(std::move(attribute));
    }));
    if (code.empty()) continue;
    categories[code].Entries += found.Entries;
    categories[code].Attributes.merge(found.Attributes);
    index.Spans[code].push_back({list.Offset(), list.Bytes().size()});
  }
  TRY(list.Finish());
  for (const auto& [code, found] : categories)
    index.Categories.push_back({code, found.Entries, {found.Attributes.begin(), found.Attributes.end()}});
  return index;
}

bool hasEntries(const GeoIndex& index) {
  return std::ranges::any_of(index.Categories,
                             [](const GeoCategory& category) { return category.Entries > 0; });
}

}  // namespace

const GeoCategory* GeoIndex::Find(std::string_view code) const {
  const auto found = std::ranges::lower_bound(Categories, code, {}, &GeoCategory::Code);
  return found != Categories.end() && found->Code == code ? &*found : nullptr;
}

Result<GeoIndex> ScanGeodata(std::string_view file, std::string_view name) {
  const bool addressesFirst = LowerAscii(name).contains("ip");
  std::optional<Error> fault;
  for (const std::string_view kind : {addressesFirst ? "ip" : "site", addressesFirst ? "site" : "ip"}) {
    Result<GeoIndex> index = scan(file, kind);
    if (index && hasEntries(*index)) return index;
    if (!index && !fault) fault = std::move(index).error();
  }
  return FailAs(NotGeodata, "file is not a geosite or geoip database{}", fault ? ": " + fault->Text : "");
}

Result<GeoEntryPage> ReadGeoEntries(const std::vector<std::string>& records, std::string_view kind,
                                    std::string_view search, std::int64_t offset, std::int64_t limit) {
  GeoEntryPage page;
  for (const std::string& record : records)
    TRY(walkCategory(record, kind, [&](Item& item) {
      const bool isOnPage = page.Total >= offset && std::ssize(page.Items) < limit;
      const std::string text = isOnPage || !search.empty() ? item.Text() : "";
      if (!search.empty() && !LowerAscii(text).contains(search)) return;
      if (isOnPage) page.Items.push_back({std::string(item.Kind), text});
      ++page.Total;
    }));
  return page;
}

std::span<const Field> GeoCategory::Fields() {
  static constexpr Field fields[] = {
      Key<&GeoCategory::Code>("code"),
      Key<&GeoCategory::Entries>("entries"),
      Key<&GeoCategory::Attributes>("attributes").ShowEmptyList(),
  };
  return fields;
}

std::span<const Field> GeoEntry::Fields() {
  static constexpr Field fields[] = {
      Key<&GeoEntry::Kind>("kind"),
      Key<&GeoEntry::Value>("value"),
  };
  return fields;
}

std::span<const Field> GeoEntryPage::Fields() {
  static constexpr Field fields[] = {
      Key<&GeoEntryPage::Total>("total"),
      Nested<&GeoEntryPage::Items>("items"),
  };
  return fields;
}

}  // namespace core
