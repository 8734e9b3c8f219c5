#pragma once
// Computes composite layers of terrains with OpenGL, which needs neither a window nor a graphics card.
//
//     std::string error;
//     const auto compositor = StandInCompositor::Create(&error); // is g_pTerrainCompositor until it goes
//
// A material says what a sample is, as an expression in GLSL, and describes the parameters in it:
//
//     "Layer0"
//     {
//         "terrain_composite"      "1"
//         "composite_description"  "One layer, as strong as you like"
//         "composite_value"        "Read(Source) * Strength"
//         "composite_parameters"
//         {
//             "Source"    { "type" "texture" }
//             "Strength"  { "type" "float" "default" "1" "min" "0" "max" "2" "help" "More makes it higher" }
//         }
//     }
//
// Other types are float2 to float4, int, bool, color and color_alpha. HasSource tells whether a layer is connected;
// without one, all of it is 0. HalfHeight is how high a value of 1 is, and TerrainSize has the terrain's sides.

#include "mapdoc/terrain/compositor.h"

#include <memory>
#include <string>

class StandInCompositor final : public ITerrainCompositor {
public:
    // Null, and what is missing, when the machine has no OpenGL 4.5.
    static std::unique_ptr<StandInCompositor> Create(std::string* error);
    ~StandInCompositor();

    std::vector<CompositeParameter_t> GetParameters(const char* material) override;
    bool Render(const CompositeRequest_t& request, std::span<float> samples) override;

private:
    StandInCompositor();
    struct State;
    std::unique_ptr<State> m_pState;
};
