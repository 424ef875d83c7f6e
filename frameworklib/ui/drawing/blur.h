#pragma once

#include <cstdint>

/// Blurs one 8-bit channel, which is a colour or the alpha, in a rectangle of a picture with 32-bit pixels.
/// Three box blurs, one after the other, come close to a Gaussian blur whose standard deviation is `radius`
/// pixels. A `radius` above 60 counts as 60.
///
/// `source` and `target` point to the channel's byte in the first pixel of a picture, and may be the same.
/// Only the rectangle of `target` changes. `stride` is the number of pixels in a row of both pictures; 0
/// stands for `width`. Any thread. Several threads may blur different channels of the same pictures at the
/// same time.
void UI_BlurChannel(const std::uint8_t* source, std::uint8_t* target, int x, int y, int width, int height,
                    int radius, int stride);
