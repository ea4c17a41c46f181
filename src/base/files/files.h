// Reading files, replacing them atomically, and making folders.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/files/descriptor.h"
#include "base/result.h"

inline constexpr ErrorKind FileMissing;

// Fails with FileMissing if there is no such file.
Result<std::string> ReadFile(const std::string& path);

// Whether there is a file or a folder. False if that can't be seen.
bool Exists(const std::string& path);

// Replaces the file atomically: it has its old content or the new one, even after a crash.
Result<void> WriteFile(const std::string& path, std::string_view bytes, unsigned mode = 0644);

// Like WriteFile, for content that arrives in pieces.
class NewFile {
 public:
  static Result<std::unique_ptr<NewFile>> Create(std::string path, unsigned mode = 0644);
  ~NewFile();  // removes the temporary file unless it was committed
  NewFile(const NewFile&) = delete;

  Result<void> Write(std::string_view bytes);

  // Syncs the temporary file and renames it to the final path.
  Result<void> Commit();

 private:
  NewFile(std::string path, std::string fresh, Descriptor file)
      : path_(std::move(path)), fresh_(std::move(fresh)), file_(std::move(file)) {}

  const std::string path_;
  std::string fresh_;  // the temporary file's path; "" after Commit
  const Descriptor file_;
};

// Returns a file that has no place on any disk, to be read from its beginning. Other processes reach it as
// "/proc/self/fd/N" if they inherit the descriptor.
Result<Descriptor> FileInMemory(std::string_view bytes = {});

// Creates the folder and any missing parents with mode 0770. Succeeds if the folder exists.
Result<void> MakeFolder(const std::string& path);

// A new folder that only this user can enter. The destructor removes it with its contents.
class PrivateFolder {
 public:
  // Creates it in the system's temporary folder. Its name is `prefix` and six random characters.
  static Result<PrivateFolder> Create(const std::string& prefix = "tolvi-");

  // Like Create, in the folder `parent`.
  static Result<PrivateFolder> CreateIn(const std::string& parent, const std::string& prefix);

  // Removes the folders that CreateIn made for a process that was killed, and any that are still in use.
  static void RemoveAllIn(const std::string& parent, const std::string& prefix);

  PrivateFolder(PrivateFolder&& other) noexcept : path_(std::exchange(other.path_, {})) {}
  ~PrivateFolder();

  const std::string& Path() const { return path_; }

 private:
  explicit PrivateFolder(std::string path) : path_(std::move(path)) {}

  std::string path_;
};
