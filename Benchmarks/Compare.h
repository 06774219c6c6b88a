// A job is done in two ways: by the driver, and by a yardstick, which mostly is the server's C client library. Each
// file in Jobs names its own in a TJobs.
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

struct TJob {
  const char* Name;  // on the command line
  const char* Text;  // in the table
  std::function<void()> Yardstick;
  std::function<void()> Driver;
  std::function<void()> Prepare = {};  // runs first, and is not measured
};

struct TJobs {
  TJobs(std::initializer_list<TJob> jobs);
};

// For a job that repeats another one under other conditions.
const TJob& JobNamed(std::string_view name);

// Jobs add what they have read, so that no side skips the work.
inline uint64_t checksum = 0;

[[noreturn]] void Fail(const std::string& message);
