#include "core/geodata/store.h"

#include <filesystem>

#include <fcntl.h>
#include <sys/stat.h>

#include "base/files/descriptor.h"
#include "base/text/text.h"
#include "model/meanings.h"

namespace core {
namespace {

constexpr std::size_t largestFile = 256 << 20;
constexpr std::int64_t longestPage = 500;

bool isGeodataName(const std::string& name) {
  return LowerAscii(name).ends_with(".dat") && !name.contains('/') && !name.contains('\0');
}

std::int64_t nanoseconds(const timespec& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; }

Error invalidName() { return Error{"invalid geodata file name", {&InvalidGeodataName}}; }

Error systemFault(const std::string& name) { return {fmt::format("{}: {}", name, std::strerror(errno)), {}}; }

}  // namespace

// An open file. All reads use one descriptor, so replacing the file meanwhile can't mix two versions.
class GeodataStore::File {
 public:
  static Result<File> Open(const std::string& folder, const std::string& name) {
    if (!isGeodataName(name)) return tl::unexpected(invalidName());
    // A link may lead to another file of the folder, but not out of it.
    std::error_code error;
    const std::filesystem::path root = std::filesystem::canonical(folder, error);
    const std::filesystem::path path = error ? root : std::filesystem::canonical(root / name, error);
    if (error) return Fail("{}: {}", name, error.message());
    if (path.lexically_relative(root).begin()->string() == "..") return tl::unexpected(invalidName());

    File file{.Name = name,
              .Content = Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK))};
    struct stat info {};
    if (!file.Content || fstat(file.Content.Get(), &info) != 0) return tl::unexpected(systemFault(name));
    if (!S_ISREG(info.st_mode)) return tl::unexpected(invalidName());
    if (static_cast<std::size_t>(info.st_size) > largestFile)
      return Fail("geodata file is too large to browse");
    file.Of = {info.st_size, nanoseconds(info.st_mtim)};
    return file;
  }

  Result<std::string> Read(const ByteSpan& span) const {
    std::string bytes(span.Length, '\0');
    for (std::size_t read = 0; read < bytes.size();) {
      const ssize_t got = pread(Content.Get(), bytes.data() + read, bytes.size() - read,
                                static_cast<off_t>(span.Offset + read));
      if (got < 0) return tl::unexpected(systemFault(Name));
      if (got == 0) return Fail("{}: the file became shorter", Name);
      read += static_cast<std::size_t>(got);
    }
    return bytes;
  }

  std::string Name;
  Descriptor Content;
  Version Of;
};

std::optional<Result<GeodataStore::Index>> GeodataStore::cachedIndex(const File& file) {
  const auto scanned = scanned_.Lock();
  const auto known = scanned->find(file.Name);
  if (known == scanned->end() || known->second.Of != file.Of) return std::nullopt;
  return known->second.Found;
}

Result<GeodataStore::Index> GeodataStore::indexOf(const File& file) {
  if (auto known = cachedIndex(file)) return *std::move(known);
  const auto turn = last_.Lock();
  if (auto known = cachedIndex(file)) return *std::move(known);
  const std::string bytes = TRY(file.Read({0, static_cast<std::size_t>(file.Of.first)}));
  const Result<Index> found = ScanGeodata(bytes, file.Name).map([](GeoIndex&& index) {
    return std::make_shared<const GeoIndex>(std::move(index));
  });
  const auto scanned = scanned_.Lock();
  scanned->insert_or_assign(file.Name, Scanned{file.Of, found});
  return found;
}

Result<GeodataStore::Index> GeodataStore::indexOf(const std::string& name) {
  return indexOf(TRY(File::Open(folder_, name)));
}

Result<std::vector<GeoFile>> GeodataStore::ListFiles() {
  std::error_code error;
  std::vector<GeoFile> files;
  for (const auto& entry : std::filesystem::directory_iterator(folder_, error)) {
    const std::string name = entry.path().filename().string();
    struct stat info {};
    if (!isGeodataName(name) || stat(entry.path().c_str(), &info) != 0 || S_ISDIR(info.st_mode)) continue;
    files.push_back(
        {.Name = name, .Size = info.st_size, .ModifiedAt = nanoseconds(info.st_mtim) / 1'000'000});
  }
  if (error) return Fail("{}: {}", folder_, error.message());
  std::ranges::sort(files, {}, &GeoFile::Name);
  for (GeoFile& file : files) {
    const Result<Index> index = indexOf(file.Name);
    if (!index) {
      file.Error = index.error().Text;
      continue;
    }
    file.Kind = (*index)->Kind;
    file.Categories = std::ssize((*index)->Categories);
  }
  return files;
}

Result<GeoCategoryPage> GeodataStore::Categories(const std::string& file, const std::string& filter,
                                                 std::int64_t offset, std::int64_t limit) {
  const Index index = TRY(indexOf(file));
  const std::string part = LowerAscii(Trim(filter));
  GeoCategoryPage page;
  for (const GeoCategory& category : index->Categories) {
    if (!category.Code.contains(part)) continue;
    const bool isOnPage =
        page.Total >= offset && (limit <= 0 || std::ssize(page.Items) < std::min(limit, longestPage));
    if (isOnPage) page.Items.push_back(category);
    ++page.Total;
  }
  return page;
}

Result<GeoEntryPage> GeodataStore::Entries(const std::string& name, const std::string& category,
                                           const std::string& search, std::int64_t offset,
                                           std::int64_t limit) {
  const File file = TRY(File::Open(folder_, name));
  const Index index = TRY(indexOf(file));
  const std::string code = LowerAscii(Trim(category));
  const auto spans = index->Spans.find(code);
  if (spans == index->Spans.end()) return FailAs(UnknownGeoCategory, "unknown geodata category");

  const auto last = last_.Lock();
  if (last->File != name || last->Of != file.Of || last->Code != code) {
    Records records{.File = name, .Of = file.Of, .Code = code};
    for (const ByteSpan& span : spans->second) records.Bytes.push_back(TRY(file.Read(span)));
    *last = std::move(records);
  }
  return ReadGeoEntries(last->Bytes, index->Kind, LowerAscii(Trim(search)), offset,
                        limit < 1 ? longestPage : std::min(limit, longestPage));
}

Result<GeoCategory> GeodataStore::Lookup(const std::string& file, const std::string& code) {
  const Index index = TRY(indexOf(file));
  const GeoCategory* category = index->Find(LowerAscii(code));
  if (!category) return FailAs(UnknownGeoCategory, "unknown geodata category");
  return *category;
}

std::span<const Field> GeoFile::Fields() {
  static constexpr Field fields[] = {
      Key<&GeoFile::Name>("name"),
      Key<&GeoFile::Kind>("kind"),
      Key<&GeoFile::Size>("size").Means(InBytes),
      Key<&GeoFile::ModifiedAt>("modifiedAt").Means(InUnixMs),
      Key<&GeoFile::Categories>("categories"),
      Key<&GeoFile::Error>("error").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> GeoCategoryPage::Fields() {
  static constexpr Field fields[] = {
      Key<&GeoCategoryPage::Total>("total"),
      Nested<&GeoCategoryPage::Items>("items"),
  };
  return fields;
}

}  // namespace core
