#pragma once
// Nodes that are hardly more than a place, a direction and a size.

#include "mapdoc/mapnode.h"
#include "mathlib/transform.h"

class IMapModelInstance;

class CMapTransform : public CMapNode {
public:
    FIELDS(CMapTransform)
    END_FIELDS

    enum class ScaleMode { None, Uniform, PerAxis };
    virtual ScaleMode GetScaleMode() const { return ScaleMode::None; }
    // Whether others below it move, turn and grow with it.
    virtual bool CarriesTransforms() const { return true; }

    void SetTransform(const CTransform& transform);
    // Scales that the mode doesn't allow become 1, or the same on all axes.
    void SetTransform(const Vector& origin, const QAngle& angles, const Vector& scales);

    void SetOrigin(const Vector& origin) override { SetTransform(origin, GetAngles(), GetScales()); }
    void SetAngles(const QAngle& angles) override { SetTransform(GetOrigin(), angles, GetScales()); }
    void SetScales(const Vector& scales) override { SetTransform(GetOrigin(), GetAngles(), scales); }
    void SetOriginAndAngles(const Vector& origin, const QAngle& angles) override {
        SetTransform(origin, angles, GetScales());
    }
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override;
    int GetTransformCapabilities() const override;
    uint32_t GetHiddenFields() const override {
        return (GetScaleMode() == ScaleMode::PerAxis ? 0u : MAPFIELD_SCALES) |
               (GetScaleMode() == ScaleMode::Uniform ? 0u : MAPFIELD_UNIFORM_SCALE);
    }

private:
    void TransformChildren(const KMatrix& matrix);
};

// Shown as a model, and never part of a file: its parent knows where it stands.
class CMapLocator : public CMapTransform {
public:
    CMapLocator();
    ~CMapLocator() override;

    FIELDS(CMapLocator)
    END_FIELDS

    virtual const char* GetDisplayModel() const { return "models/editor/axis_helper_thick.kmdl"; } // "": none
    virtual float GetDisplayScale() const { return 1; }
    void UpdateDisplayModel(); // after either has changed

    ScaleMode GetScaleMode() const override { return m_ScaleMode; }
    bool ShouldSaveToFile() const override { return false; }
    bool IsAlwaysEditorOnly() const override { return true; }
    bool IsVisOccluder() const override { return false; }
    void OnNodeChanged(MapNodeChange_t change) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void Render(CToolRenderContext& context) override;

protected:
    ScaleMode m_ScaleMode = ScaleMode::None;

private:
    std::unique_ptr<IMapModelInstance> m_pModel; // null outside documents, and where nobody draws maps
};
