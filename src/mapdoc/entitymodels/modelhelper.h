#pragma once
// Shows an entity's model in the level editor and keeps it in step with the entity's keys.

#include "fgdlib/gamedata.h"
#include "mapdoc/entitymodels/modelinstance.h"
#include "mapdoc/gamedata/gamedatanode.h"

// What the game's data says about the model, beside its name.
struct ModelHelperSettings_t {
    enum class Bounds { Fixed, Normal, None } bounds = Bounds::Normal;
    uint32_t flags = 0;                                         // MapModelFlags_t
    Color tints[2]{{255, 255, 255, 255}, {255, 255, 255, 255}}; // for lights of two kinds
    CUtlString modelName;                                       // "": the entity's key says it
    CUtlString defaultAnimation;
    bool isEditorModel = false;

    static ModelHelperSettings_t Read(const CFGDClassHelper& description, const CFGDClass* gameClass);
};

// What the renderer reads of the entity's keys.
struct ModelRenderKeys_t {
    FIELDS(ModelRenderKeys_t)
    FIELD(int, m_nFadeMinDist, 0, .key = "fademindist")
    FIELD(int, m_nFadeMaxDist, 0, .key = "fademaxdist")
    FIELD(int, m_nObjectCulling, 0, .key = "object_culling") // 0 to 4
    FIELD(int, m_nLightmapStatic, 0, .key = "lightmapstatic")
    FIELD(int, m_nDisableShadows, 0, .key = "disableshadows")
    FIELD(bool, m_bRenderToCubemaps, false, .key = "rendertocubemaps")
    FIELD(bool, m_bRenderWithDynamic, false, .key = "renderwithdynamic")
    FIELD(bool, m_bDisableInLowQuality, false, .key = "disableinlowquality")
    FIELD(bool, m_bEmissive, true, .key = "emissive")
    FIELD(float, m_flEmissiveLightingBoost, 1, .key = "emissive_lighting_boost")
    FIELD(CUtlString, m_LightGroup, {}, .key = "lightgroup")
    FIELD(CUtlString, m_PositionKeysTexture, {}, .key = "texture_based_animation_position_keys")
    FIELD(CUtlString, m_RotationKeysTexture, {}, .key = "texture_based_animation_rotation_keys")
    FIELD(float, m_flPreviewSequence, 0, .key = "texture_based_animation_preview_sequence")
    END_FIELDS

    int GetShadowMode() const; // as DisableShadows_t
};

// By a name as users write it: its extension may be missing. Null when there is no such model.
std::unique_ptr<IMapModelInstance> CreateMapModel(CMapNode& owner, const char* name, uint32_t flags,
                                                  const char* defaultAnimation);

class CModelHelper final : public CBaseHelper {
public:
    explicit CModelHelper(const ModelHelperSettings_t& settings) : m_Settings(settings) {}

    // False when there is no such model; then the helper shows nothing.
    bool SetModel(CMapNode& owner, const char* name);
    IMapModelInstance* GetInstance() const { return m_pInstance.get(); } // may be null
    bool IsEditorModel() const { return m_Settings.isEditorModel; }
    bool IsOnlyForEditors() const override { return IsEditorModel(); }
    bool HasFlag(MapModelFlags_t flag) const { return m_Settings.flags & flag; }
    const ModelRenderKeys_t& GetRenderKeys() const { return m_RenderKeys; }
    const CMaterialHandle& GetMaterialOverride() const { return m_MaterialOverride; } // for all of the model, if any
    // What is seen instead of a material of the model: the entity's override, or that of its material group.
    CMaterialHandle ResolveMaterial(const CMaterialHandle& material) const;

    // Keeps the vertices of its painted meshes in the map: meshsnapshot.h. `hasModelChanged`: also of those that it
    // has.
    void UpdateMeshSnapshots(bool hasModelChanged = false);
    void OnAddedToWorld(CMapWorld*) override { UpdateMeshSnapshots(); }
    void OnRemovedFromMapDoc(CMapDoc* document) override;

    void OnTransformChanged() override;
    void OnKeyValueChanged(const char* name, const char* value) override;
    void AddBounds(AABB_t& full, AABB_t& world, AABB_t& local, AABB_t& content) const override;
    void Render(CToolRenderContext& context) override;
    uint32_t GetSceneWorlds() const override; // a marker is seen with its node
    void HitTest(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void ProcessResources(IMapResourceReplacementTable& table) override;
    void GetTrianglesInBox(const MapTriangleQuery_t& query, MapTriangles_t& triangles) const override;

    // What the entity's keys do.
    void SetLightMode(IMapModelInstance& model, int mode);
    void SetMaterialOverride(const char* name);
    void SetModelState(IMapModelInstance& model, const char* state);
    void ShowBakedLight(bool shown);
    bool UsesBakedLight() const;
    void ApplyAllKeys();                        // also when the model's file has changed
    void OnAnimGraphChanged(const char* graph); // the same for a graph's file

    // After edits of the entity's keys. What was made for the old ones goes.
    void DropOldVertexData(); // what was painted on another model and doesn't fit this one
    void DropBakedLight();

private:
    const CMapGameDataNode* GetEntity() const;
    void ApplyKey(const char* key);
    void Animate();

    ModelHelperSettings_t m_Settings;
    ModelRenderKeys_t m_RenderKeys;
    std::unique_ptr<IMapModelInstance> m_pInstance;
    CMaterialHandle m_MaterialOverride;
    CUtlString m_AnimGraph;        // that was chosen for the entity
    bool m_bUsesAnimGraph = false; // the model's own, if none was chosen
    bool m_bPlaysGraph = false;
};

// What an entity's keys can be set to, by the first model that it shows.
CUtlVector<ToolAttrStringChoice_t> GetAnimGraphChoices(const CMapNode& node);
CUtlVector<ToolAttrStringChoice_t> GetAnimGraphParameterChoices(const CMapNode& node, const char* parameter);
CUtlVector<ToolAttrStringChoice_t> GetModelAttachmentChoices(const CMapNode& node);
// When the key's metadata name another key with a model, that one's.
CUtlVector<ToolAttrStringChoice_t> GetMaterialGroupChoices(CMapGameDataNode& node, const CFGDVariable& key);
