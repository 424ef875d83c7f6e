#include <cstdlib>

/// Runs while the library is loaded.
[[gnu::constructor, gnu::noinline]] static void startUp() {
  std::abort();
}
