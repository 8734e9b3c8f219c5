#pragma once
// Pictures of the sky as light bakers read them.
//
// They are twice as wide as high. Row 0 looks up, and the direction turns clockwise along a row, seen from above.

#include "bitmap/floatbitmap.h"
#include "mathlib/vector.h"
#include "morv0/text.h"

#include <optional>

struct ResourceBinding_t;

// The direction of a texel, for a picture of that size.
Vector GetSkyDirection(int x, int y, int width, int height);

// The name is that of a sky material, or of an image of the content: a picture as above, or the six sides of a cube as
// a cross or one below the other. Texels with a channel above the threshold become black. The longer side gets
// `sizeLimit` texels at most. Nothing, after a warning, when that fails.
std::optional<FloatBitMap_t> LoadSkyTexture(TextView name, float sunThreshold, int sizeLimit);

// The sides of a cube map one below the other. `textureFormat` is what the sky material says about its colours.
std::optional<FloatBitMap_t> LoadSkyCubeTexture(const ResourceBinding_t* texture, int textureFormat);
