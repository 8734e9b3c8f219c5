#pragma once
// What a light baker needs to know of materials: how much light they reflect, let through and emit.

#include "mathlib/vector.h"
#include "morv0/strings.h"
#include "morv0/vector.h"
#include "raytrace/raytrace.h"

#include <map>
#include <unordered_map>

struct ResourceBinding_t;

struct PathTraceTexture_t {
    const ResourceBinding_t* resource = nullptr;
    int width = 0, height = 0;
    CUtlVector<uint8_t> texels; // RGBA, four bytes each
};

// Textures are places in the lookup's list, -1 for none.
struct PathTraceMaterial_t {
    CUtlString name;
    Vector albedo; // from 0 to 0.99
    Vector tint{1, 1, 1};
    Vector selfIllum; // emitted light
    float opacity = 1;
    int albedoTexture = -1;
    int opacityTexture = -1; // in its alpha
    int tintMaskTexture = -1;
    int tintMaskChannel = 0; // 0 red, 1 green
};

class CPathTraceMaterialLookup {
public:
    // Materials that the host hasn't loaded are black and opaque.
    void AddMaterial(const ResourceBinding_t* resource);
    // The materials of the environment and of all that are placed in it.
    void AddEnvironmentMaterials(const RayTracingEnvironment& environment);
    const PathTraceMaterial_t* FindMaterial(const ResourceBinding_t* resource) const; // null when it was never added
    int GetMaterialCount() const { return int(m_Materials.size()); }
    void RemoveAllMaterials() { m_Materials.clear(); } // keeps the textures

    const CUtlVector<PathTraceTexture_t>& GetTextures() const { return m_Textures; }

private:
    // How a texture is used. One that is used in several ways is there several times.
    enum TextureUse : uint32_t {
        USE_RED = 1,
        USE_GREEN = 2,
        USE_BLUE = 4,
        USE_ALPHA = 8,
        HIGH_RESOLUTION = 16,
        GAMMA_TO_LINEAR = 32,
    };
    void ReadMaterial(const class IMaterial2& source, PathTraceMaterial_t& material);
    int AddTexture(const ResourceBinding_t* resource, uint32_t use);

    std::unordered_map<const ResourceBinding_t*, PathTraceMaterial_t> m_Materials;
    std::map<std::pair<const ResourceBinding_t*, uint32_t>, int> m_TextureOfUse;
    CUtlVector<PathTraceTexture_t> m_Textures;
};
