/*
 * Collects the lights and the sky of a map, also through its instances and prefabs, and hands them
 * to a path tracing scene or writes them to a KeyValues3 table. Both ways get their lights from
 * ForEachBakedLight and their sky from FindSeenHelper and FindSky, so a change to one of these
 * reaches both. Each light arrives with flags for shadows, direct light and bounced light, along
 * with its bake settings.
 */
#include "mapdoc/mapbuild/bakedlighting.h"

#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "iface/scenesystem.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/lights/lighthelpers.h"
#include "mapdoc/worldraytrace.h"
#include "pathtrace/sceneinfo.h"
#include "schemalib/serialize.h"

// --- Lights ---------------------------------------------------------------------------------------------

// A light whose bounced light is scaled counts as two: one that lights directly, and one that bounces.
template <class Emit> static void ForEachBakedLight(const CMapWorld& world, bool bounceOnly, const Emit& emit) {
    for (const LightInstance_t& instance : CollectLightInstances(world)) {
        const LightBakeSettings_t bake = ReadLightBakeSettings(*instance.entity);
        for (const BarnLightDesc_t& light : BuildBarnLights(*instance.entity, instance.path)) {
            uint8_t mode = bake.m_nCastShadows ? PATHTRACE_CAST_SHADOWS : 0;
            // Kept before the direct flag is added, so that a separate bouncing light casts the
            // same shadows but adds no direct light.
            const uint8_t shadows = mode;
            if (!bounceOnly && bake.IsDirectLightBaked()) mode |= PATHTRACE_DIRECT;
            // With a bounce scale of 1, one light does both. With a scale of 2, a light of doubled
            // colour is emitted for the bounce alone, and then the unchanged light without the
            // bounce flag. If m_nBounceLight isn't 1, only the unchanged light is emitted.
            if (bake.m_nBounceLight == 1 && bake.m_flBounceScale == 1) {
                mode |= PATHTRACE_BOUNCE;
            } else if (bake.m_nBounceLight == 1) {
                BarnLightDesc_t bounced = light;
                bounced.m_vColor = bounced.m_vColor * bake.m_flBounceScale;
                LightBakeSettings_t withoutShadow = bake;
                // The shadow index stays with the light that is emitted below. The bouncing one
                // would otherwise take a number of its own among the lights of that shadow
                // texture.
                withoutShadow.m_nBakedShadowIndex = -1;
                emit(bounced, uint8_t(shadows | PATHTRACE_BOUNCE), withoutShadow);
            }
            // Emitted in every case, even if neither the direct nor the bounce flag is set.
            // Receivers have to go by the mode.
            emit(light, mode, bake);
        }
    }
}

// --- Helpers that stand for the whole map ---------------------------------------------------------------

namespace {

template <class Helper> struct SeenHelper {
    const Helper* helper = nullptr; // null: there is none
    CMapInstancePath path{};        // to its node
};

} // namespace

// That of the map itself, or else the first one that is seen in an instance or a prefab.
template <class Helper> static SeenHelper<Helper> FindSeenHelper(const CMapWorld& world) {
    // A helper of the map itself has an empty path. One from elsewhere counts only if its node and
    // each instance on the way to it are visible.
    if (const auto* own = FindHelperInTree<Helper>(world)) return {own};
    for (const SeenNode_t& seen : world.GatherDescendantsWithInstancePaths())
        if (const auto* helper = seen.node->IsVisible() ? seen.node->template FindHelper<Helper>() : nullptr)
            if (std::ranges::all_of(seen.path, &CMapInstance::IsVisible)) return {helper, seen.path};
    return {};
}

// --- The sky --------------------------------------------------------------------------------------------

namespace {

struct SkySettings {
    CUtlString material; // "": one colour all over
    matrix3x4_t transform;
    Vector scale;
};

} // namespace

// Prefabs give the entities in them names of their own.
static CUtlString GetNameInGame(const CMapInstancePath& path, const CUtlString& name) {
    // Goes through the path from its end, and the first prefab met that way decides alone. For
    // prefab A, a plain instance and prefab B, the answer comes from B, even if B leaves names as
    // they are.
    for (auto instance = path.rbegin(); instance != path.rend(); ++instance)
        if (const auto* prefab = ElementCast<CMapPrefab>(*instance))
            return prefab->m_bFixupEntityNames ? WithPrefix(prefab->GetEntityNamePrefix().c_str(), name) : name;
    return name;
}

