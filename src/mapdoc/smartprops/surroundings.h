#pragma once
// What smart props meet in a map: what their rays hit, and how designers have marked the place.

#include "mapdoc/mapnode.h"
#include "smartprops/evaluate.h"

#include <mutex>

class CPreparedWorlds; // that rays can go through

class CMapSurroundings final : public CSmartPropEvaluator {
public:
    // Made on the document's thread, and used on any while nothing changes there. What several jobs of a frame ask of a
    // world is prepared once. The matrix leads from the world to where the smart prop is seen.
    explicit CMapSurroundings(CMapWorld& world, const matrix3x4_t& toView = g_MatrixIdentity);

    bool TraceRay(const SmartPropTraceRay_t& ray, SmartPropTraceResult_t& result) override;
    bool IsExperimentalEnabled() override;
    CUtlString GetSurfaceProperty(uint64_t surfaceMaterial) override;

private:
    const std::shared_ptr<CPreparedWorlds> m_pWorlds;
    CMapWorld& m_World;
    const matrix3x4_t m_ToView;
    matrix3x4_t m_ToWorld;
    std::once_flag m_HasEnvironment;
    const RayTracingEnvironment* m_pEnvironment = nullptr;
};

// What the node itself is marked with counts more than what is around it, and instances count most.
CMarkupAttributes CollectMarkupAttributes(const CMapNode& node, const CMapInstancePath& path);
// What the node itself is marked with. Smart props below it follow a change.
CMarkupAttributes GetMarkupAttributes(const CMapNode& node);
void SetMarkupAttributes(CMapNode& node, const CMarkupAttributes& attributes);
