#pragma once
// A passage that units cross with a kind of movement: from where the link stands to a locator that the user moves.

#include "mapdoc/entities/entity.h"
#include "mapdoc/locators/locator.h"

extern const ToolAttrHooks g_NavLinkPreviewHooks, g_NavLinkReversePreviewHooks;

class CMapNavLink : public CMapEntity {
public:
    FIELDS(CMapNavLink)
    FIELD(float, m_flWidth, 128, .key = "width", .label = "Width", .editorArgument = "16", .min = 16, .max = 2048,
          .set = SETTER(SetWidth))
    // From the link to its end. They don't turn with the link.
    FIELD(Vector, m_vLocatorOffset, Vector(128, 0, 0), .key = "locatoroffset", .label = "locatoroffset", .hidden = true)
    FIELD(QAngle, m_angLocator, QAngle(0, 180, 0), .key = "locatorangles", .label = "locatorangles", .hidden = true)
    FIELD(CUtlString, m_strMovementForward, {}, .key = "nav_link_movement", .label = "NavLink Movement",
          .help = "The Type of movement needed to traverse this navlink.",
          .metadata = {{"editor", "KDataChoice( scripts/navlinks.kdata )"}})
    FIELD(CUtlString, m_strPreviewForward, {}, .key = "nav_link_preview", .label = "Preview Unit",
          .help = "Select a unit type that's capable of this navlink movement to preview it in-editor.",
          .notStored = true, .editor = EDIT_CHOICES, .hooks = &g_NavLinkPreviewHooks)
    FIELD(CUtlString, m_strMovementReverse, {}, .key = "nav_link_movement_reverse",
          .label = "NavLink Movement (Reverse)",
          .help = "The Type of movement needed to traverse this navlink in a backwards direction.",
          .metadata = {{"editor", "KDataChoice( scripts/navlinks.kdata )"}})
    FIELD(CUtlString, m_strPreviewReverse, {}, .key = "nav_link_preview_reverse", .label = "Reverse Preview Unit",
          .help = "Select a unit type that's capable of this navlink movement to preview it in-editor.",
          .notStored = true, .editor = EDIT_CHOICES, .hooks = &g_NavLinkReversePreviewHooks)
    END_FIELDS

    void SetWidth(const float& width);
    void SetPivotPosition(const Vector& position) override; // its end stays
    // Of the strip between both ends, in the world: left and right at the start, then right and left at the end.
    std::array<Vector, 4> GetCorners() const;

    bool SelectsAsUnit(int) const override { return !IsSelected(); }
    bool WriteEntityKeyValues(KeyValues& keys) const override;
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void Render(CToolRenderContext& context) override; // the strip, unless a model is shown
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void RefreshAfterLoadOrUndo() override;
    void OnEdited(const MapNodeEdit_t& edit) override;

private:
    class CMapNavLinkLocator* GetLocator() const; // null: there is none
    void PlaceLocator();
    void AddLocator(); // when there is none
    void FollowLocator(const class CMapNavLinkLocator& locator);
};

class CMapNavLinkLocator : public CMapLocator {
public:
    FIELDS(CMapNavLinkLocator)
    END_FIELDS

    const char* GetDisplayModel() const override { return "models/props/navlink/nav_link_tolmer_model.kmdl"; }
    CUtlString GetDisplayName() const override { return "NavLink Target"; }
    bool CanClone() const override { return false; } // copies of the link make their own
};

// The units that know a movement, by the game's table of units. The first choice is none of them.
CUtlVector<ToolAttrStringChoice_t> GetUnitsWithMovement(const KeyValues3& units, const char* movement);
