// How the work on stored rows grows with their number: the processor's nanoseconds for each row, among 10,000 and
// among a million. With n log n the second is 1.5 times the first, and more once the rows outgrow the processor's
// caches; with n squared it would be 100 times.
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <random>

#include "Data/MemData.h"

using namespace rynx;

namespace {

std::mt19937 numbers;

TRecord RandomRecord() {
  const std::optional<std::string> number = std::to_string(numbers() % 1'000'000), name = "customer " + *number;
  return TRecord(std::vector<TWireValue>{number, name});
}

void Fill(TMemData& data, size_t rows) {
  for (size_t i = 0; i < rows; ++i) data.AppendRecord(RandomRecord().Values());
}

void ChangeAll(TMemData& data, size_t rows) {
  for (TItem item = 1; item <= rows; ++item)
    item % 4 ? data.UpdateRecord(item, RandomRecord()) : data.DeleteRecord(item);
}

void GatherChanges(TMemData& data, size_t rows) {
  data.SetIndexFieldNames("N");
  data.SetCachedUpdates(true);
  data.Events().OnApplyRecord = [](auto&&...) { return urApplied; };
  ChangeAll(data, rows);
}

void Jump(TMemData& data, size_t rows) {
  for (size_t i = 0; i < rows; ++i) {
    data.SetRecordNo(1 + numbers() % rows);
    if (data.RecordNoOf(data.CurrentItem()) == 0) std::abort();
  }
}

void Sort(TMemData& data, size_t) {
  data.SetIndexFieldNames("N");
}

const struct TJob {
  const char* Text;
  void (*Prepare)(TMemData&, size_t rows);  // not measured
  void (*Run)(TMemData&, size_t rows);
} kJobs[] = {
    {"make and append", nullptr, Fill},
    {"jump to a row", nullptr, Jump},
    {"jump to a row, sorted", Sort, Jump},
    {"filter", nullptr, [](TMemData& data, size_t) { data.SetFilterText("N > 250000 AND NAME LIKE '%1%'"); }},
    {"sort numbers", nullptr, Sort},
    {"sort texts", nullptr, [](TMemData& data, size_t) { data.SetIndexFieldNames("NAME CIS"); }},
    {"update or delete, sorted", Sort, ChangeAll},
    {"apply and commit, sorted", GatherChanges, [](TMemData& data, size_t) { data.CommitUpdates(); }},
    {"cancel, sorted", GatherChanges, [](TMemData& data, size_t) { data.CancelUpdates(); }},
};

double NanosecondsPerRow(const TJob& job, size_t rows, int rounds) {
  std::clock_t spent = 0;
  for (int round = 0; round < rounds; ++round) {
    TMemData data({{"N", "", dtInt32}, {"NAME", "", dtAStr}});
    Fill(data, rows);
    if (job.Prepare) job.Prepare(data, rows);
    const std::clock_t start = std::clock();
    job.Run(data, rows);
    spent += std::clock() - start;
  }
  return 1e9 * spent / CLOCKS_PER_SEC / rounds / rows;
}

}  // namespace

int main() {
  std::printf("%-26s %10s %10s %6s\n", "ns for each row", "10,000", "1,000,000", "ratio");
  for (const TJob& job : kJobs) {
    const double few = NanosecondsPerRow(job, 10'000, 10), many = NanosecondsPerRow(job, 1'000'000, 1);
    std::printf("%-26s %10.0f %10.0f %6.1f\n", job.Text, few, many, many / few);
  }
}
