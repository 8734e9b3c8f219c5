#pragma once
// Nodes that are moved and selected together.

#include "mapdoc/mapnode.h"

class CMapGroup : public CMapNode {
public:
    CMapGroup();

    FIELDS(CMapGroup)
    PROP(CUtlString, "Name", GetNodeName, SetNodeName, .label = "Name", .notStored = true,
         .metadata = {{"sort_priority", 200}})
    END_FIELDS

    CUtlString GetNodeName() const { return GetName(); }
    void SetNodeName(const CUtlString& name) { RenameNode(name.Get()); }

    bool IsGroup() const override { return true; }
    bool IsContainerNode() const override { return true; }
    bool IsNodeValid() const override { return !GetChildNodes().empty(); }
    bool IsEquivalentTo(const CMapNode& other) const override; // child by child
    CUtlString GetDisplayName() const override;
    std::optional<Color> GetGroupColor() const override; // each group has its own, if the user wants to see it
    bool SelectsAsUnit(int mode) const override;
    int GetTransformCapabilities() const override; // with other maps and instances in it, it isn't scaled
    uint32_t GetHiddenFields() const override { return MAPFIELD_SCALES | MAPFIELD_UNIFORM_SCALE; }

    // With all that it holds.
    void SetOrigin(const Vector& origin) override;
    void SetAngles(const QAngle& angles) override;
    void SetOriginAndAngles(const Vector& origin, const QAngle& angles) override;
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override;
    bool CanSetPivot() const override { return true; }
    void SetPivotPosition(const Vector& position) override { CMapNode::SetOrigin(position); }
    bool CanBakeTransform() const override { return true; }
    void BakeTransform() override;

    void OnChildAdded(CMapNode* child) override;
    void OnChildRemoved(CMapNode* child) override;

private:
    void TellDescription();
    Color m_GroupColor;
};
