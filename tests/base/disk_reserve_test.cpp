/*
 * Shows that MakeRoom leaves the reserve file alone while the disk has room and empties it once
 * room is lacking.
 */
#include "base/disk_reserve.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "base/files.h"

namespace {

TEST(DiskReserveTest, IsUsedOnlyWhileTheDiskLacksRoom) {
  const PrivateFolder folder = PrivateFolder::Create().value();
  const std::string path = folder.Path() + "/reserve";
  DiskReserve reserve(path, 4 << 20);
  reserve.MakeRoom();
  EXPECT_FALSE(std::filesystem::exists(path));
  reserve.Restore();
  EXPECT_EQ(std::filesystem::file_size(path), 4u << 20);
  reserve.MakeRoom();
  EXPECT_EQ(std::filesystem::file_size(path), 4u << 20);
  EXPECT_FALSE(reserve.LacksRoom());

  // As if the disk were full: no disk has a quarter of this left.
  constexpr std::int64_t huge = std::int64_t{1} << 60;
  // It shares the path, so Restore finds the 4 MiB file of the first reserve and must leave its
  // size alone while room is lacking.
  DiskReserve full(path, huge);
  full.Restore();
  EXPECT_TRUE(full.LacksRoom());
  EXPECT_EQ(std::filesystem::file_size(path), 4u << 20);
  full.MakeRoom();
  EXPECT_EQ(std::filesystem::file_size(path), 0u);
  full.MakeRoom();
  EXPECT_TRUE(full.LacksRoom());
}

}  // namespace
