/*
 * Turns the materials of a ray tracing environment into plain records of the light they reflect,
 * let through and emit. AddEnvironmentMaterials walks the triangles and the placed environments,
 * AddMaterial makes one record per resource, and ReadMaterial fills it from the host's material
 * system. Textures that a record needs go through AddTexture, which unpacks one mipmap to RGBA
 * bytes and returns its place in a shared list. Records refer to textures by that place, so
 * entries of the list must keep their order.
 */
#include "pathtrace/materiallookup.h"

#include "bitmap/convertimage.h"
#include "compiledtexture.h"
#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "iface/renderdevice.h"
#include "iface/resourcesystem.h"
#include "mathlib/color.h"
#include "morv0/logging.h"
#include "morv0/stringtoken.h"

namespace {

// A texture that stands in for a constant.
Vector GetTextureColor(const ResourceBinding_t* texture) {
    if (g_pRenderDevice) return g_pRenderDevice->GetTextureColor(texture);
    Warning("The light of %s is left out: this host can't tell the colour of a texture\n", texture->name);
    return {};
}

// The getter's own result is dropped, so `value` has to hold the fallback beforehand: it comes
// back unchanged when the getter doesn't write to it.
template <class T, class Get> T Read(const IMaterial2& material, Get get, const char* name, T value = {}) {
    (material.*get)(CUtlStringToken(name), &value);
    return value;
}

} // namespace

void CPathTraceMaterialLookup::AddMaterial(const ResourceBinding_t* resource) {
    if (!resource) return;
    // The entry is made before the host is asked. A material that the host doesn't know thus keeps
    // the defaults and isn't asked for again until RemoveAllMaterials.
    const auto [place, isNew] = m_Materials.try_emplace(resource);
    if (!isNew) return;
    const IMaterial2* source = g_pMaterialSystem2 ? g_pMaterialSystem2->GetMaterial(resource) : nullptr;
    if (!source) return;
    place->second.name = K_FileBase(resource->name);
    ReadMaterial(*source, place->second);
}

void CPathTraceMaterialLookup::ReadMaterial(const IMaterial2& source, PathTraceMaterial_t& material) {
    auto getTexture = [&](const char* name) {
        return Read<const ResourceBinding_t*>(source, &IMaterial2::GetTexture, name);
    };
    auto getFloat = [&](const char* name, float missing) { return Read(source, &IMaterial2::GetFloat, name, missing); };

    // A constant goes before the texture. With a texture both forms are kept: one colour for all
    // of it in albedo, and its texels in the list.
    if (!source.GetVector(CUtlStringToken("LightSim_Albedo"), &material.albedo)) {
        if (const auto* texture = getTexture("LightSim_DiffuseAlbedoTexture")) {
            material.albedo = GetTextureColor(texture);
            material.albedoTexture = AddTexture(texture, USE_RED | USE_GREEN | USE_BLUE | GAMMA_TO_LINEAR);
        }
    }
    // Below 1, so that no surface sends on all the light it gets: 1.2 becomes 0.99, and -0.1
    // becomes 0.
    material.albedo = VectorMax(VectorMin(material.albedo, {0.99f, 0.99f, 0.99f}), {});

    material.tint = Read(source, &IMaterial2::GetVector, "LightSim_MaterialTint", Vector(1, 1, 1));
    // Green is looked for when the material has no red mask. It has to set the channel too, which
    // is 0 by default.
    if (const auto* red = getTexture("LightSim_TintMaskTextureR")) {
        material.tintMaskTexture = AddTexture(red, USE_RED);
    } else if (const auto* green = getTexture("LightSim_TintMaskTextureG")) {
        material.tintMaskTexture = AddTexture(green, USE_GREEN);
        material.tintMaskChannel = 1;
    }

    // Tint and scale below multiply this colour, so without the texture the material stays dark
    // whatever they are.
    if (const auto* texture = getTexture("LightSim_SelfIllumTexture"))
        material.selfIllum = VectorMax(GetTextureColor(texture), {});
    material.selfIllum *= Read(source, &IMaterial2::GetVector, "LightSim_SelfIllumTint", Vector(1, 1, 1));
    material.selfIllum *= getFloat("LightSim_SelfIllumScale", 1);

    const bool isSeeThrough = Read<int32_t>(source, &IMaterial2::GetInt, "alphatest") != 0 ||
                              Read<int32_t>(source, &IMaterial2::GetInt, "translucent") != 0;
    // Opaque materials leave with opacity 1 even if they name another. For the rest a texture goes
    // before the constant, and a missing constant counts as 0, which lets all light through.
    if (!isSeeThrough) return;
    if (const auto* texture = getTexture("LightSim_Opacity_A"))
        material.opacityTexture = AddTexture(texture, USE_ALPHA | HIGH_RESOLUTION);
    else
        material.opacity = std::clamp(getFloat("LightSim_Opacity", 0), 0.0f, 1.0f);
}

