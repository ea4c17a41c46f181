/*
 * Compares the number of entries in AllSetting::Fields() with the number of members, so a member
 * added without an entry fails here.
 */
#include "model/panel/all_setting.h"

#include <boost/pfr/tuple_size.hpp>
#include <gtest/gtest.h>

namespace {

TEST(AllSettingTest, EveryMemberHasItsLineInFields) {
  EXPECT_EQ(AllSetting::Fields().size(), boost::pfr::tuple_size_v<AllSetting>);
}

}  // namespace
