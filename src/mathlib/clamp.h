#pragma once

// x within its bounds. What is not a number becomes the lower bound, so that it spreads no further.
constexpr float ClampFloat(float x, float lo, float hi) { return !(x >= lo) ? lo : x < hi ? x : hi; }
