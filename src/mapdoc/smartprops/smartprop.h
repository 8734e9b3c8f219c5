#pragma once
// A smart prop in a map: a definition, what the user chose for it, and the models that come of both.
//
// A change queues the node, and the document's next frame evaluates it: once for each chain of instances through which
// it is seen, since it may look different at each place. Handles that the definition offers are children of the node.

#include "mapdoc/entitymodels/modelinstance.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/locators/locator.h"
#include "mapdoc/nodereference.h"
#include "mapdoc/smartprops/definitions.h"
#include "smartprops/evaluate.h"

class CMapSmartPropLocator;
class CMapSmartPropParameter;

// --- Settings of the node -------------------------------------------------------------------------------

#define SMARTPROP_SHADOWS(ROW)                                                                                         \
    ROW(All, 0, "Enabled")                                                                                             \
    ROW(None, 1, "No Shadows") ROW(OnlyRealtime, 2, "Only Realtime Shadows") ROW(OnlyBaked, 3, "Only Baked Shadows")
ENUM(SmartPropShadows_t, uint8_t, SMARTPROP_SHADOWS)

#define SMARTPROP_BAKED_LIGHTING(ROW) ROW(Default, -1) ROW(No, 0) ROW(Yes, 1)
ENUM(SmartPropBakedLighting_t, int32_t, SMARTPROP_BAKED_LIGHTING)

#define SMARTPROP_LIGHTMAP_SCALES(ROW)                                                                                 \
    ROW(Eighth, -3, "Scale down by 8")                                                                                 \
    ROW(Quarter, -2, "Scale down by 4")                                                                                \
    ROW(Half, -1, "Scale down by 2")                                                                                   \
    ROW(Default, 0, "Default (no scale)")                                                                              \
    ROW(Double, 1, "Scale up by 2") ROW(Fourfold, 2, "Scale up by 4") ROW(Eightfold, 3, "Scale up by 8")
ENUM(SmartPropLightmapScale_t, int32_t, SMARTPROP_LIGHTMAP_SCALES)

#define SMARTPROP_COLLISIONS(ROW)                                                                                      \
    ROW(Default, -1)                                                                                                   \
    ROW(NotSolid, 0, "Not Solid")                                                                                      \
    ROW(AlignedBox, 2, "Use axis-aligned box") ROW(OrientedBox, 3, "Use oriented Box") ROW(Physics, 6, "Use KPhysics")
ENUM(SmartPropCollision_t, int32_t, SMARTPROP_COLLISIONS)

// --- Painted vertices -----------------------------------------------------------------------------------

struct SmartPropVertexStream_t {
    FIELDS(SmartPropVertexStream_t)
    FIELD(CUtlString, m_Name)
    FIELD(int32_t, m_nMeshIndex)
    FIELD(int32_t, m_nDrawCall)
    FIELD(CUtlVector<Vector4D>, m_Data) // one for each vertex
    END_FIELDS
};
struct SmartPropVertexData_t {
    FIELDS(SmartPropVertexData_t)
    FIELD(CUtlVector<SmartPropVertexStream_t>, m_Streams)
    END_FIELDS
};
struct SmartPropModelVertexData_t {
    FIELDS(SmartPropModelVertexData_t)
    FIELD(CUtlString, m_ModelName, {}, .key = "modelName")
    FIELD(SmartPropVertexData_t, m_VertexData, {}, .key = "vertexData")
    END_FIELDS
};
struct SmartPropElementVertexData_t {
    FIELDS(SmartPropElementVertexData_t)
    FIELD(SmartPropElementPath_t, m_ElementPath, {}, .key = "elementPath")
    FIELD(CUtlVector<SmartPropModelVertexData_t>, m_Models, {}, .key = "modelVertexData")
    END_FIELDS
};

// --- What comes of it -----------------------------------------------------------------------------------

// Of the parts of a result, one for each. Null for handles, and where nobody draws maps.
using MapModels_t = std::vector<std::unique_ptr<IMapModelInstance>>;
// Makes those that are missing, and brings all up to date. The alpha is at most 255.
void LoadSmartPropModels(const CSmartPropEvaluationResult& result, CMapNode& owner, int alpha, MapModels_t& models);
// What is painted on a part that shows this model; null: nothing.
const SmartPropModelVertexData_t* FindVertexData(const class CMapSmartProp& node, const SmartPropElementPath_t& path,
                                                 const char* modelName);
