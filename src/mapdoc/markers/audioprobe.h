/*
 * Declares a round probe with a radius and a box-shaped one with a size, grid spacing and height
 * above the floor. Their values are stored as attributes, and the properties for editing reach
 * these through getters and setters. Radius and size notify their node on a change, which leads to
 * OnAttributeChanged.
 */
#pragma once
// Places and regions where the sound of the surroundings is measured.

#include "mapdoc/groups/group.h"

class CDriskAudioProbeNode : public CMapNode {
public:
    // The property is not stored because the attribute of the same name already holds the value.
    FIELDS(CDriskAudioProbeNode)
    FIELD(CDmMemberVar<float>, m_flRadius, 32, .key = "Radius", .elementFlags = DMATTRIBUTE_NOTIFY)
    PROP(float, "Radius", GetRadius, SetRadius, .label = "Radius", .notStored = true)
    END_FIELDS

    float GetRadius() const { return m_flRadius; }
    // Only writes the attribute; its notification does the rest, so changes that bypass this
    // setter are noticed as well.
    void SetRadius(const float& radius) { m_flRadius = radius; }
    CUtlString GetDisplayName() const override { return "Drisk Audio Probe"; }
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void Render(CToolRenderContext& context) override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
};

class CDriskAudioProbeBoxNode : public CMapGroup {
public:
    // Only the size has the notify flag, since bounds and drawing depend on it but not on spacing
    // or height.
    FIELDS(CDriskAudioProbeBoxNode)
    FIELD(CDmMemberVar<Vector>, m_vSize, Vector(64, 64, 64), .key = "Size", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<float>, m_flGridSpacing, 3, .key = "GridSpacing")
    FIELD(CDmMemberVar<float>, m_flHeightAboveFloor, 1.5f, .key = "HeightAboveFloor")
    PROP(Vector, "Size", GetSize, SetSize, .label = "Size", .notStored = true)
    PROP(float, "GridSpacing", GetGridSpacing, SetGridSpacing, .label = "GridSpacing", .notStored = true)
    PROP(float, "HeightAboveFloor", GetHeightAboveFloor, SetHeightAboveFloor, .label = "HeightAboveFloor",
         .notStored = true)
    END_FIELDS

    Vector GetSize() const { return m_vSize; }
    void SetSize(const Vector& size) { m_vSize = size; }
    float GetGridSpacing() const { return m_flGridSpacing; }
    void SetGridSpacing(const float& spacing) { m_flGridSpacing = spacing; }
    float GetHeightAboveFloor() const { return m_flHeightAboveFloor; }
    void SetHeightAboveFloor(const float& height) { m_flHeightAboveFloor = height; }

    bool IsGroup() const override { return false; } // so that it stays when it is empty
    // Valid whatever it holds, even without children.
    bool IsNodeValid() const override { return true; }
    CUtlString GetDisplayName() const override { return "Drisk Audio Probe Box"; }
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void Render(CToolRenderContext& context) override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
};
