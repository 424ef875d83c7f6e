#pragma once

#include "corelib/memory/allocators.h"

namespace tw {

/// The common base of the library's classes.
class Object : public memory::Managed<Object, memory::SysAllocator<Object>> {};

}  // namespace tw
