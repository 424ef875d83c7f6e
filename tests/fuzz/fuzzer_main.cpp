// A target under libFuzzer, which brings `main`. The last argument is the absolute path of the corpus.
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "fuzz/fuzz_target.h"

namespace {

std::unique_ptr<FuzzTarget> target;

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
  target = MakeTarget();
  // Before the static objects go that it uses.
  std::atexit([] { target.reset(); });

  const std::filesystem::path corpus = (*arguments)[*count - 1];
  if (!std::filesystem::is_directory(corpus)) return 0;
  int number = 0;
  for (const std::string& seed : target->Seeds()) {
    Require(target->Read(seed), "the reader takes seed " + std::to_string(++number));
    std::ofstream(corpus / ("seed-" + std::to_string(number)), std::ios::binary) << seed;
  }
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
  target->Read({reinterpret_cast<const char*>(bytes), size});
  return 0;
}
