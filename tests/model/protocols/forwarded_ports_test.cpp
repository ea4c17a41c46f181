/*
 * Checks that typed text becomes a sorted list of distinct ports, with unreadable pieces and
 * reversed ranges skipped.
 */
#include "model/protocols/forwarded_ports.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(ForwardedPortsTest, ReadsWhatPeopleType) {
  EXPECT_THAT(ForwardedPorts("80, 443;8000-8002,80,abc,0,70000,9-8").Expand(),
              ElementsAre(80, 443, 8000, 8001, 8002));
  EXPECT_THAT(ForwardedPorts("+80 , 0443, 7 - 8").Expand(), ElementsAre(7, 8, 80, 443));
  EXPECT_THAT(ForwardedPorts("100-90, -5, 5-, 80x, ;").Expand(), IsEmpty());
}

TEST(ForwardedPortsTest, OfTooManyTheFirstHundredCount) {
  const ForwardedPorts ports("1-200");
  EXPECT_TRUE(ports.ExceedCap());
  EXPECT_EQ(ports.Expand().size(), 100u);
  EXPECT_EQ(ports.Expand().back(), 100);
  // Include isn't bound by the cap: 150 belongs to the range although Expand stops at 100.
  EXPECT_TRUE(ports.Include(150));
  // Distinct ports are counted, so the overlap adds nothing and 100 just fits.
  EXPECT_FALSE(ForwardedPorts("1-100, 50-60").ExceedCap());
}

}  // namespace
