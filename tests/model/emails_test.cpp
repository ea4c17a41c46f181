/*
 * Checks that emails are compared without regard to case or outer spaces, while cleaning a list
 * keeps spellings that differ in case.
 */
#include "model/emails.h"

#include <gtest/gtest.h>

namespace {

TEST(EmailsTest, FoldWhatMeansTheSamePerson) {
  EXPECT_TRUE(SamePerson(" Иван@example.org", "иван@Example.org\u00A0"));
  EXPECT_FALSE(SamePerson("ivan", "iv an"));
}

TEST(EmailsTest, CleanTheListsThatPeopleSend) {
  EXPECT_EQ(TrimmedUniqueEmails({" a ", "a", "", "\t", "A", "b"}), (std::vector<std::string>{"a", "A", "b"}));
}

}  // namespace
