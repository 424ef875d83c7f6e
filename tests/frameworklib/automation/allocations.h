#pragma once

/// How often the calling thread has taken memory.
[[nodiscard]] long Allocations();