void CollectSmartPropModels(const CSmartPropEvaluationResult& result, const MapModels_t& models,
                            std::vector<MapModelRecord_t>& records);

// As it is seen through one chain of instances.
struct SmartPropView_t {
    CMapInstancePath path;
    CSmartPropEvaluationResult result;       // where it is seen
    CUtlVector<SmartPropLocator_t> locators; // in the node's own space
    MapModels_t models;

    // What it was evaluated for.
    bool isEvaluated = false;
    matrix3x4_t pathTransform;
    CTransform transform;
    Color tint;

    AABB_t ComputeBounds(const matrix3x4_t& toBox) const;
};

// What a user does with the element under the mouse, or else with all of them.
enum class SmartPropCommand_t { Reset, Evaluate, Reroll, Next, Previous, Clear };

// --- The node -------------------------------------------------------------------------------------------

class CMapSmartProp : public CMapTransform, public ISmartPropUser {
public:
    CMapSmartProp();
    ~CMapSmartProp() override;

    FIELDS(CMapSmartProp)
    FIELD(CSmartPropResourceName, m_SmartPropFilename, {}, .key = "smartPropFilename", .label = "Smart Prop File",
          .help = "Specifies the smart prop which this object will instantiate", .editor = EDIT_RESOURCE,
          .editorArgument = "ksmart", .set = SETTER(SetSmartPropFilename))
    FIELD(Color, m_TintColor, Color(255, 255, 255, 255), .key = "rendercolor", .label = "Whole object tint color",
          .help = "A tint color to apply to the entire smart prop. The evaluation of the smart prop receives this "
                  "color and may use it directly or may modify it before assigning a tint to the individual parts of "
                  "the smart prop.",
          .metadata = {{"serialization_name", "tintColor"}})
    FIELD(bool, m_bConstrainToPrefab, false, .key = "constrainToPrefab", .label = "Constrain To Prefab",
          .help = "If enabled and the smart prop is inside a prefab, the evaluation of the smart prop considers only "
                  "the contents of the parent prefab, not anything outside the prefab. For example, if enabled, any "
                  "traces performed by the smart prop will only hit other objects within the parent prefab.",
          .set = SETTER(SetConstrainedToPrefab))
    FIELD(CUtlVector<CMapNodeReference>, m_ShapeReferences, {}, .key = "shapeReferences", .label = "Input Shapes",
          .set = SETTER(SetShapeReferences))
    FIELD(CUtlVector<SmartPropElementVertexData_t>, m_ElementVertexData, {}, .notStored = true) // by SaveKV3

