// A target without a fuzzer: its seeds, and damaged copies of them that are the same in every run.
#include <algorithm>
#include <iterator>
#include <random>

#include "fuzz/fuzz_target.h"

namespace {

constexpr std::size_t damagedCopies = 200;

void Damage(std::string& bytes, std::minstd_rand& random) {
  if (bytes.empty()) return;
  constexpr char edges[] = {'\0', '\x01', '\x7F', '\x80', '\xFF', '\n', '-', '9'};
  const std::size_t at = random() % bytes.size();
  const std::size_t length = std::min<std::size_t>(1 + random() % 4, bytes.size() - at);
  switch (random() % 8) {
    case 0:
      bytes.resize(at);
      break;
    case 1:
      bytes.erase(at, length);
      break;
    case 2:
      bytes.insert(at, bytes.substr(random() % bytes.size(), 8 * length));
      break;
    case 3:
    case 4:
      bytes[at] ^= static_cast<char>(1 << random() % 8);
      break;
    default:
      bytes.replace(at, length, length, edges[random() % std::size(edges)]);
  }
}

}  // namespace

int main() {
  const auto target = MakeTarget();
  const std::vector<std::string> seeds = target->Seeds();
  for (std::size_t i = 0; i < seeds.size(); ++i) {
    Require(target->Read(seeds[i]), "the reader takes seed " + std::to_string(i + 1));
  }
  std::minstd_rand random;
  for (std::size_t i = 0; i < damagedCopies; ++i) {
    std::string bytes = seeds[i % seeds.size()];
    for (auto count = 1 + random() % 4; count > 0; --count) Damage(bytes, random);
    // With no room behind it, so that the address sanitizer sees a read beyond the end.
    const std::vector<char> exact(bytes.begin(), bytes.end());
    target->Read({exact.data(), exact.size()});
  }
}
