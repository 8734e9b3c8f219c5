#pragma once
// How materials compute layers of a terrain out of others. Whoever renders provides it.

#include "mapdoc/terrain/samples.h"
#include "mathlib/vector.h"
#include "morv0/keyvalues3.h"

struct CompositeParameter_t {
    enum Type { TEXTURE, FLOAT, VECTOR2, VECTOR3, VECTOR4, INTEGER, BOOLEAN, COLOR, COLOR_ALPHA, UNKNOWN };

    CUtlString name; // as the material has it
    Type type = UNKNOWN;
    CUtlString help;
    KeyValues3 defaultValue;        // colours as such, vectors as arrays of numbers
    float minimum = 0, maximum = 0; // the same: any value
};

struct CompositeRequest_t {
    CUtlString material; // "materials/tools/terrain/composite_Blend.kmat"
    int width = 0, height = 0, channels = 1;
    float halfHeight = 1; // of the terrain
    Vector2D terrainSize;

    struct Texture {
        CUtlString name;
        const TerrainSamples_t* samples; // null: nothing is connected, and all values are 0
    };
    std::vector<Texture> textures;
    struct Value {
        CUtlString name;
        Vector4D value; // a single number in all components, colours from 0 to 1
        bool isInteger;
    };
    std::vector<Value> values;
};

class ITerrainCompositor {
public:
    virtual std::vector<CompositeParameter_t> GetParameters(const char* material) = 0;
    // Rows begin at the terrain's far edge. False, with the samples as they were, when the material can't be drawn.
    virtual bool Render(const CompositeRequest_t& request, std::span<float> samples) = 0;

protected:
    ~ITerrainCompositor() = default;
};
// Who shows or builds maps sets it before they are opened, since layers keep the parameters that they find first. While
// it is null, nobody renders: composite layers are empty, and ground that reads them is flat, in built maps too.
inline ITerrainCompositor* g_pTerrainCompositor = nullptr;
