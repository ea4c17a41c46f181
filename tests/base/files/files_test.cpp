/*
 * Exercises reading, replacing and creating files and folders on the real file system, inside
 * temporary folders. Failures are checked by their error as well as by what they leave behind.
 */
#include "base/files/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "support/temporary_folder.h"

namespace {

TEST(FilesTest, AreReadAndReplacedWhole) {
  const test::TemporaryFolder folder;
  const std::string path = folder / "file";
  const auto missing = ReadFile(path);
  ASSERT_FALSE(missing);
  EXPECT_TRUE(missing.error().Is(FileMissing));
  EXPECT_EQ(missing.error().Text, "open " + path + ": No such file or directory");

  const std::string big(100'000, 'x');
  // The order matters: the empty text comes after the big one, so remains of the longer file would
  // show.
  for (const std::string& bytes : {std::string("a\0b", 3), big, std::string()}) {
    ASSERT_TRUE(WriteFile(path, bytes, 0600));
    EXPECT_EQ(*ReadFile(path), bytes);
  }
  struct stat status {};
  ::stat(path.c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0600u);

  EXPECT_FALSE(WriteFile(folder.Path(), "a folder is in the way"));
  EXPECT_FALSE(WriteFile(folder / "none/file", ""));
  // The one entry is "file": the failed writes must leave no temporary file behind.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 1);
  // Files in /proc report a size of 0, so the reader has to go on until the end instead of relying
  // on the size.
  EXPECT_TRUE(ReadFile("/proc/self/status")->starts_with("Name:"));
}

// Opening a fifo for reading normally blocks until somebody writes, and /dev/zero has no end. Both
// must be refused instead of hanging the caller.
TEST(FilesTest, WhatMayNeverEndIsNotRead) {
  const test::TemporaryFolder folder;
  ASSERT_EQ(::mkfifo((folder / "fifo").c_str(), 0600), 0);
  for (const std::string& path : {folder / "fifo", std::string("/dev/zero")})
    EXPECT_EQ(ReadFile(path).error().Text, "read " + path + ": not a regular file");
}

TEST(FilesTest, MakesFoldersWithTheirParents) {
  const test::TemporaryFolder folder;
  // A folder that exists already counts as success, with or without a slash at the end.
  for (const char* name : {"a/b", "a/b/", "a", "."}) EXPECT_TRUE(MakeFolder(folder / name)) << name;
  EXPECT_TRUE(std::filesystem::is_directory(folder / "a/b"));
  ASSERT_TRUE(WriteFile(folder / "file", ""));
  EXPECT_FALSE(MakeFolder(folder / "file"));
  EXPECT_FALSE(MakeFolder(folder / "file/a"));
}

TEST(PrivateFolder, IsClosedToOthersAndGoesWithItsFiles) {
  std::string path;
  {
    const PrivateFolder folder = *PrivateFolder::Create();
    path = folder.Path();
    struct stat about {};
    ASSERT_EQ(stat(path.c_str(), &about), 0);
    EXPECT_EQ(about.st_mode & 0777, 0700);
    // With a file inside, removing just the empty folder would not be enough.
    ASSERT_TRUE(WriteFile(path + "/file", "text"));
  }
  // The folder has gone with its object at the end of the block; the path was copied out to look
  // for it.
  EXPECT_NE(access(path.c_str(), F_OK), 0);
}

}  // namespace