// An entity of that name: beside the light, or wherever the light finds it in the game.
static SeenNode_t FindSkyEntity(const CMapWorld& map, CMapNode& light, const CMapInstancePath& path,
                                const CUtlString& name) {
    // Names are compared as written in the light's own world, with no prefixes. An entity found
    // there is seen through the same instances as the light, hence the light's path.
    const CMapWorld* world = light.GetOwningWorld();
    const auto beside =
        world && !name.IsEmpty() ? world->FindEntitiesByName(name.c_str()) : CUtlVector<CMapGameDataNode*>();
    if (!beside.empty()) return {beside[0], path};
    CFGDVariableType type;
    // Only a key that refers to an entity is given the prefab's prefix. Any other text is looked
    // for as it stands, among the names that the entities have in the game.
    const bool isReference = light.GetPropertyType("skytexture", type) && IsEntityNameType(type.Innermost());
    const CUtlString wanted = isReference ? GetNameInGame(path, name) : name;
    if (!wanted.IsEmpty())
        for (const SeenNode_t& seen : map.GatherDescendantsWithInstancePaths())
            if (const auto* entity = ElementCast<CMapGameDataNode>(seen.node);
                entity && !K_stricmp_fast(GetNameInGame(seen.path, entity->GetTargetName()), wanted))
                return seen;
    return {};
}

// The sky is named by its material, or by an entity that has it and turns it.
static SkySettings FindSky(const CMapWorld& map, const SeenHelper<CBakeSkyLightHelper>& light) {
    const float brightness = light.helper->GetTextureBrightness();
    // The key may hold a material or the name of an entity. It is taken for a material until an
    // entity of that name turns up.
    SkySettings sky{light.helper->GetKeys().m_Texture, {}, {brightness, brightness, brightness}};
    const SeenNode_t seen = FindSkyEntity(map, *light.helper->GetOwnerNode(), light.path, sky.material);
    const auto* entity = ElementCast<CMapGameDataNode>(seen.node);
    if (!entity) return sky;
    // The entity's own sky replaces the key, also when it has none: the material is then empty.
    sky.material = entity->GetKeyValue("skyname") ? entity->GetKeyValue("skyname") : "";
    // The entity's matrix is relative to the map it is in, and the path's transform brings it into
    // the whole map.
    ConcatTransforms(GetInstancePathTransform(seen.path, entity), entity->GetTransformMatrix(), sky.transform);
    if (const auto* box = entity->FindHelper<CSkyboxHelper>())
        for (int i = 0; i < 3; ++i) sky.scale[i] *= box->m_vTint[i] * box->m_flTintScale;
    return sky;
}

// --- For a baker of ours --------------------------------------------------------------------------------

void BuildPathTraceScene(CMapWorld& world, CPathTraceSceneInfoBase& scene, const RayTracingEnvironment* environment,
                         bool bounceOnly) {
    // Without an environment from the caller, the world's own is updated first, which is why the
    // world can't be const here.
    scene.SetRayTracingEnvironment(environment ? environment : &world.GetRayTracing().Update());
    ForEachBakedLight(
        world, bounceOnly, [&](const BarnLightDesc_t& light, uint8_t mode, const LightBakeSettings_t& bake) {
            // Only the indices 0 to 7 are passed on. Both -1 and 8 become
            // PATHTRACE_NO_SHADOW_INDEX.
            const bool hasShadow = bake.m_nBakedShadowIndex >= 0 && bake.m_nBakedShadowIndex < 8;
            scene.AddLight(light, mode, hasShadow ? uint8_t(bake.m_nBakedShadowIndex) : PATHTRACE_NO_SHADOW_INDEX);
        });
    // If no sky light is seen, the scene keeps whatever sky values it had before the call.
    if (const auto light = FindSeenHelper<CBakeSkyLightHelper>(world); const auto* helper = light.helper) {
        const SkySettings sky = FindSky(world, light);
        // An empty name is never loaded. That case and a failed load both end with the ambient
        // colour as the sky.
        if (!sky.material.IsEmpty() && scene.LoadSky(sky.material, helper->GetKeys().m_flSunLightMinBrightness)) {
            scene.SetSkyTransform(sky.transform);
            scene.ScaleSkyColor(sky.scale);
        } else {
            scene.SetSkyColors(helper->GetAmbientColor(), helper->GetAmbientColor());
        }
        scene.m_flSkyBounceScale = helper->GetBounceScale();
        scene.m_flSkyDirectScale = helper->GetDirectScale();
        scene.ApplySkyAmbientBounce(helper->GetAmbientBounceColor());
    }
    if (const auto* occlusion = FindSeenHelper<CBakeAmbientOcclusionHelper>(world).helper) {
        const std::array<float, 3>& values = occlusion->m_Values;
        scene.SetAmbientOcclusion(occlusion->m_nMode, values[0], values[1], values[2], occlusion->m_nFlag);
    }
    scene.LoadLightCookies();
}

