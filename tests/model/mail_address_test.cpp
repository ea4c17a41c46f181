/*
 * Gives texts to MailAddress::Parse: first those it must split into a name and an address, then
 * those it must refuse as a whole.
 */
#include "model/mail_address.h"

#include <gtest/gtest.h>

namespace {

TEST(MailAddress, ReadsOneAddressWithOrWithoutAName) {
  const struct {
    const char* Text;
    const char* Name;
    const char* Address;
  } cases[] = {
      {"a@example.org", "", "a@example.org"},
      {" first.last+tag@example.org ", "", "first.last+tag@example.org"},
      {"<a@example.org>", "", "a@example.org"},
      {"The Panel <a@example.org>", "The Panel", "a@example.org"},
      {"\"Panel, \\\"big\\\"\" <a@example.org>", "Panel, \"big\"", "a@example.org"},
      {"Jörg <a@example.org>", "Jörg", "a@example.org"},
      {"\"a b\"@example.org", "", "\"a b\"@example.org"},
      {"a@[192.0.2.1]", "", "a@[192.0.2.1]"},
  };
  for (const auto& [text, name, address] : cases) {
    const auto read = MailAddress::Parse(text);
    // Ends the test on a failed parse, because the next lines dereference the result.
    ASSERT_TRUE(read) << text;
    EXPECT_EQ(read->Name, name);
    EXPECT_EQ(read->Address, address);
  }
  // A line break is refused wherever it stands, since in a mail header the text after it could
  // begin a header of its own. A comma in a name passes only inside quotes, as in the table above.
  for (const char* text : {"", "a", "@b", "a@", "a@b, c@d", "a b@c", "a..b@c", "<a@b", "a@b>", "x, y <a@b>",
                           "<a@b> x", "a@b\r\nBcc: c@d", "x\n<a@b>", "\"x\" y <a@b>", "<>"})
    EXPECT_FALSE(MailAddress::Parse(text)) << text;
}

}  // namespace
