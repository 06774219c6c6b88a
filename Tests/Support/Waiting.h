// For tests that must hold on a busy machine.
#pragma once

#include <unistd.h>

#include <atomic>
#include <chrono>
#include <ctime>
#include <fstream>
#include <future>
#include <memory>
#include <string>
#include <thread>

// False when the condition has not come true in a time that is long on any machine.
bool Await(const auto& condition) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return true;
}

// Begins a step that has to wait for something, and comes back when it does.
auto StartWaiting(auto step) {
  const auto thread = std::make_shared<std::atomic<pid_t>>(0);
  auto result = std::async(std::launch::async, [=] {
    *thread = gettid();
    return step();
  });
  const auto isAsleep = [&] {
    std::string number, name, state;
    std::ifstream("/proc/self/task/" + std::to_string(*thread) + "/stat") >> number >> name >> state;
    return state == "S";
  };
  Await(isAsleep);
  return result;
}

// Whether such a step comes to its end. It should wait for 2 minutes at most, so that a test can tell.
bool IsWoken(const auto& step) {
  return step.wait_for(std::chrono::minutes(1)) == std::future_status::ready;
}

double SecondsOf(const auto& step) {
  const auto start = std::chrono::steady_clock::now();
  step();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// What a step computes takes as long on a busy machine.
double ProcessorSecondsOf(const auto& step) {
  const std::clock_t start = std::clock();
  step();
  return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

// An attempt answers its seconds. A busy machine can make any of them slow, but none fast: one within the limit will
// do.
bool CanEndWithin(double seconds, const auto& attempt) {
  for (int i = 0; i < 5; ++i)
    if (attempt() < seconds) return true;
  return false;
}