// --- For others -----------------------------------------------------------------------------------------

static void WriteSky(const CMapWorld& map, const SeenHelper<CBakeSkyLightHelper>& light, KeyValues3& table) {
    const CBakeSkyLightHelper& helper = *light.helper;
    const SkySettings sky = FindSky(map, light);
    // Takes types that hold nothing but floats, starting at x, because the count comes from the
    // size: 12 bytes make 3 numbers.
    const auto write = [&table](const char* name, const auto& vector) {
        table.SetMemberFloatArray(name, {&vector.x, sizeof(vector) / sizeof(float)});
    };
    // No sky is loaded here, so the key alone decides between a plain colour and a material, which
    // the reader has to load.
    if (helper.GetKeys().m_Texture.IsEmpty()) {
        write("uniform_color", helper.GetAmbientColor());
    } else {
        // Three rows of four numbers, one row after the other.
        table.SetMemberFloatArray("transform", {sky.transform[0], 12});
        write("scale", sky.scale);
        table.SetMemberString("material", sky.material);
    }
    write("bounce", helper.GetAmbientBounceColor());
    table.SetMemberFloat("bounce_scale", helper.GetBounceScale());
    table.SetMemberFloat("sun_light_min_brightness", helper.GetKeys().m_flSunLightMinBrightness);
}

// The light is a copy, since its cookie is cleared before it is saved. The cookie goes by the name
// of its texture instead, and that name is empty if there is no scene system or no such texture.
static void WriteLight(BarnLightDesc_t light, uint8_t mode, const LightBakeSettings_t& bake, int shadowLight,
                       KeyValues3& table) {
    // The number of the cookie means something in this process only.
    if (light.m_nCookie >= 0) {
        const ResourceBinding_t* texture =
            g_pSceneSystem ? g_pSceneSystem->GetLightCookieTexture(light.m_nCookie) : nullptr;
        table.SetMemberString("light_cookie", texture ? texture->name : "");
        light.m_nCookie = -1;
    }
    SaveObject(light, *table.FindOrCreateMember("barn"));
    table.SetMemberUInt("path_trace_light_flags", mode);
    table.SetMemberInt("baked_shadow_index", bake.m_nBakedShadowIndex);
    if (shadowLight >= 0) table.SetMemberUInt("baked_shadow_light_id", uint32_t(shadowLight));
    // Whatever is written for every light has to come before this return.
    if (!bake.m_bPrecomputedFieldsValid) return;
    KeyValues3& volume = *table.FindOrCreateMember("illumination_volume");
    const Quaternion orientation = AngleQuaternion(bake.m_angObbAngles);
    volume.SetMemberFloatArray("m_qOrientation", {&orientation.x, 4});
    volume.SetMemberFloatArray("m_vCenter", {&bake.m_vObbOrigin.x, 3});
    volume.SetMemberFloatArray("m_vExtent", {&bake.m_vObbExtent.x, 3});
}

void WriteBakedLighting(const CMapWorld& world, KeyValues3& table) {
    KeyValues3& sky = *table.FindOrCreateMember("ibl");
    // Set even if no sky follows, so readers find an empty table instead of a missing one.
    sky.SetToEmptyTable();
    if (const auto light = FindSeenHelper<CBakeSkyLightHelper>(world); light.helper) WriteSky(world, light, sky);
    KeyValues3& lights = *table.FindOrCreateMember("lights");
    lights.SetToEmptyArray();
    std::unordered_map<int, int> lightsOfShadow; // each shadow texture numbers its lights
    ForEachBakedLight(world, false, [&](const BarnLightDesc_t& light, uint8_t mode, const LightBakeSettings_t& bake) {
        // Counting starts at 0 for each shadow texture: lights with the indices 3, 3 and 5 get 0,
        // 1 and 0. A negative index takes no number, and the member is left out.
        const int shadow = bake.m_nBakedShadowIndex;
        WriteLight(light, mode, bake, shadow >= 0 ? lightsOfShadow[shadow]++ : -1, *lights.ArrayAddToTail());
    });
}
