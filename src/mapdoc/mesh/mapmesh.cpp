// Mesh nodes in files, in documents and below entities.

#include "mapdoc/mesh/mapmesh.h"

#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/mesh/meshtexturing.h"
#include "mapdoc/mesh/storedlight.h"
#include "morv0/logging.h"
#include "movieobjects/meshconversion.h"
#include "polygonmesh/edits.h"
#include "polygonmesh/subdivision.h"

CLASS(CMapMesh, CMapMeshBase, .label = "Mesh")

CMapMesh::CMapMesh() {
    // Set before the node listens to its mesh, so that this doesn't reach it as a change.
    m_Mesh.SetSmoothingAngle(m_flSmoothingAngle, false);
    m_Mesh.AddListener(this);
}
CMapMesh::~CMapMesh() = default;

// Without faces, the node must not pass for an empty one while it still holds data that couldn't
// be read.
bool CMapMesh::IsNodeValid() const { return m_Mesh.GetFaceCount() > 0 || HasUnreadableMesh(); }

CUtlString CMapMesh::GetDisplayName() const {
    return CUtlString::CreateFormatted("Mesh (%d faces)", m_Mesh.GetFaceCount());
}

// --- Files ----------------------------------------------------------------------------------------------

// What nobody here can read stays in the file until the node gets another mesh.
bool CMapMesh::HasUnreadableMesh() const {
    const CDmAttribute* attribute = m_MeshData.GetAttribute();
    // Any vertex in m_Mesh means that the node has a mesh again, and the stored one no longer
    // counts.
    if (m_Mesh.GetVertexCount() > 0 || !attribute || !attribute->GetValueElement()) return false;
    // An element is there at this point. If m_MeshData is null all the same, it is of another
    // type; if not, stored vertices tell a mesh that failed to load from one that was empty.
    return !m_MeshData || m_MeshData->m_VertexDataIndices.Count() > 0;
}

// The same for one of which only some faces could be read, until somebody edits it.
bool CMapMesh::KeepsStoredMesh() const { return HasUnreadableMesh() || (m_Mesh.HasLostFaces() && m_MeshData); }

// Puts the mesh into an element for the file, which PostSaveToFile takes away again. Stored data
// that is to be kept passes through both untouched, and so is written as it was read.
void CMapMesh::PreSaveToFile() {
    CMapMeshBase::PreSaveToFile();
    if (KeepsStoredMesh()) return;
    if (!m_MeshData) m_MeshData = g_pDataModel->CreateElement<CDmePolygonMesh>("meshData", GetFileId());
    if (m_MeshData)
        m_MeshData->SetPolygonMesh(m_Mesh);
    else
        Warning("Mesh \"%s\" can't be saved: its type of data isn't known.\n", GetName());
}

void CMapMesh::PostSaveToFile() {
    CMapMeshBase::PostSaveToFile();
    if (KeepsStoredMesh()) return;
    DestroyMeshData();
}

void CMapMesh::DestroyMeshData() {
    if (!m_MeshData) return;
    m_MeshData->SetFileId({}, DmTraversalDepth_t::All, true); // outside of files, it takes its parts along
    g_pDataModel->DestroyElement(m_MeshData->GetHandle());
    m_MeshData = nullptr;
}

void CMapMesh::PostLoadFromFile() {
    CMapMeshBase::PostLoadFromFile();
    // Loading is no edit, so the node doesn't listen until the mesh is complete.
    m_Mesh.RemoveListener(this);
    if (!ImportDmeMesh()) {
        // Has to come before HasUnreadableMesh, which judges by the vertices that this brings in.
        const int lostFaces = m_MeshData ? m_MeshData->GetPolygonMesh(m_Mesh) : 0;
        if (HasUnreadableMesh()) {
            Warning("Mesh \"%s\" can't be read; its data is kept.\n", GetName());
        } else if (m_MeshData) {
            if (lostFaces > 0)
                Warning(
                    "Mesh \"%s\" is damaged, and %d of its faces can't be shown. The file keeps them until the mesh "
                    "is edited.\n",
                    GetName(),
                    lostFaces);
            else
                DestroyMeshData();
            FinishLoadedMesh();
            // Comes after FinishLoadedMesh, whose own changes must not pass for the edit that ends
            // this state. KeepsStoredMesh needs both the mark and m_MeshData, which is why the
            // element was not destroyed above.
            m_Mesh.SetHasLostFaces(lostFaces > 0);
        }
    }
    ForgetMeshState();
    m_Mesh.AddListener(this);
}

