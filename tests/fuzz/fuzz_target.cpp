/*
 * Cuts fuzz input into pieces from the front, and ends the process when a required condition
 * fails.
 */
#include "fuzz/fuzz_target.h"

#include <cstdlib>
#include <iostream>

void Require(bool holds, std::string_view what) {
  if (holds) return;
  std::cerr << "Does not hold: " << what << std::endl;
  std::abort();
}

std::string_view Take(std::string_view& bytes, std::size_t count) {
  const std::string_view taken = bytes.substr(0, count);
  // Goes by the size taken, since `count` may exceed what is left.
  bytes.remove_prefix(taken.size());
  return taken;
}

std::uint8_t TakeByte(std::string_view& bytes) {
  return bytes.empty() ? 0 : static_cast<std::uint8_t>(Take(bytes, 1)[0]);
}
