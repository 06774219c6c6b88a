#include "ASN1/Oids.h"

#include <gtest/gtest.h>

using namespace kelvorn;

TEST(Oids, HaveNamesInBothDirections) {
  EXPECT_EQ(OidToFriendlyName("2.5.4.3"), "CN");
  EXPECT_EQ(OidToFriendlyName("2.5.4.8"), "S");
  EXPECT_EQ(OidToFriendlyName("1.2.3.4"), "");
  EXPECT_EQ(FriendlyNameToOid("cn"), "2.5.4.3");
  EXPECT_EQ(FriendlyNameToOid("no such name"), "");
  // Three have this name, and the oldest answers to it.
  EXPECT_EQ(OidToFriendlyName("2.5.29.19"), "Basic Constraints");
  EXPECT_EQ(FriendlyNameToOid("Basic Constraints"), "2.5.29.10");
}
