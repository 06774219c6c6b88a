// A table of a million rows, for the jobs that read.
#pragma once

#include "Sides.h"

inline constexpr char kMillionRows[] = "SELECT i, big, d, dec_, name, moment FROM million";

// Once for the server's data: a table that is there is whole.
inline void MakeMillion() {
  TLibrary().Run(
      "CREATE TABLE IF NOT EXISTS million (i INT, big BIGINT, d DOUBLE, dec_ DECIMAL(12,2), name VARCHAR(30), "
      "moment DATETIME) ENGINE=MyISAM "
      "SELECT seq i, seq * 4294967296 big, seq / 7 d, seq / 100 dec_, CONCAT('customer number ', seq) name, "
      "TIMESTAMP '2024-01-01 00:00:00' + INTERVAL seq SECOND moment FROM seq_1_to_1000000");
}