    FIELD(int32_t, m_nRenderAlpha, 255, .key = "alpha", .label = "Alpha",
          .help = "Alpha of the fade, where 0 = fully transparent and 255 = fully opaque.",
          .group = "Render Properties", .editor = EDIT_RANGE, .min = 0, .max = 255)
    FIELD(float, m_flCullDistance, 0, .key = "cullDistance", .label = "Cull Distance",
          .help = "Maximum distance at which individual parts of the prop will be visible. If 0 the setting on "
                  "individual parts of the smart prop will be used.",
          .group = "Render Properties")
    FIELD(float, m_flFadeStartDistance, -1, .key = "fadeStartDistance", .label = "Fade Start Distance",
          .help = "Distance at which each part of the prop starts to fade. Only applies if Cull Distance > 0. "
                  "Positive values are absolute values, while negative values are relative to the cull distance. For "
                  "example Cull Distance = 100, Start Fade Distance = -30 means the object will start fading at 70 "
                  "units away and will disappear when 100 units away.",
          .group = "Render Properties", .state = STATE(self.m_flCullDistance > 0 ? Editable : ReadOnly))
    FIELD(CUtlString, m_LightingOriginName, {}, .key = "lightingOriginName", .label = "Lighting Origin",
          .help = "Select a an entity to specify a location to sample lighting from, instead of using this entity's "
                  "bounding box center.",
          .group = "Lighting", .metadata = {{"fgd_type", int(FGD_TARGET_DESTINATION)}})
    FIELD(CUtlString, m_LightingGroup, {}, .key = "lightingGroup", .label = "Light Group",
          .help = "Will only be lit by lights affecting this group.", .group = "Lighting")
    FIELD(SmartPropShadows_t, m_nDisableShadows, SmartPropShadows_t::All, .key = "disableShadows",
          .label = "Cast Shadows", .help = "what type of shadows should be cast from this object.", .group = "Lighting",
          .editor = EDIT_CHOICES)
    FIELD(SmartPropBakedLighting_t, m_nPropBakedLightingMode, SmartPropBakedLighting_t::Default,
          .key = "bakedLigthtingMode", .label = "Baked Lighting Mode", // spelled so in files
          .help = "Should baked lighting be generated for this object. If default is selected, the choice is left to "
                  "individual parts.",
          .group = "Lighting", .editor = EDIT_CHOICES)
    FIELD(SmartPropLightmapScale_t, m_nPropLightmapScaleBias, SmartPropLightmapScale_t::Default,
          .key = "lightmapScaleBias", .label = "Lightmap Scale Bias",
          .help = "Increase or decrease the resolution of the lightmap applied to this object.", .group = "Lighting",
          .editor = EDIT_CHOICES)
    FIELD(bool, m_bPropBakeLightingDoubleSided, false, .key = "bakeLightingDoubleSided",
          .label = "Bake Lighting As If Double-Sided",
          .help = "Bake lighting as if this were double-sided geometry. Useful on geometry with pre-culled backfaces "
                  "whose neighbors have lighting errors caused by saw-too-many-backfaces sample invalidation.",
          .group = "Lighting")
    FIELD(bool, m_bPropPrecomputeLightProbes, true, .key = "precomputeLightProbes", .label = "Precompute Light Probes",
          .help = "Pre-compute environment map and light probe volume used on this object.", .group = "Lighting")
    FIELD(SmartPropCollision_t, m_nPropCollisionMode, SmartPropCollision_t::Default, .key = "collisionMode",
          .label = "Collisions", .help = "Specifies how collision shapes are to generated.", .group = "Build Settings",
          .editor = EDIT_CHOICES)
    FIELD(bool, m_bPropIsVisOccluder, false, .key = "isVisOccluder", .label = "Vis Occluder",
          .help = "If true this geometry is used as an occluder for precomputed visibility", .group = "Build Settings")
    FIELD(bool, m_bPropRenderToCubemaps, true, .key = "renderToCubeMaps", .label = "Render To Cubemaps",
          .help = "If true, this geometry renders into baked cube maps", .group = "Build Settings")
    FIELD(bool, m_bPropDetailGeometry, false, .key = "detailGeometry", .label = "Detail Geometry",
          .help = "If true this geometry is not important for precomputed lighting", .group = "Build Settings")
    FIELD(bool, m_bPropDisabledInLowQuality, false, .key = "disabledInLowQuality",
          .label = "Disable in low quality mode",
          .help = "Do not render when using the lowest quality video settings. This object is a non-essential detail.",
          .group = "Build Settings")
    FIELD(bool, m_bPropBakeToWorld, false, .key = "bakeToWorld", .label = "Bake To World",
          .help = "If true this geometry will be baked into the world geometry of the map so that the model is not "
                  "referenced at runtime.",
          .group = "Build Settings")
    FIELD(bool, m_bPropDisableMerging, false, .key = "disableMerging", .label = "Disable Merging",
          .help = "If true this will not be merged with other geometry during map compile (reduces rendering "
                  "efficiency).",
          .group = "Build Settings")
    FIELD(bool, m_bPropRenderWithDynamic, false, .key = "renderWithDynamic", .label = "Render with Dynamic Objects",
          .help = "Render this object with other dynamic objects", .group = "Build Settings")
    END_FIELDS

    void SetSmartPropFilename(const CSmartPropResourceName& name);
    void SetConstrainedToPrefab(const bool& constrained);
    void SetShapeReferences(const CUtlVector<CMapNodeReference>& references);

    // --- The definition, loaded when it is first needed ----------------------------------------------------

    const CSmartPropDefinition* GetDefinition(); // null when there is no such file
    const char* GetSmartPropName() const override { return m_SmartPropFilename.Get(); }
    const CSmartPropDefinition* GetCurrentDefinition() const override { return m_pDefinition.get(); }
    void ReloadDefinition() override; // when it is needed next
    std::span<const std::unique_ptr<CMapSmartPropParameter>> GetParameters();

    // --- What the user chose -------------------------------------------------------------------------------

