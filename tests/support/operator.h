#pragma once

#include <future>
#include <utility>

#include "frameworklib/core/mandate.h"

/// std::async for somebody who works beside the test's thread, and has a mandate of his own.
template <class F>
auto AsOperator(F work) {
  return std::async(std::launch::async, [work = std::move(work)] {
    const TWFmandate::Scope scope{TWFmandate()};
    return work();
  });
}
