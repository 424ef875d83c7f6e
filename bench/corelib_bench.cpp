// Hashing and encrypting 64 MB, each beside its yardstick, which is Crypto++ called directly: at least 90 %
// of its bytes per second are asked. Both ways of encrypting make new storage for their result. Appending to
// a Buffer is to take the same time per piece however many there are.

#include <benchmark/benchmark.h>
#include <cryptopp/aes.h>
#include <cryptopp/modes.h>
#include <cryptopp/sha.h>

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "corelib/crypt/crypt_manager.h"
#include "timings.h"

namespace {

using tw::crypt::CryptManager;
using tw::io::Buffer;

constexpr std::uint32_t size = 64 << 20;

template <class Work>
void Measure(benchmark::State& state, Work work) {
  const std::vector<std::uint8_t> input(size, 7);
  for (auto _ : state) benchmark::DoNotOptimize(work(input.data()));
  state.SetBytesProcessed(state.iterations() * size);
}

void HashDirectly(benchmark::State& state) {
  Measure(state, [](const std::uint8_t* input) {
    std::array<std::uint8_t, CryptoPP::SHA256::DIGESTSIZE> digest;
    CryptoPP::SHA256().CalculateDigest(digest.data(), input, size);
    return digest;
  });
}
BENCHMARK(HashDirectly)->Unit(benchmark::kMillisecond);

void Hash(benchmark::State& state) {
  Measure(state, [](const std::uint8_t* input) { return CryptManager::instance().sha256(input, size); });
}
BENCHMARK(Hash)->Unit(benchmark::kMillisecond);

void EncryptDirectly(benchmark::State& state) {
  const std::array<std::uint8_t, 32> key{};
  Measure(state, [&](const std::uint8_t* input) {
    auto out = std::make_unique_for_overwrite<std::uint8_t[]>(size);
    CryptoPP::CTR_Mode<CryptoPP::AES>::Encryption(key.data(), key.size(), key.data())
        .ProcessData(out.get(), input, size);
    return out;
  });
}
BENCHMARK(EncryptDirectly)->Unit(benchmark::kMillisecond);

void Encrypt(benchmark::State& state) {
  const tw::crypt::Key key("password", "salt");
  Measure(state, [&](const std::uint8_t* input) {
    Buffer out;
    if (!CryptManager::instance().encrypt(key, input, size, out, false)) state.SkipWithError("failed");
    return out;
  });
}
BENCHMARK(Encrypt)->Unit(benchmark::kMillisecond);

void Append(benchmark::State& state) {
  const std::array<char, 16> piece{};
  for (auto _ : state) {
    Buffer buffer;
    for (std::int64_t i = 0; i < state.range(); ++i) buffer.append(piece.data(), piece.size());
    benchmark::DoNotOptimize(buffer.data());
  }
  state.SetItemsProcessed(state.iterations() * state.range());
  state.SetComplexityN(state.range());
}
BENCHMARK(Append)->RangeMultiplier(16)->Range(1 << 10, 1 << 22)->Complexity(benchmark::oN);

}  // namespace

int main(int argc, char** argv) {
  const Timings times(argc, argv);
  const auto rate = [&](const char* name) { return size / times.Us(name); };
  ReportRatio("hashing", rate("Hash"), "Crypto++", rate("HashDirectly"), "MB/s", {Limit::atLeast, 0.9});
  ReportRatio("encrypting", rate("Encrypt"), "Crypto++", rate("EncryptDirectly"), "MB/s",
              {Limit::atLeast, 0.9});
  // Fewer pieces fit into memory that the process has already, which is much cheaper.
  const auto piece = [&](int count) { return times.Ns("Append/" + std::to_string(count)) / count; };
  ReportRatio("appending one of 4 million pieces", piece(1 << 22), "one of 65,536", piece(1 << 16), "ns");
}
