/*
 * Checks that a log file goes on being written while others empty, rename, replace or remove it,
 * and that the copy running beside it takes lines without waiting for a slow disk.
 */
#include "core/program/log_copy.h"

#include <filesystem>
#include <future>

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

TEST(SharedLogFile, GoesOnWhateverOthersDoToIt) {
  const test::TemporaryFolder folder;
  const std::string path = folder / "access.log";
  core::SharedLogFile file(path);
  // Reads back by path, so a line that went into a renamed file would be missed here.
  const auto append = [&](const std::string& line) {
    file.Append(line + "\n");
    return ReadFile(path).value_or("");
  };
  EXPECT_EQ(append("a"), "a\n");
  EXPECT_EQ(append("b"), "a\nb\n");
  fs::resize_file(path, 0);
  EXPECT_EQ(append("c"), "c\n");
  fs::rename(path, path + ".1");
  EXPECT_EQ(append("d"), "d\n");
  ASSERT_TRUE(WriteFile(path, "new\n"));
  EXPECT_EQ(append("e"), "new\ne\n");
  fs::remove(path);
  EXPECT_EQ(append("f"), "f\n");
  fs::remove(path);
  fs::create_directory(path);
  append("lost");
  fs::remove(path);
  EXPECT_EQ(append("g"), "g\n");
  EXPECT_EQ(ReadFile(path + ".1").value(), "c\n");
  EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST(LogCopy, HoldsNobodyUpAndWritesAllBeforeItEnds) {
  std::promise<void> disk;
  std::string written;
  {
    core::LogCopy copy([&, ready = disk.get_future().share()](std::string_view lines) {
      ready.wait();
      written += lines;
    });
    const std::string line(1023, 'x');
    for (int i = 0; i < 40'000; ++i) copy.Add(line + "\n");
    // This has to come before the copy's scope ends: its end waits for the pending lines, which
    // wait for the disk.
    disk.set_value();
  }
  EXPECT_EQ(written.size() % 1024, 0);
  // At least 16 MiB, or 16384 lines of 1024 bytes, are kept; the rest of the 40000 may be dropped,
  // but in whole lines.
  EXPECT_GE(written.size(), 16 << 20);
  EXPECT_LT(written.size(), 40'000 * 1024);
}

}  // namespace