void CMapMesh::FinishLoadedMesh() {
    // Asked before EnsureStandardStreams, which could add the stream and make it look as if the
    // file had tangents.
    const bool hasTangents = !m_Mesh.m_FaceVertexData.GetValues<Vector4D>(MeshSemantic::Tangent).empty();
    {
        const CPolygonMeshChangeGuard change(m_Mesh, "PostLoadFromFile", false, false);
        RemoveIsolatedVertices(m_Mesh);
        ApplyFaceSubdivisionLevels(m_Mesh);
        // Meshes of older maps have no smooth edges.
        if (m_Mesh.GetFaceCount() > 0 &&
            !m_Mesh.m_EdgeData.GetLayout().GetStreamBySemantic(MeshSemantic::Flags).IsValid())
            m_flSmoothingAngle = 0;
        // Follows the test above, which may have set the angle to 0.
        m_Mesh.SetSmoothingAngle(m_flSmoothingAngle, false);
        EnsureStandardStreams(m_Mesh);
        m_Mesh.UpdateMaterialTable();
        // Faces hidden when the file was written are shown again.
        SetFlagsOnAllFaces(m_Mesh, MAPFACE_HIDDEN | MAPFACE_HIDDEN_FOR_BUILD, false);
        m_Mesh.SetTextureAxesDirty();
    }
    // Outside the block, so that the change is finished before the tangents are computed from it.
    if (!hasTangents) RecomputeTangents(m_Mesh, m_Mesh.GetAllVertices());
}

// Some maps have the meshes of modelling packages.
bool CMapMesh::ImportDmeMesh() {
    // Without this attribute, PostLoadFromFile goes on to read m_MeshData.
    CDmAttribute* attribute = GetAttribute("dmemesh");
    if (!attribute) return false;
    auto* mesh = attribute->GetType() == DmAttributeType_t::Element
                     ? ElementCast<CDmeMesh>(attribute->GetValueElement())
                     : nullptr;
    if (!mesh) {
        Warning("Mesh \"%s\": its attribute \"dmemesh\" is no mesh.\n", GetName());
        return false;
    }
    // A mesh with some faces left out still counts as imported.
    if (!ConvertDmeMeshToPolygonMesh(m_Mesh, *mesh, {.reportFailedFaces = true}))
        Warning("Mesh \"%s\": some of its faces were left out.\n", GetName());
    EnsureStandardStreams(m_Mesh);
    m_Mesh.UpdateMaterialTable();
    m_Mesh.SetSmoothingAngle(m_flSmoothingAngle, false);
    // Normals follow the smoothing angle and tangents follow the normals, so the order matters.
    RecomputeNormals(m_Mesh, m_Mesh.GetAllVertices());
    RecomputeTangents(m_Mesh, m_Mesh.GetAllVertices());
    m_Mesh.SetTextureAxesDirty();
    // The imported vertices are taken as they lie around a zero origin, and the pivot is then
    // chosen from them.
    SetOrigin({});
    CenterPivot();
    // Element and attribute both go, or the next load would import the old mesh again in place of
    // the saved one.
    DestroyElementRecursive(mesh, DmTraversalDepth_t::NotNeverFollow);
    RemoveAttribute("dmemesh");
    return true;
}

// Works on the clone and leaves this node alone: a copy of a mesh with hidden faces shows them
// all.
void CMapMesh::PostCloneFixup(CMapNode& clone, const CloneMap&) const {
    auto* mesh = ElementCast<CMapMesh>(&clone);
    if (!mesh) return;
    SetFlagsOnAllFaces(mesh->m_Mesh, MAPFACE_HIDDEN | MAPFACE_HIDDEN_FOR_BUILD, false);
    RemoveUnmanagedExtraAttributeStreams(mesh->m_Mesh);
}

// --- Entities -------------------------------------------------------------------------------------------

