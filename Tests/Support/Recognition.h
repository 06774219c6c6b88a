// The questions to SQLGetInfo by which the driver knows an application. A driver manager adds some of its own, so
// this is for tests that go without one.
#pragma once

#include "Support/Client.h"

using TQuestions = std::vector<SQLUSMALLINT>;

inline const TQuestions kStudioAtConnect = {23, 24,  81,  79,  83,  78,  81,  72,  82, 44,
                                            43, 144, 150, 167, 146, 151, 168, 111, 16};
inline const TQuestions kStudioLater = {23, 24, 46, 17, 5, 12, 93};

inline void AskAll(SQLHDBC connection, const TQuestions& questions) {
  for (const SQLUSMALLINT type : questions) SQLGetInfo(connection, type, nullptr, 0, nullptr);
}

inline void ActAsManagementStudio(const TClient& client) {
  AskAll(client.Handle(), kStudioAtConnect);
  AskAll(client.Handle(), kStudioLater);
}
