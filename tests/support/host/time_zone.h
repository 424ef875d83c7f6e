/*
 * Sets TZ for a test and puts the former value back afterwards.
 */
#pragma once

#include <cstdlib>
#include <ctime>
#include <string>

/// The process's time zone while the object lives.
class TimeZone {
 public:
  explicit TimeZone(const char* rule) {
    if (const char* zone = std::getenv("TZ")) previous_ = zone;
    set(rule);
  }
  ~TimeZone() { set(previous_.empty() ? nullptr : previous_.c_str()); }
  TimeZone(const TimeZone&) = delete;
  TimeZone& operator=(const TimeZone&) = delete;

 private:
  static void set(const char* rule) {
    rule ? setenv("TZ", rule, 1) : unsetenv("TZ");
    // localtime_r need not look at TZ itself, so the C library is told here.
    tzset();
  }
  std::string previous_;
};
