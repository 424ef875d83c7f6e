#pragma once

// Places and sizes on a picture, in pixels.

struct TWFpoint {
  int x = 0, y = 0;
};
struct TWFsize {
  int width = 0, height = 0;
};
/// A rectangle. `right` and `bottom` are the first column and row that no longer belong to it.
struct TWFrect {
  int left = 0, top = 0, right = 0, bottom = 0;
};
