#include "base/files/files.h"

#include <cerrno>
#include <cstring>
#include <filesystem>

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include "base/files/descriptor.h"
#include "base/random.h"

namespace {

constexpr const char* randomPart = "XXXXXX";  // as mkdtemp wants it

Descriptor openFile(const std::string& path, int flags, unsigned mode = 0) {
  return Descriptor(::open(path.c_str(), flags | O_CLOEXEC, mode));
}

tl::unexpected<Error> failure(std::string_view action, const std::string& path) {
  const std::string text = fmt::format("{} {}: {}", action, path, std::strerror(errno));
  return errno == ENOENT ? FailAs(FileMissing, "{}", text) : Fail("{}", text);
}

// Without it, a power cut could take back the renaming of a file.
bool syncFolderOf(const std::string& path) {
  const std::size_t slash = path.rfind('/');
  const std::string folder = slash == path.npos ? "." : path.substr(0, slash + 1);
  const Descriptor opened = openFile(folder, O_RDONLY | O_DIRECTORY);
  return opened && (::fsync(opened.Get()) == 0 || errno == EINVAL);  // some filesystems have no such thing
}

}  // namespace

Result<std::string> ReadFile(const std::string& path) {
  const Descriptor file = openFile(path, O_RDONLY | O_NONBLOCK);  // a FIFO would wait for its writer
  if (!file) return failure("open", path);
  struct stat status {};
  ::fstat(file.Get(), &status);
  if (!S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode)) return Fail("read {}: not a regular file", path);
  std::string bytes;
  bytes.resize(std::max(static_cast<std::size_t>(status.st_size) + 1, std::size_t{4096}));  // /proc says 0
  for (std::size_t size = 0;;) {
    const ssize_t got = ::read(file.Get(), bytes.data() + size, bytes.size() - size);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) return failure("read", path);
    size += static_cast<std::size_t>(got);
    if (got == 0) {
      bytes.resize(size);
      return bytes;
    }
    if (size == bytes.size()) bytes.resize(2 * size);
  }
}

bool Exists(const std::string& path) {
  std::error_code error;
  return std::filesystem::exists(path, error);
}

Result<void> WriteFile(const std::string& path, std::string_view bytes, unsigned mode) {
  const auto file = TRY(NewFile::Create(path, mode));
  TRY(file->Write(bytes));
  return file->Commit();
}

Result<std::unique_ptr<NewFile>> NewFile::Create(std::string path, unsigned mode) {
  const std::string fresh = path + "." + RandomLowerText(8) + ".tmp";
  Descriptor file = openFile(fresh, O_WRONLY | O_CREAT | O_EXCL, mode);
  if (!file) return failure("create", fresh);
  return std::unique_ptr<NewFile>(new NewFile(std::move(path), fresh, std::move(file)));
}

NewFile::~NewFile() {
  if (!fresh_.empty()) ::unlink(fresh_.c_str());
}

Result<void> NewFile::Write(std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t written = ::write(file_.Get(), bytes.data(), bytes.size());
    if (written < 0 && errno != EINTR) return failure("write", path_);
    if (written > 0) bytes.remove_prefix(static_cast<std::size_t>(written));
  }
  return {};
}

Result<void> NewFile::Commit() {
  if (::fsync(file_.Get()) != 0 || ::rename(fresh_.c_str(), path_.c_str()) != 0)
    return failure("write", path_);
  fresh_.clear();
  if (!syncFolderOf(path_)) return failure("write", path_);
  return {};
}

Result<Descriptor> FileInMemory(std::string_view bytes) {
  Descriptor file(::memfd_create("memory", MFD_CLOEXEC));
  while (!bytes.empty()) {
    const ssize_t written = ::write(file.Get(), bytes.data(), bytes.size());
    if (written < 0) return failure("write", "to memory");
    bytes.remove_prefix(static_cast<std::size_t>(written));
  }
  ::lseek(file.Get(), 0, SEEK_SET);
  return file;
}

Result<void> MakeFolder(const std::string& path) {
  for (std::size_t end = 0; end != path.npos;) {
    end = path.find('/', end + 1);
    const std::string folder = path.substr(0, end);
    if (::mkdir(folder.c_str(), 0770) != 0 && errno != EEXIST) return failure("create", folder);
  }
  struct stat status {};
  if (::stat(path.c_str(), &status) == 0 && !S_ISDIR(status.st_mode))
    return Fail("create {}: a file of that name exists", path);
  return {};
}

Result<PrivateFolder> PrivateFolder::Create(const std::string& prefix) {
  std::error_code error;
  const std::string parent = std::filesystem::temp_directory_path(error);
  if (error) return Fail("the temporary folder: {}", error.message());
  return CreateIn(parent, prefix);
}

Result<PrivateFolder> PrivateFolder::CreateIn(const std::string& parent, const std::string& prefix) {
  std::string path = std::filesystem::path(parent) / (prefix + randomPart);
  if (!::mkdtemp(path.data())) return failure("create", path);
  return PrivateFolder(path);
}

void PrivateFolder::RemoveAllIn(const std::string& parent, const std::string& prefix) {
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator(parent, ignored)) {
    const std::string name = entry.path().filename();
    const bool named = name.starts_with(prefix) && name.size() == prefix.size() + std::strlen(randomPart);
    if (named && entry.status(ignored).permissions() == std::filesystem::perms::owner_all &&
        entry.is_directory(ignored))
      std::filesystem::remove_all(entry.path(), ignored);
  }
}

PrivateFolder::~PrivateFolder() {
  std::error_code ignored;
  if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
}