void CPathTraceMaterialLookup::AddEnvironmentMaterials(const RayTracingEnvironment& environment) {
    // Skipping a value equal to its neighbour saves a lookup; AddMaterial drops the other repeats.
    // A, A, B, A gives calls for A, B and A, the last without effect. A value of 0 becomes a null
    // resource, which is ignored.
    auto add = [&](std::span<const uint64_t> materials) {
        for (size_t i = 0; i < materials.size(); ++i)
            if (i == 0 || materials[i] != materials[i - 1])
                AddMaterial(reinterpret_cast<const ResourceBinding_t*>(materials[i]));
    };
    add(environment.m_TriangleUserValues);
    for (const auto& instance : environment.Instances()) {
        add(instance->m_RemapTo);
        if (instance->m_pEnvironment) AddEnvironmentMaterials(*instance->m_pEnvironment);
    }
}

// The pointer outlasts further additions, because the map doesn't move its elements, but not
// RemoveAllMaterials.
const PathTraceMaterial_t* CPathTraceMaterialLookup::FindMaterial(const ResourceBinding_t* resource) const {
    const auto found = m_Materials.find(resource);
    return found == m_Materials.end() ? nullptr : &found->second;
}

int CPathTraceMaterialLookup::AddTexture(const ResourceBinding_t* resource, uint32_t use) {
    // Of the use flags, HIGH_RESOLUTION and GAMMA_TO_LINEAR change what is loaded; the colour
    // flags just make separate entries. Failures aren't remembered, so the next request reads the
    // file again.
    if (const auto known = m_TextureOfUse.find({resource, use}); known != m_TextureOfUse.end()) return known->second;
    const std::string fileName = GetCompiledFileName(resource);
    const auto source = ReadCompiledTexture(resource);
    if (!source) {
        Warning("CPathTraceMaterialLookup::AddTexture - failed to read %s\n", fileName.c_str());
        return -1;
    }
    if (source->depth != 1) return -1;

    const int limit = use & HIGH_RESOLUTION ? 1024 : 32;
    auto isSmallEnough = [&](int level) {
        return std::max(source->GetWidth(level), source->GetHeight(level)) <= limit;
    };
    // Takes the first level that fits, or else the last one there is. With a limit of 32,
    // 2048x1024 ends at level 6 as 32x16; with just four levels it stays at 256x128, which is
    // logged.
    int level = 0;
    while (!isSmallEnough(level) && level + 1 < source->mipCount) ++level;
    PathTraceTexture_t texture{resource, source->GetWidth(level), source->GetHeight(level), {}};
    if (!isSmallEnough(level))
        Msg("Texture %s doesn't have mipmaps down to %i, loaded %ix%i \n",
            fileName.c_str(),
            limit,
            texture.width,
            texture.height);

    texture.texels.SetCount(texture.width * texture.height * 4);
    if (!ImageLoader::ConvertImage(source->GetFace(level).data(),
                                   source->format,
                                   texture.texels.data(),
                                   IMAGE_FORMAT_RGBA8888,
                                   texture.width,
                                   texture.height)) {
        Warning("CPathTraceMaterialLookup::AddTexture - failed to convert to RGBA8888 %s\n", fileName.c_str());
        return -1;
    }
    // Alpha, each fourth byte, is no colour and stays. The result is cut to a whole number: 128
    // becomes 55, and 12 becomes 0.
    if (use & GAMMA_TO_LINEAR)
        for (int i = 0; i < texture.texels.Count(); ++i)
            if (i % 4 != 3) texture.texels[i] = uint8_t(SrgbGammaToLinear(float(texture.texels[i]) / 255) * 255);
    return m_TextureOfUse[{resource, use}] = m_Textures.AddToTail(std::move(texture));
}
