#include "toolrender/layers.h"

#include <gtest/gtest.h>

namespace {

TEST(ToolLayers, EachTokenHasItsLayer) {
    for (int layer = 0; layer < TOOLLAYER_COUNT; ++layer) EXPECT_EQ(FindToolLayer(GetToolLayerToken(layer)), layer);
    EXPECT_EQ(FindToolLayer(CUtlStringToken("unknown")), TOOLLAYER_NONE);
    EXPECT_EQ(GetToolLayerToken(TOOLLAYER_COUNT), CUtlStringToken());
}

} // namespace
