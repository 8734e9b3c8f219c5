#pragma once
// What painted models and baked meshes looked like at that time. Both lists belong to the root of a map.
//
// A map remembers the vertices of each model that is painted. When the model's file changes, whoever has the paint can
// carry it over from the old vertices to the new ones:
//
//     CDmeReferencedMeshSnapshot* snapshot = FindOrCreateMeshSnapshot(root, "models/wall.kmdl", "models/wall_0.kmesh");
//     if (snapshot->Update(drawCalls) == MeshSnapshotState::Outdated) … // carry over, then
//     snapshot->Rebuild(drawCalls)

#include "mapdoc/rootelement.h"
#include "mathlib/color.h"

// --- Models ---------------------------------------------------------------------------------------------

// As the renderer has them now.
struct MeshDrawCallVertices_t {
    CUtlVector<Vector> positions, normals;
    CUtlVector<Vector2D> texcoords;
    CUtlString material;
    std::string_view bytes; // of the vertices in the file, by which changes are found
};

class CDmeDrawCallSnapshot : public CDmElement {
public:
    FIELDS(CDmeDrawCallSnapshot)
    FIELD(CDmMemberArray<Vector>, m_Positions, {}, .key = "m_Positions")
    FIELD(CDmMemberArray<Vector>, m_Normals, {}, .key = "m_Normals")
    FIELD(CDmMemberArray<Vector2D>, m_Texcoords, {}, .key = "m_Texcoords")
    FIELD(CDmMemberVar<int>, m_nHash, 0, .key = "m_nHash")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Material, {}, .key = "m_Material")
    END_FIELDS
};

enum class MeshSnapshotState { Current, Outdated };

// Who has painted a draw call. It is only compared.
struct MeshSnapshotUser_t {
    const void* user = nullptr;
    int drawCall = 0;
    MeshSnapshotState state = MeshSnapshotState::Current; // outdated: the paint has to be carried over
};

class CDmeReferencedMeshSnapshot : public CDmElement {
public:
    FIELDS(CDmeReferencedMeshSnapshot)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_MeshResourceName, {}, .key = "m_MeshResourceName") // "model:mesh"
    FIELD(CDmMemberElementArray<CDmeDrawCallSnapshot>, m_DrawCalls, {}, .key = "m_DrawCalls",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    END_FIELDS

    bool IsOutdated(std::span<const MeshDrawCallVertices_t> drawCalls) const;
    // Fills a new snapshot. One that is outdated stays as it is, and the document's listeners are told.
    MeshSnapshotState Update(std::span<const MeshDrawCallVertices_t> drawCalls, const CMapDoc* document = nullptr);
    void Rebuild(std::span<const MeshDrawCallVertices_t> drawCalls);
    const std::vector<MeshSnapshotUser_t>& GetUsers() const { return m_Users; } // while the map is open
    // Those of the user whose draw calls aren't named go. True when one is new.
    bool SetUser(const void* user, std::span<const int> drawCalls);

private:
    std::vector<MeshSnapshotUser_t> m_Users;
};

// Null when there is none.
CDmeReferencedMeshSnapshot* FindMeshSnapshot(CMapRootElement& root, TextView model, TextView mesh);
CDmeReferencedMeshSnapshot* FindOrCreateMeshSnapshot(CMapRootElement& root, TextView model, TextView mesh);
void RemoveMeshSnapshotUser(CMapRootElement& root, const void* user); // of all snapshots

inline constexpr ToolEventID kMeshSnapshotUpdated("EventMeshSnapshotUpdated_t"); // the CDmeReferencedMeshSnapshot

// --- Baked light ----------------------------------------------------------------------------------------

// Of a mesh as it is seen through instances; the element's name says which ones.
struct VertexLighting_t {
    CUtlVector<Vector4D> colors; // from 0 to 1
    // That it was computed for; empty when they aren't known.
    CUtlVector<Vector> positions, normals;
};

class CDmeNodeInstanceData : public CDmElement {
public:
    FIELDS(CDmeNodeInstanceData)
    FIELD(CDmMemberArray<Color>, m_Colors, {}, .key = "vertexLightingData", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberArray<Vector>, m_Positions, {}, .key = "vertexLightingPositions")
    FIELD(CDmMemberArray<Vector>, m_Normals, {}, .key = "vertexLightingNormals")
    END_FIELDS

    void SetLighting(const VertexLighting_t& lighting);
    VertexLighting_t GetLighting() const;
    void OnAttributeChanged(CDmAttribute* attribute) override; // the map shows it
};
