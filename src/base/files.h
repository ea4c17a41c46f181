// Whole files, read and written at once.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/descriptor.h"
#include "base/result.h"

inline constexpr ErrorKind FileMissing;

Result<std::string> ReadFile(const std::string& path);

// The file has its old content or the new one, never a part, also after a crash.
Result<void> WriteFile(const std::string& path, std::string_view bytes, unsigned mode = 0644);

// The same for contents that come piece by piece.
class NewFile {
 public:
  static Result<std::unique_ptr<NewFile>> Create(std::string path, unsigned mode = 0644);
  ~NewFile();  // removes what wasn't committed
  NewFile(const NewFile&) = delete;

  Result<void> Write(std::string_view bytes);
  Result<void> Commit();  // moves it to its path

 private:
  NewFile(std::string path, std::string fresh, Descriptor file)
      : path_(std::move(path)), fresh_(std::move(fresh)), file_(std::move(file)) {}

  const std::string path_;
  std::string fresh_;  // where it stands until then
  const Descriptor file_;
};

// With its parents; those that are missing get the rights 0770.
Result<void> MakeFolder(const std::string& path);

// A new folder under the system's temporary one, which nobody else can enter. It goes with the object.
class PrivateFolder {
 public:
  static Result<PrivateFolder> Create();
  PrivateFolder(PrivateFolder&& other) noexcept : path_(std::exchange(other.path_, {})) {}
  ~PrivateFolder();

  const std::string& Path() const { return path_; }

 private:
  explicit PrivateFolder(std::string path) : path_(std::move(path)) {}

  std::string path_;
};
