#pragma once

// In pixels.

struct TWFpoint {
  int x = 0, y = 0;
};
struct TWFsize {
  int width = 0, height = 0;
};
/// `right` and `bottom` lie just outside.
struct TWFrect {
  int left = 0, top = 0, right = 0, bottom = 0;
};
