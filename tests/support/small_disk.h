// A small disk of a test's own, and somebody who fills it for as long as he lives. Making a disk takes root.
//
//   const test::SmallDisk disk("size=150m,nr_inodes=1000");
//   if (!disk) GTEST_SKIP() << "not root";
//   const test::Hog hog(disk.Path());
#pragma once

#include <fstream>
#include <thread>

#include <sys/mount.h>

#include "support/temporary_folder.h"

namespace test {

class SmallDisk {
 public:
  explicit SmallDisk(const char* options)
      : isMounted_(mount("tmpfs", folder_.Path().c_str(), "tmpfs", 0, options) == 0) {}
  ~SmallDisk() {
    if (isMounted_) umount2(folder_.Path().c_str(), MNT_DETACH);
  }
  SmallDisk(const SmallDisk&) = delete;

  explicit operator bool() const { return isMounted_; }
  const std::string& Path() const { return folder_.Path(); }

 private:
  const TemporaryFolder folder_;
  const bool isMounted_;
};

// Takes every byte and every inode that is free or becomes so. The constructor returns when none is left.
class Hog {
 public:
  explicit Hog(const std::string& folder) : folder_(folder + "/hog") {
    if (std::filesystem::space(folder).capacity > 1 << 30) throw std::logic_error("not a test's own disk");
    std::filesystem::create_directory(folder_);
    eat();
    thread_ = std::jthread([this](const std::stop_token& stop) {
      while (!stop.stop_requested()) eat();
    });
  }
  ~Hog() {
    thread_ = {};
    std::filesystem::remove_all(folder_);
  }
  Hog(const Hog&) = delete;

 private:
  void eat() {
    const std::string page(4096, 'x');
    std::ofstream file(folder_ + "/bytes", std::ios::app);
    while (file << page << std::flush) continue;
    while (std::ofstream(folder_ + fmt::format("/{}", files_))) ++files_;
  }

  const std::string folder_;
  int files_ = 0;
  std::jthread thread_;
};

}  // namespace test
