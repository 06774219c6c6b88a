// Each type of column, in and out.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

TEST(ServerValues, ComeBack) {
  const TClient client;
  EXPECT_EQ(client.Ask("SELECT 1, 'é', NULL"), (TTextRows{{"1", "é", "NULL"}}));
}

}  // namespace