    const CSmartPropInstanceData& GetSettings() const { return m_Settings; }
    CSmartPropInstanceData& GetSettingsForModify(); // of the user's changes alone; queues an evaluation
    void RemoveLocatorEdit(const CMapSmartPropLocator& locator);
    // Without a name, no element is chosen or lies under the mouse.
    void SetSelectedElement(const SmartPropElementPath_t& path);
    void SetHoveredElement(const SmartPropElementPath_t& path);
    void SetHoveredElement(const HitTestResult_t& hit); // or the nearest one around it that has a handle
    bool IsHighlighted(const SmartPropOutputInstance_t& part) const;
    void ExecuteCommand(SmartPropCommand_t command);

    // --- What comes of it ----------------------------------------------------------------------------------

    void QueueEvaluation(); // even when nothing of the node itself has changed
    std::span<const SmartPropView_t> GetViews() const { return m_Views; }
    CUtlString GetLightingOriginName() const override { return m_LightingOriginName; }
    // Of the model that was hit. Empty for what isn't of this node.
    CMaterialHandle GetMaterialAtHit(const HitTestResult_t& hit) const;
    std::vector<CUtlString> GetAssetNamesAtHit(const HitTestResult_t& hit) const; // the material, model, smart prop

    ScaleMode GetScaleMode() const override { return ScaleMode::Uniform; }
    bool CarriesTransforms() const override; // else its handles follow by the next evaluation
    bool UsesScale() const override { return false; }
    bool IsVisOccluder() const override { return m_bPropIsVisOccluder; }
    Color GetRenderColor() const override { return m_TintColor; }
    void CollectEntityRecords(std::vector<MapEntityRecord_t>& records) const override; // the models of all views
    void CollectModels(std::span<CMapInstance* const> path, std::vector<MapModelRecord_t>& models) const override;
    bool IsEquivalentTo(const CMapNode& other) const override;
    CUtlString GetDisplayName() const override;
    void GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) override;
    IBaseToolAttr* FindAttribute(const char* name) override;
    void GetPropertyNames(CUtlVector<CUtlString>& names) override;
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void PreSaveToFile() override;
    void SaveKV3(CKV3TransferSaveContext& context) const override;
    void LoadKV3(CKV3TransferLoadContext& context) override;
    void PostLoadFromFile() override;
    void ProcessResources(IMapResourceReplacementTable& table) override;
    void RemapReferences(const CloneMap& clones, bool dropOthers) override;
    void OnNodeChanged(MapNodeChange_t change) override;
    void OnMemberChanged(const void* member) override;
    void OnChanged(const ToolAttrPath& path, IBaseToolAttr* attribute) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void OnParentChanged() override;
    void OnInstancePathsChanged() override;
    void OnNodeItDependsOnChanged(CMapNode* node, MapNodeChange_t change) override;
    void OnEdited(const MapNodeEdit_t& edit) override;
    void CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) override;
    void CreateHelpers() override;
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void Render(CToolRenderContext& context) override;

private:
    friend class CSmartPropJob;

    void OnDefinitionLoaded();
    void ApplyMapVariables();
    void SyncSettings();
    void OwnShapeReferences() {
        for (CMapNodeReference& reference : m_ShapeReferences) reference.SetOwner(*this);
    }
    SmartPropView_t* GetMainView(); // the one that the user edits; null when there is none
    void SyncLocators();
    void TakeOverLocator(const CMapSmartPropLocator& locator);
    void KeepMovedLocators();

    CSmartPropInstanceData m_Settings;
    CUtlVector<CMapNodeReference> m_WaitingShapes;  // that the definition lacks at the moment
    CUtlVector<CMapNodeReference> m_ShapesOfOthers; // as CSmartPropParameterValues::m_ValuesOfOthers
    std::shared_ptr<const CSmartPropDefinition> m_pDefinition;
    std::vector<std::unique_ptr<CMapSmartPropParameter>> m_Parameters;
    std::vector<SmartPropView_t> m_Views;
    std::vector<SmartPropConfigurationCommand_t> m_Commands; // for the next evaluation
    SmartPropElementPath_t m_SelectedElement, m_HoveredElement;
    AABB_t m_Bounds;           // of the main view, in the node's own space
    float m_flBoundsScale = 1; // of the node, at that time
    bool m_bDefinitionLoaded = false;
    bool m_bSettingsChanged = true; // since the last evaluation
    bool m_bUpdatingLocators = false;
    // Where the user has put handles since the last evaluation, relative to the node.
    std::vector<std::pair<DmElementHandle_t, CTransform>> m_MovedLocators;
    size_t m_nLocatorRounds = 0; // of evaluations for these
};
