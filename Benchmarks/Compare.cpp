// Runs the jobs and prints what they cost the yardstick and the driver. Below 1.0 the driver is the better one.
#include "Compare.h"

#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <fstream>

namespace {

std::vector<TJob>& AllJobs() {
  static std::vector<TJob> jobs;
  return jobs;
}

// Many jobs wait for the server, so that only the processor time shows what the client itself does.
struct TCost {
  double Seconds = 1e9;
  double ProcessorSeconds = 1e9;
  double Megabytes = 1e9;
};

double PeakMegabytes() {
  std::ifstream status("/proc/self/status");
  std::string word;
  while (status >> word && word != "VmHWM:") {
  }
  double kilobytes = 0;
  status >> kilobytes;
  return kilobytes / 1024;
}

void ForgetPeak() {
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << 5;
}

// Keeps the best of several runs: what else goes on only makes them slower.
void Measure(const std::function<void()>& side, TCost& best) {
  ForgetPeak();
  const double memory = PeakMegabytes();
  const auto start = std::chrono::steady_clock::now();
  const std::clock_t processor = std::clock();
  side();
  best.ProcessorSeconds = std::min(best.ProcessorSeconds, double(std::clock() - processor) / CLOCKS_PER_SEC);
  best.Seconds =
      std::min(best.Seconds, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  best.Megabytes = std::min(best.Megabytes, PeakMegabytes() - memory);
}

void Run(const TJob& job) {
  if (job.Prepare) job.Prepare();
  // The server may have to tidy up after one side, so they take turns in going first.
  TCost yardstick, driver;
  for (int i = 0; i < 2; ++i) {
    Measure(job.Yardstick, yardstick);
    Measure(job.Driver, driver);
    Measure(job.Driver, driver);
    Measure(job.Yardstick, yardstick);
  }
  std::printf("%-46s %9.3f %7.3f %5.2f %9.3f %7.3f %5.2f %9.0f %6.0f\n", job.Text, yardstick.Seconds, driver.Seconds,
              driver.Seconds / yardstick.Seconds, yardstick.ProcessorSeconds, driver.ProcessorSeconds,
              driver.ProcessorSeconds / yardstick.ProcessorSeconds, yardstick.Megabytes, driver.Megabytes);
  std::fflush(stdout);
}

}  // namespace

TJobs::TJobs(std::initializer_list<TJob> jobs) {
  AllJobs().insert(AllJobs().end(), jobs);
}

const TJob& JobNamed(std::string_view name) {
  const auto job = std::ranges::find(AllJobs(), name, &TJob::Name);
  if (job == AllJobs().end()) Fail("There is no job " + std::string(name));
  return *job;
}

void Fail(const std::string& message) {
  std::fprintf(stderr, "%s\n", message.c_str());
  std::exit(1);
}

int main(int argc, char** argv) {
  std::vector<TJob> chosen = argc > 1 ? std::vector<TJob>() : AllJobs();
  for (int i = 1; i < argc; ++i) chosen.push_back(JobNamed(argv[i]));
  std::printf("%-46s %23s %23s %16s\n", "", "seconds", "processor seconds", "megabytes");
  std::printf("%-46s %s %s %s\n", "", "yardstick  driver ratio", "yardstick  driver ratio", "yardstick driver");
  for (const TJob& job : chosen) Run(job);
}