// Classes such as triggers have a material of their own.
void CMapMesh::ApplyMaterialOfEntity() {
    if (RefreshAfterUndo()) return; // mesh and entity don't belong together yet
    // The direct parent alone decides about the material, while GetEffectivePhysicsType looks
    // further up. A mesh in a group below a trigger gets that entity's way to collide, but not its
    // material.
    const auto* entity = ElementCast<CMapGameDataNode>(GetParent());
    const CFGDClass* gameClass = entity ? entity->GetGameClass() : nullptr;
    const char* material = gameClass ? gameClass->m_Metadata.GetMemberString("auto_apply_material") : "";
    // Stops here when nothing changes, so that being added to a document or loaded doesn't by
    // itself mark the node as modified.
    if (K_stricmp_fast(m_Mesh.GetWholeMeshOverrideMaterial(), material) == 0) return;
    MarkModified();
    ForgetMeshState(); // with the material that it has, and all that only this one reads
    // What comes from a file has the texture coordinates for it.
    const NodeMove outer = m_Move;
    if (m_Mesh.AreTextureAxesDirty()) m_Move = NodeMove::TexturesStayOnFaces;
    m_Mesh.SetWholeMeshOverrideMaterial(material);
    // The mode holds for this one change; a move already under way gets its own back.
    m_Move = outer;
}

// A mesh can come below an entity by being added, by a new parent, or by loading and undo. Each of
// these handlers therefore asks for the material again.
void CMapMesh::OnAddedToMapDoc(CMapDoc* document) {
    CMapMeshBase::OnAddedToMapDoc(document);
    ApplyMaterialOfEntity();
}

void CMapMesh::OnParentChanged() {
    ApplyMaterialOfEntity();
    InvalidateRenderables(); // the entity decides how it collides
}

// Makes up for calls during undo, which ApplyMaterialOfEntity leaves without doing anything.
void CMapMesh::RefreshAfterLoadOrUndo() {
    CMapMeshBase::RefreshAfterLoadOrUndo();
    ApplyMaterialOfEntity();
    InvalidateRenderables();
}

// --- Physics --------------------------------------------------------------------------------------------

static constexpr struct {
    // `name` is what the node stores, `label` what the user reads.
    const char *name, *label;
} kPhysicsTypes[] = {
    // in the order of MapPhysicsType_t
    {"none", "None"},
    {"default", "Default"},
    {"convex_single", "Single Convex Hull"},
    {"convex_multi", "Multiple Convex Hulls"},
    {"mesh", "Mesh"},
};

const ToolAttrHooks g_PhysicsTypeHooks{
    .textChoices = [](void*, const ToolAttrPath&, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        for (const auto& [name, label] : kPhysicsTypes) choices.push_back({name, label, {}});
        return true;
    }};

// Ignores case. The place in the table is the value of the enum, so both must be extended alike.
static MapPhysicsType_t FindPhysicsType(const CUtlString& name) {
    for (size_t i = 0; i < std::size(kPhysicsTypes); ++i)
        if (K_stricmp_fast(name, kPhysicsTypes[i].name) == 0) return MapPhysicsType_t(i);
    return MapPhysicsType_t::None;
}

// Goes through the enum and back, so that the spelling of the table is stored: "Convex_Single"
// becomes place 2 and then "convex_single", while "box" becomes place 0, "none".
void CMapMesh::SetPhysicsType(const CUtlString& name) {
    Set(&CMapMesh::m_PhysicsType, kPhysicsTypes[int(FindPhysicsType(name))].name);
}

// Looked up at each call, since the text is the one thing stored.
MapPhysicsType_t CMapMesh::GetPhysicsType() const { return FindPhysicsType(m_PhysicsType); }

// A type set on the node wins. For "default", a mesh of the world collides as it is, and one below
// an entity gets several hulls unless the entity's class asks for something else. The classes are
// tried in this order, so the first match counts.
MapPhysicsType_t CMapMesh::GetEffectivePhysicsType() const {
    using enum MapPhysicsType_t;
    if (const MapPhysicsType_t type = GetPhysicsType(); type != Default) return type;
    const auto* entity = const_cast<CMapMesh*>(this)->FindAncestorOfType<CMapGameDataNode>();
    if (!entity || entity->IsWorld()) return Mesh;
    if (entity->GameClassMatches("PhysicsTypeOverride_Mesh", true)) return Mesh;
    if (entity->GameClassMatches("PhysicsTypeOverride_MultiConvex", true)) return ConvexMulti;
    if (entity->GameClassMatches("PhysicsTypeOverride_SingleConvex", true)) return ConvexSingle;
    return ConvexMulti;
}

// The node's own error is used only with its override set, else the one of the game. It's returned
// squared: 0.5 gives 0.25, and 0 stays 0, with which BuildCollisionShapes doesn't simplify at all.
float CMapMesh::GetEffectivePhysicsSimplificationErrorSq() const {
    const float error = m_bPhysicsSimplificationOverride ? m_flPhysicsSimplificationError
                                                         : GetEditorGameConfig().m_flDefaultMeshSimplification;
    return error * error;
}
