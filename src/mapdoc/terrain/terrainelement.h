#pragma once
// The elements of a terrain: its ground, layers of values, grass and so on, which read one another through inputs.
//
//     if (const CMapTerrainLayer* layer = m_DensityInput.FindLayer(*this))
//         layer->GetSamples().GetValues(points, 1, densities);
//
// Elements have a place in the terrain's graph instead of one in the world: their space is the terrain's. What they
// compute is brought up to date once a frame, sources first.

#include "mapdoc/mapnode.h"

class CMapTerrain;
class CMapTerrainElement;
class CMapTerrainLayer;

extern const ToolAttrHooks g_TerrainSourceChoices, g_TerrainOutputChoices;

// Names an output of another element, which stands beside the owner: below the same terrain, or in the same group.
struct CTerrainInput {
    FIELDS(CTerrainInput)
    FIELD(CUtlString, m_Name, {}, .key = "inputName", .label = "Name", .hidden = true)
    FIELD(int32_t, m_nSourceNodeID, 0, .key = "sourceNodeId", .label = "Source Node", .editor = EDIT_CHOICES,
          .hooks = &g_TerrainSourceChoices) // 0: none
    FIELD(CUtlString, m_SourceOutputName, {}, .key = "sourceOutputName", .label = "Source Output",
          .editor = EDIT_CHOICES, .hooks = &g_TerrainOutputChoices)
    END_FIELDS

    void GetElementLabel(CUtlString& label) const { label = m_Name; }
    CTerrainInput() = default;
    explicit CTerrainInput(const char* name) : m_Name(name) {}

    CMapTerrainElement* FindSource(const CMapTerrainElement& owner) const; // null when there is none
    // The layer whose values come in, through any groups. Null when nothing is connected.
    CMapTerrainLayer* FindLayer(const CMapTerrainElement& owner, int depth = 0) const;

    void Connect(const CMapTerrainElement& source, const char* output = "Out");
    void Disconnect() { TakeSource({}); }
    void TakeSource(const CTerrainInput& other); // the name stays
    bool HasSourceOf(const CTerrainInput& other) const;
};

struct TerrainTransform_t {
    Vector origin;
    QAngle angles;
    Vector size{1, 1, 1};
    bool operator==(const TerrainTransform_t&) const = default;
};

// What is known of an element when those that read it are updated.
struct TerrainUpdateRecord_t {
    CMapTerrainElement* element = nullptr;
    std::vector<const TerrainUpdateRecord_t*> sources; // those that have changed
    bool changedItself = false;                        // its settings, or the terrain
    bool readsOtherLayers = false;                     // than before: all that comes of its inputs is another one
    std::vector<AABB_t> dirtyRegions;                  // where it has changed itself, in the terrain's space

    std::vector<AABB_t> GetSourceRegions() const; // of all sources
};

using TerrainUpdateRecords_t = std::vector<std::unique_ptr<TerrainUpdateRecord_t>>;

class CMapTerrainElement : public CMapNode {
public:
    FIELDS(CMapTerrainElement)
    FIELD(CUtlString, m_DisplayName, {}, .key = "displayName", .label = "Name")
    FIELD(Vector2D, m_vGraphPosition, {}, .key = "graphPosition", .label = "Graph Position", .hidden = true)
    END_FIELDS

    virtual CUtlString GetGraphName() const; // its type's, unless it has one of its own
    CUtlString GetDisplayName() const override;

    CMapTerrain* GetTerrain() const; // the outermost one around it; null when there is none
    const TerrainTransform_t& GetTerrainTransform() const { return m_TerrainTransform; }
    Vector2D GetTerrainSize() const { return {m_TerrainTransform.size.x, m_TerrainTransform.size.y}; }
    bool UpdateTerrainTransform(); // the terrain's may have changed: false when it has not

    // --- The graph --------------------------------------------------------------------------------------

    // Those whose inputs can find one another are children of the same node.
    const CMapNode* GetElementSet() const; // null outside of terrains
    // Of groups: the node whose children are the elements inside.
    virtual CMapNode* GetContentNode() const { return nullptr; }
    bool AcceptsChild(const CMapNode& child) const override; // elsewhere, an element would never be updated
    virtual void GetInputs(CUtlVector<CTerrainInput*>& /*inputs*/) {}
    // With those that it doesn't read at present.
    virtual void GetStoredInputs(CUtlVector<CTerrainInput*>& inputs) { GetInputs(inputs); }
    // Those that it reads: one for each input, null where nothing is connected.
    virtual void GetSourceLayers(CUtlVector<CMapTerrainLayer*>& layers);
    virtual void GetOutputNames(CUtlVector<CUtlString>& /*names*/) const {}
    virtual CMapTerrainLayer* FindOutput(const char* /*name*/, int /*depth*/ = 0) const { return nullptr; }
    bool HasOutputs() const;
    // For an element that was just made: which of the kinds that its type offers it is.
    virtual void SetCreateParameter(const char* /*value*/) {}

    // --- Updates ----------------------------------------------------------------------------------------

    bool NeedsUpdate() const { return m_bNeedsUpdate; }
    void QueueUpdate() { m_bNeedsUpdate = true; }
    // Brings what the element computes up to date with its settings and sources, and adds the dirty regions. After any
    // change of the element or its sources, so it finds out by itself what there is to do.
    virtual void Update(TerrainUpdateRecord_t& /*record*/) {}
    virtual void OnTerrainTransformChanged(const TerrainTransform_t& /*before*/) {}

    matrix3x4_t GetTransformMatrix() const override; // the terrain's
    uint32_t GetHiddenFields() const override { return MAPFIELD_ALL; }
    void SetOrigin(const Vector&) override {}
    void SetAngles(const QAngle&) override {}
    void SetScales(const Vector&) override {}
    void SetOriginAndAngles(const Vector&, const QAngle&) override {}
    void DoTransform(const KMatrix&, bool = true) override {}
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void PostLoadFromFile() override;
    void OnMemberChanged(const void* member) override;
    void OnNodeChanged(MapNodeChange_t change) override;
    void OnParentChanged() override;
    void OnAddedToWorld(CMapWorld* world) override;
    void RemapReferences(const CloneMap& clones, bool dropOthers) override;
    void ProcessResources(IMapResourceReplacementTable& table) override; // all members that are edited as resources

private:
    friend TerrainUpdateRecords_t UpdateTerrainElements(const CMapTerrain& terrain);

    TerrainTransform_t m_TerrainTransform;
    std::vector<DmElementHandle_t> m_KnownSources; // the layers of the last update
    bool m_bNeedsUpdate = true;
};

// What is on the ground: grass, stones, the ground itself.
class CMapTerrainFeature : public CMapTerrainElement {
public:
    FIELDS(CMapTerrainFeature)
    END_FIELDS
};

// What the node is inside of: its parent, or the prefab that shows the terrain.
CMapNode* GetNodeAroundInTerrain(const CMapNode& node);
// The elements among the node's children; with `nested`, each is followed by those inside of it.
CUtlVector<CMapTerrainElement*> GetTerrainElements(const CMapNode* node, bool nested);
