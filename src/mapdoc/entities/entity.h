#pragma once
// Things that the game makes when it loads the map: lights, doors, sounds, props. The game's data says what there are.

#include "mapdoc/buildrecords.h"
#include "mapdoc/gamedata/gamedatanode.h"

class CMapEntity : public CMapGameDataNode {
public:
    FIELDS(CMapEntity)
    FIELD(CDmMemberVar<Vector>, m_vecHitNormal, Vector(0, 0, 1), .key = "hitNormal") // of what it was placed on
    FIELD(CDmMemberVar<bool>, m_bIsProceduralEntity, false, .key = "isProceduralEntity")
    END_FIELDS

    // It has a place, but no meshes that make it up.
    bool IsPointEntity() const;
    bool UsesHalfGridSnap() const; // its class says that it snaps to half the grid
    // Drawn and clicked where nothing else is seen of it. Nothing for entities that show something.
    std::optional<AABB_t> GetOwnBox() const;
    Color GetEntityColor() const; // for lines and names

    MapBuildInfo_t GetBuildInfo() const override;
    bool WriteEntityKeyValues(KeyValues& keys) const override;
    void CollectEntityRecords(std::vector<MapEntityRecord_t>& records) const override;
    void CollectModels(std::span<CMapInstance* const> path, std::vector<MapModelRecord_t>& models) const override;
    CUtlString GetLightingOriginName() const override;
    CUtlStringToken GetLightGroupToken() const override;

    void SetGameClassName(const char* name, bool fixKeys = false) override;
    void OnKeyValueChanged(const char* key, const char* value) override;
    void SetOrigin(const Vector& origin) override; // with all that belongs to it
    void SetAngles(const QAngle& angles) override;
    void SetOriginAndAngles(const Vector& origin, const QAngle& angles) override;
    void SetScales(const Vector& scales) override; // an entity that is made of meshes scales these
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override;
    bool CanSetPivot() const override { return m_Children.Count() > 0; }
    void SetPivotPosition(const Vector& position) override;
    bool CanBakeTransform() const override { return true; }
    void BakeTransform() override;

    CMapNode* GetEntityNode() override { return this; }
    CUtlString GetDisplayName() const override;
    bool IsEquivalentTo(const CMapNode& other) const override;
    bool SelectsAsUnit(int mode) const override { return mode != 2 || IsPointEntity(); }
    bool IsVisOccluder() const override;
    bool IsShownByDocument(const CMapDoc& document) const override;
    Color GetRenderColor() const override;
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void Render(CToolRenderContext& context) override;
    void OnFrameUpdate() override;                                                        // while its model has cloth
    RayTracingEnvironment* UpdateRayTraceGeometry(const CMapInstancePath& view) override; // of its model
    void CreateHelpers() override;
    void PostLoadFromFile() override;
    void PostCloneFixup(CMapNode& clone, const CloneMap& clones) const override;
    void RemapReferences(const CloneMap& clones, bool dropOthers) override;
    void OnAddedToWorld(CMapWorld* world) override;
    void OnEdited(const MapNodeEdit_t& edit) override;
    bool GetPropertyInfo(const char* name, MapPropertyInfo_t& info) override;
    bool GetPropertyChoices(const char* name, CUtlVector<ToolAttrStringChoice_t>& choices) override;
    bool EvaluateEnableFunction(const char* function) override;
    bool EnableFunctionUses(const char* function, const char* key) override;

private:
    bool IsOfMeshes() const { return GetGameClass() && GetGameClass()->m_nType == FGDCLASS_SOLID; }
    template <class Move> void MoveWithChildren(const Move& move);
    void TellDescription() const;
    void TakeNodeID(CMapWorld& world); // when it is of a class that has one
    void CloseGapInPath(CMapWorld& world);
    bool SaysWhatItIs(const char* key) const; // what is seen of it depends on the key
};
