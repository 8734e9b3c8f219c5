#pragma once
// What loaded materials say about themselves.

#include "iface/vertexformat.h"
#include "morv0/stringtoken.h"

#include <span>

struct ResourceBinding_t;
struct Vector;

// Names are those of the material's parameters, in any letter case. Each returns false, and leaves the value as it is,
// when the material has no such parameter.
class IMaterial2 {
public:
    virtual bool GetInt(CUtlStringToken name, int32_t* value) const = 0;
    virtual bool GetFloat(CUtlStringToken name, float* value) const = 0;
    virtual bool GetVector(CUtlStringToken name, Vector* value) const = 0;
    virtual bool GetTexture(CUtlStringToken name, const ResourceBinding_t** value) const = 0; // never null when true

    // The names of the vertex data that the material reads; null while the host doesn't know them.
    virtual const char* const* GetVertexInputs(int32_t* /*count*/) const { return nullptr; }
    // Of the texture that stands for the material, in texels.
    virtual bool GetTextureSize(int32_t* /*width*/, int32_t* /*height*/) const { return false; }
    // Such as "PhysicsSurfaceProperties". The text stays as long as the material.
    virtual bool GetString(CUtlStringToken /*name*/, const char** /*value*/) const { return false; }

    // Until then it can't be drawn. One whose loading has failed never gets ready.
    virtual bool IsReady() const { return true; }
    // As GetVertexInputs, with what meshes call them.
    virtual std::span<const ShaderVertexInput_t> GetShaderInputs() const { return {}; }
    // How many units of a map the texture covers at first.
    virtual bool GetMappingSize(float* /*width*/, float* /*height*/) const { return false; }

protected:
    ~IMaterial2() = default;
};

class IMaterialSystem2 {
public:
    static constexpr const char* VERSION = "KMaterialSystem2_001";

    // The material behind a "kmat" resource; null while it isn't loaded.
    virtual const IMaterial2* GetMaterial(const ResourceBinding_t* resource) = 0;
    // Gets on with what is loading. False: nothing was left to do.
    virtual bool ProcessPendingWork() { return false; }

protected:
    ~IMaterialSystem2() = default;
};
