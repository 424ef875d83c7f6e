#pragma once

#include "corelib/memory/allocators.h"

namespace tw {

/// The base of many classes in this library. It gives them a virtual destructor, and lets `new` take their
/// storage from std::malloc.
class Object : public memory::Managed<Object, memory::SysAllocator<Object>> {};

}  // namespace tw
