#pragma once

#include <cstdint>

/// Blurs one 8-bit channel of a rectangle of 32-bit pixels: three box blurs that come close to a Gaussian
/// whose standard deviation is `radius` pixels. `source` and `target` point to the channel's byte of the
/// first pixel, and may be the same; only the rectangle of `target` changes. `stride` pixels a row, 0:
/// `width`. Any thread.
void UI_BlurChannel(const std::uint8_t* source, std::uint8_t* target, int x, int y, int width, int height,
                    int radius, int stride);
