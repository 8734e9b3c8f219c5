/*
 * Answers what smart props ask about the map while they are evaluated, and keeps the markup
 * attributes of nodes. A ray comes in the coordinates of the view, is turned into the world's,
 * traced there, and its hit is turned back. The environments for tracing are shared by all
 * evaluators that live at the same time. Markup is stored in a node's unknown data and merged from
 * the node through its parents and then the instances.
 */
#include "mapdoc/smartprops/surroundings.h"

#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/worldraytrace.h"
#include "morv0/commandline.h"
#include "schemalib/serialize.h"

// While smart props are evaluated nothing else changes in a map, so the first of them that asks prepares it for all.
class CPreparedWorlds {
public:
    // The static pointer is weak: once the last CMapSurroundings is gone, the next one starts with
    // an empty set and so sees what has changed in the map. Nothing is locked here, so calls must
    // come from one thread.
    static std::shared_ptr<CPreparedWorlds> GetCurrent() {
        static std::weak_ptr<CPreparedWorlds> s_pCurrent;
        std::shared_ptr<CPreparedWorlds> current = s_pCurrent.lock();
        if (!current) s_pCurrent = current = std::make_shared<CPreparedWorlds>();
        return current;
    }
    const RayTracingEnvironment& Get(CMapWorld& world) {
        // Held during Update() too, so a second job that asks for the same world waits for the
        // result instead of preparing it again.
        const std::lock_guard lock(m_Mutex);
        const RayTracingEnvironment*& environment = m_Environments[&world];
        if (!environment) environment = &world.GetRayTracing().Update();
        return *environment;
    }

private:
    std::mutex m_Mutex;
    std::unordered_map<CMapWorld*, const RayTracingEnvironment*> m_Environments;
};

CMapSurroundings::CMapSurroundings(CMapWorld& world, const matrix3x4_t& toView)
    : m_pWorlds(CPreparedWorlds::GetCurrent()), m_World(world), m_ToView(toView) {
    MatrixInverseGeneral(toView, m_ToWorld);
}

bool CMapSurroundings::TraceRay(const SmartPropTraceRay_t& ray, SmartPropTraceResult_t& result) {
    static constexpr uint32_t kExcluded[] = {0x100, 0x1000, 0x20, 0x1, 0x8000000, 0x4000, 0x8}; // by the query's bits
    RayTracingBatch batch{.cull = RayCull::Back};
    // Bit i of the query picks entry i: flags of 5, bits 0 and 2, exclude 0x100 | 0x20.
    for (size_t i = 0; i < std::size(kExcluded); ++i)
        if (ray.flags >> i & 1) batch.excludeFlags |= kExcluded[i];
    const Vector start = m_ToWorld.TransformVector(ray.start), along = m_ToWorld.RotateVector(ray.direction);
    // Fetched at the first ray, so a smart prop that casts none doesn't have the world prepared.
    // Several threads may get here at once, and call_once lets one of them do it.
    std::call_once(m_HasEnvironment, [this] { m_pEnvironment = &m_pWorlds->Get(m_World); });
    RayHit hit;
    m_pEnvironment->AddRayToBatch(batch, start, start + along * ray.length, &hit);
    m_pEnvironment->FlushRayBatch(batch);
    if (!hit.IsHit()) return false;
    // The distance is measured in the world, so the direction is normalized first: the matrix may
    // have scaled it.
    result = {m_ToView.TransformVector(start + VectorNormalized(along) * hit.distance),
              VectorNormalized(m_ToView.RotateVector(hit.normal)),
              hit.userValue};
    return true;
}

bool CMapSurroundings::IsExperimentalEnabled() {
    static const bool isEnabled = CommandLine().HasParm("-experimental_smartprops");
    return isEnabled;
}

CUtlString CMapSurroundings::GetSurfaceProperty(uint64_t surfaceMaterial) {
    // The number is a pointer to the material's resource. Zero, no material system, an unknown
    // material or a missing attribute all end in an empty name.
    const auto* resource = reinterpret_cast<const ResourceBinding_t*>(surfaceMaterial);
    const IMaterial2* material = resource && g_pMaterialSystem2 ? g_pMaterialSystem2->GetMaterial(resource) : nullptr;
    const char* name = "";
    return material && material->GetString(CUtlStringToken("PhysicsSurfaceProperties"), &name) ? name : "";
}

static constexpr const char* kMarkup = "markupAttributes";

CMarkupAttributes GetMarkupAttributes(const CMapNode& node) {
    const KeyValues3* stored = node.FindUnknownData(kMarkup);
    CMarkupAttributes attributes;
    // If loading fails halfway, the partly filled object is dropped for an empty one.
    return stored && LoadObject(attributes, *stored) ? attributes : CMarkupAttributes();
}

void SetMarkupAttributes(CMapNode& node, const CMarkupAttributes& attributes) {
    KeyValues3 stored; // null: it has none
    if (!attributes.IsEmpty()) SaveObject(attributes, stored);
    node.SetUnknownData(kMarkup, stored);
}

CMarkupAttributes CollectMarkupAttributes(const CMapNode& node, const CMapInstancePath& path) {
    CMarkupAttributes all;
    // Goes from the node outwards, and true lets what is already there stay. The instances are
    // merged with false, so theirs replaces it.
    for (const CMapNode* level = &node; level; level = level->GetParent())
        all.MergeAttributes(GetMarkupAttributes(*level), true);
    for (const CMapInstance* instance : path) all.MergeAttributes(GetMarkupAttributes(*instance), false);
    return all;
}
