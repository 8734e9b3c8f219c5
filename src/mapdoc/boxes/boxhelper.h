#pragma once
// A box that a viewport shows at a node: of a fixed size, or as two of the node's keys say ("wirebox(mins, maxs)").

#include "fgdlib/gamedata.h"
#include "mapdoc/mapnode.h"

class CAlignedBoxHelper final : public CBaseHelper {
public:
    explicit CAlignedBoxHelper(const AABB_t& box) : m_Box(box) {} // beside the node's origin
    CAlignedBoxHelper(const CUtlString& minsKey, const CUtlString& maxsKey, bool isInWorld)
        : m_MinsKey(minsKey), m_MaxsKey(maxsKey), m_bInWorld(isInWorld) {
        m_Box.Init({}, {});
    }

    bool IsDrivenByKeys() const { return !m_MinsKey.IsEmpty(); } // then only its edges are drawn
    AABB_t GetWorldBox() const;

    void OnKeyValueChanged(const char* name, const char* value) override;
    void AddBounds(AABB_t& full, AABB_t& world, AABB_t& local, AABB_t& content) const override;
    void HitTest(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void Render(CToolRenderContext& context) override;
    bool IsOnlyForEditors() const override { return true; }
    int GetTransformCapabilities() const override { return 3; } // it isn't scaled

private:
    CUtlString m_MinsKey, m_MaxsKey;
    bool m_bInWorld = false;
    AABB_t m_Box;
};
