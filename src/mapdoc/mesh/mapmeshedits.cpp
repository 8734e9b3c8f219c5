// Mesh nodes as they are moved and edited, and how textures take part in that.

#include "mapdoc/editoroptions.h"
#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshmerge.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshsubdivision.h"
#include "mapdoc/mesh/meshtexturing.h"
#include "mapdoc/mesh/storedlight.h"
#include "mapdoc/transformoperation.h"
#include "polygonmesh/texcoords.h"

// --- Moving the node ------------------------------------------------------------------------------------

// The vertices keep their places in the node, so all textures need a decision.
template <class Move> void CMapMesh::MoveNode(bool keepTextures, const Move& move) {
    // OnMeshChangeComplete and UpdateTextures learn from m_Move what to do with the textures. The
    // former value is put back at the end, so a move within a move doesn't lose the outer
    // decision.
    const NodeMove outer =
        std::exchange(m_Move, keepTextures ? NodeMove::TexturesStayOnFaces : NodeMove::TexturesStayInWorld);
    {
        // The block closes the change while m_Move is still set. Without it the guard would end
        // after m_Move is put back, and the move would be treated as an edit.
        const CPolygonMeshChangeGuard change(m_Mesh, "MoveNode");
        move();
    }
    m_Move = outer;
}

void CMapMesh::SetOrigin(const Vector& origin) {
    if (origin == GetOrigin()) return;
    // While the editor is moving the node, textures go along whatever the option says.
    MoveNode(GetEditorOptions().m_General.m_bLockingTextures || GetTransformState() == MOVED_BY_EDITOR,
             [&] { CMapMeshBase::SetOrigin(origin); });
}

void CMapMesh::SetAngles(const QAngle& angles) {
    if (angles == GetAngles()) return;
    // Turning always takes the textures along; the option for locking them is for plain moves.
    MoveNode(true, [&] { CMapMeshBase::SetAngles(angles); });
}

void CMapMesh::SetOriginAndAngles(const Vector& origin, const QAngle& angles) {
    // Without a turn this is a plain move, where the option for locking textures counts.
    if (angles == GetAngles()) return SetOrigin(origin);
    MoveNode(true, [&] {
        // The setters of the base class are called so that position and angles share one change
        // and one decision about textures.
        CMapMeshBase::SetOrigin(origin);
        CMapMeshBase::SetAngles(angles);
    });
}

void CMapMesh::SetScales(const Vector& scales) {
    // The node has no scale of its own, so the vertices take it. Hence scales add up: setting 2
    // twice makes the mesh four times as large.
    matrix3x4_t matrix;
    SetScaleMatrix(scales.x, scales.y, scales.z, matrix);
    ApplyTransform(m_Mesh, matrix);
}

// Covers the translation column as well, with the same tolerance for each number.
static bool IsNearIdentity(const matrix3x4_t& matrix) {
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 4; ++column)
            if (std::abs(matrix[row][column] - g_MatrixIdentity[row][column]) > 1e-4f) return false;
    return true;
}

void CMapMesh::DoTransform(const KMatrix& matrix, bool withChildren) {
    const matrix3x4_t world = AffinePart(matrix);
    matrix3x4_t moved;
    // Where the node's space has to end up, computed before the node moves. The rest below is
    // measured against it.
    ConcatTransforms(world, GetTransformMatrix(), moved);

    const bool turns = !IsNearIdentity(ExtractRotation(world)), scales = !MatrixIsOrthonormal(world);
    const GeneralOptions_t& options = GetEditorOptions().m_General;
    // A turn locks the textures in any case. Without one, a matrix that scales goes by the option
    // for scaling, and a plain shift by the one for moving.
    const bool isLocked = turns || (scales ? options.m_bScaleLockingTextures : options.m_bLockingTextures);
    MoveNode(isLocked || GetTransformState() == MOVED_BY_EDITOR, [&] {
        // Has to be read before the base class moves the node, since it starts from the present
        // transform.
        const QAngle angles = GetTransformedAngles(matrix);
        CMapMeshBase::DoTransform(matrix, withChildren);
        if (turns) CMapMeshBase::SetAngles(angles);
        // What position and angles of the node can't express is left to the vertices.
        matrix3x4_t rest;
        // Takes the node's new transform out of the target. For a scale by 2 about the world's
        // origin and an unturned node at x = 10, the target has scale 2 at x = 20; with the node
        // at 20, the rest is a plain scale by 2 for the vertices.
        ConcatTransforms(GetInverseTransformMatrix(), moved, rest);
        if (IsNearIdentity(rest)) return;
        // OnMeshBeginChange doesn't store light during a move, so it is done here, before the
        // vertices change.
        if (GetMapDoc()) m_pStoredLight = std::make_unique<CStoredMeshLight>(*this); // mirrored faces begin elsewhere
        ApplyTransform(m_Mesh, rest);
    });
}

void CMapMesh::SetPivotPosition(const Vector& position) {
    CPolygonMeshChangeGuard change(m_Mesh, "SetPivotPosition");
    change.Scope().SetUserMode(MAPMESH_WHOLE_EDIT);
    // Read before the node moves. The vertices then get the opposite shift, so nothing moves in
    // the world: with the pivot going from x = 0 to 10, a vertex at 3 gets -7.
    const matrix3x4_t before = GetTransformMatrix();
    CMapMeshBase::SetOrigin(position);
    matrix3x4_t matrix;
    ConcatTransforms(GetInverseTransformMatrix(), before, matrix);
    ApplyTransform(m_Mesh, matrix);
}

void CMapMesh::CenterPivot() {
    Vector center;
    // The middle of the box in the world, not the average of the vertices.
    GetMeshBounds(m_Mesh, GetTransformMatrix()).transformed.GetCenter(center);
    SetPivotPosition(center);
}

void CMapMesh::BakeTransform() {
    CPolygonMeshChangeGuard change(m_Mesh, "BakeTransform");
    change.Scope().SetUserMode(MAPMESH_WHOLE_EDIT);
    // The vertices take over the transform before the node is reset, as it would be lost
    // otherwise.
    ApplyTransform(m_Mesh, GetTransformMatrix());
    CMapMeshBase::SetOrigin({});
    CMapMeshBase::SetAngles({});
}

void CMapMesh::Mirror(const Vector& normal, float distance) {
    CPolygonMeshChangeGuard change(m_Mesh, "MirrorAcrossPlane");
    change.Scope().SetUserMode(MAPMESH_WHOLE_EDIT);
    const matrix3x4_t toWorld = GetTransformMatrix();
    const Vector origin = GetOrigin();
    // The plane is taken into the node's space. With an unturned node at x = 4 and the plane at x
    // = 10, its distance there is 6, so a vertex at 1 goes to 11, which is 15 in the world. The
    // pivot is then mirrored, too, to 4 - 2 * (4 - 10) = 16, and SetPivotPosition keeps the
    // vertices where they are. This takes a normal of length 1.
    MirrorAcrossPlane(m_Mesh, {toWorld.InverseRotateVector(normal), distance - DotProduct(normal, origin)});
    SetPivotPosition(origin - normal * (2 * (DotProduct(normal, origin) - distance)));
}

// --- Whole meshes ---------------------------------------------------------------------------------------

bool CMapMesh::MergeMesh(const CMapMesh& other, bool weld) {
    // A mesh can't be merged with itself, nor one that has a material with this attribute with one
    // that has none.
    if (&other == this || m_Mesh.AnyMaterialHasIntAttribute(kMaterialMergesAlone, 1) !=
                              other.m_Mesh.AnyMaterialHasIntAttribute(kMaterialMergesAlone, 1))
        return false;
    CPolygonMeshChangeGuard change(m_Mesh, "MergeMesh");
    change.Scope().SetUserMode(MAPMESH_WHOLE_EDIT);
    matrix3x4_t matrix;
    // From the other node's space to the world and from there into this one, so the merged faces
    // stay in place.
    ConcatTransforms(GetInverseTransformMatrix(), other.GetTransformMatrix(), matrix);
    if (!::MergeMesh(m_Mesh, other.m_Mesh, matrix)) return false;
    // Goes over the whole result, so near vertices that this mesh had before are welded as well.
    if (weld) MergeAllVerticesWithinDistance(m_Mesh, kMergedVertexDistance);
    return true;
}

matrix3x4_t CMapMesh::WorldToLocalTransform(const matrix3x4_t& world) const {
    matrix3x4_t result;
    // Goes from the node's space to the world, applies the matrix and returns. For a node at x =
    // 10 and a scale by 2 about the world's origin, a local 1 is 11, then 22, and ends as 12.
    ConcatTransforms(world, GetTransformMatrix(), result);
    ConcatTransforms(GetInverseTransformMatrix(), result, result);
    return result;
}

// A quick comparison by face count, local bounds and material names; vertices are not compared one
// by one. The bounds are local, so where the nodes stand doesn't matter, and their corners may be
// 0.1 apart, as 0.01 is the squared distance.
bool CMapMesh::IsEquivalentTo(const CMapNode& other) const {
    const auto* node = ElementCast<CMapMeshBase>(const_cast<CMapNode&>(other).GetMeshNode());
    if (!node) return false;
    const CTolmerPolyMesh& mesh = node->GetPolyMesh();
    const AABB_t a = GetMeshBounds(m_Mesh).local, b = GetMeshBounds(mesh).local;
    const auto areNear = [](const Vector& p, const Vector& q) { return (p - q).LengthSqr() <= 0.01f; };
    if (mesh.GetFaceCount() != m_Mesh.GetFaceCount() || !areNear(a.m_vMinBounds, b.m_vMinBounds) ||
        !areNear(a.m_vMaxBounds, b.m_vMaxBounds) ||
        mesh.GetMaterialSlots().Count() != m_Mesh.GetMaterialSlots().Count())
        return false;
    return std::ranges::all_of(m_Mesh.GetMaterialSlots(), [&](const CTolmerPolyMesh::MaterialSlot& slot) {
        return std::ranges::count(mesh.GetMaterialSlots(), slot.name, &CTolmerPolyMesh::MaterialSlot::name) > 0;
    });
}

void CMapMesh::SetSmoothingAngle(const float& degrees) {
    Set(&CMapMesh::m_flSmoothingAngle, degrees);
    m_Mesh.SetSmoothingAngle(degrees, true);
}

// --- After each edit ------------------------------------------------------------------------------------

static CUtlVector<Vector2D> GetMaterialTextureSizes(const CTolmerPolyMesh& mesh) {
    const CEditorGameConfig& config = GetEditorGameConfig();
    const float scale = config.m_flDefaultTextureScale < 0 ? 1 : config.m_flDefaultTextureScale;
    // For materials without a known size. Never below 1, and whole: 0.4 becomes 1 and 64.7 becomes
    // 64.
    const float missing = std::trunc(std::max(config.GetDefaultTextureWorldSize(), 1.0f));
    CUtlVector<Vector2D> sizes;
    for (const CTolmerPolyMesh::MaterialSlot& slot : mesh.GetMaterialSlots()) {
        const std::optional<Vector2D> size = GetMaterialTextureSize(slot.material);
        sizes.push_back(size ? *size / scale : Vector2D(missing, missing));
    }
    return sizes;
}

void CMapMesh::OnMeshBeginChange(CPolygonMeshChangeScope&) {
    MarkModified();
    // Has to come before the first change, while the mesh is still what the recorded states stand
    // for.
    ForgetMeshState();
    // Light is stored as it is before the edit, for OnMeshChangeComplete to carry over. A node
    // that moves keeps its vertices, and DoTransform stores the light itself where they do change.
    if (GetMapDoc() && m_Move == NodeMove::None) m_pStoredLight = std::make_unique<CStoredMeshLight>(*this);
    if (!m_Mesh.AreTextureAxesDirty()) return;
    // May change materials, so the sizes are collected after it. The axes are then fitted to the
    // faces as they are before the edit.
    ApplyMaterialOfEntity();
    const CUtlVector<Vector2D> sizes = GetMaterialTextureSizes(m_Mesh);
    RefitTextureAxes(m_Mesh, m_Mesh.GetAllFaces(), {GetTransformMatrix(), sizes});
}

// Works in two directions. Where textures stay on the faces, the coordinates are kept and the axes
// are fitted to them; where they stay in the world, the axes are kept and the coordinates are
// projected again.
void CMapMesh::UpdateTextures(const CPolygonMeshChangeScope& change) {
    const CUtlVector<Vector2D> sizes = GetMaterialTextureSizes(m_Mesh);
    MeshTexturePlacement placement{GetTransformMatrix(), sizes, GetEditorGameConfig().m_flDefaultTextureScale};
    const auto project = [&](std::span<const FaceHandle_t> faces, int set, bool haveNewAxes = false) {
        if (faces.empty()) return;
        placement.keepsColours = !haveNewAxes;
        ProjectTextureCoordinates(m_Mesh, faces, set, placement);
        UpdatePatchTexcoordsOfFaces(m_Mesh, faces);
    };
    // In a move the faces themselves don't change, so the change may not list them. That's why
    // both cases take all faces.
    if (m_Move == NodeMove::TexturesStayOnFaces) return RefitTextureAxes(m_Mesh, m_Mesh.GetAllFaces(), placement);
    if (m_Move == NodeMove::TexturesStayInWorld) return project(m_Mesh.GetAllFaces(), kAllTexcoordSets);

    // Edits of components go by their option, edits of the whole mesh keep textures on the faces,
    // and other changes project them.
    const bool isLocked = change.GetUserMode() == MAPMESH_COMPONENT_EDIT
                              ? GetEditorOptions().m_General.m_bComponentLockingTextures
                              : change.GetUserMode() == MAPMESH_WHOLE_EDIT;
    const auto retextured = int32_t(GetTextureCoordinateSetChangeFlags(kAllTexcoordSets));
    // Leaves out faces whose texturing was just set, as fitting axes to their old coordinates
    // would undo it.
    const CUtlVector<FaceHandle_t> refit =
        change.CollectChangedFaces(MAPFACE_LOADED | (isLocked ? MESH_FACE_MOVED : 0), retextured);
    if (!refit.empty()) RefitTextureAxes(m_Mesh, refit, placement);
    for (const int set : GetTextureCoordinateSets(m_Mesh)) {
        const auto newAxes = int32_t(GetTextureCoordinateSetChangeFlags(set));
        project(change.CollectChangedFaces(newAxes, MAPFACE_LOADED), set, true);
        if (!isLocked)
            project(change.CollectChangedFaces(MESH_FACE_MOVED | MAPFACE_MATERIAL, MAPFACE_LOADED | newAxes), set);
    }
    const int32_t rebuilt = MESH_FACE_ADDED | (MESH_FACE_RESHAPED & ~MESH_FACE_MOVED);
    UpdatePatchTexcoordsOfFaces(m_Mesh, change.CollectChangedFaces(rebuilt | MAPFACE_LOADED | retextured));
}

void CMapMesh::OnMeshChangeComplete(CPolygonMeshChangeScope& change) {
    // Neither the entity's material nor another place of the node is an edit.
    const bool isEdit = m_Move == NodeMove::None || !change.CollectChangedFaces(MESH_FACE_MOVED).empty();
    if (isEdit && change.GetUserMode() != MAPMESH_OVERRIDE_MATERIAL) m_Mesh.SetHasLostFaces(false);
    if (IsNodeValid()) {
        // Before the tangents, which depend on the texture coordinates.
        UpdateTextures(change);
        const int32_t shaped = int32_t(MESH_FACE_ADDED | MESH_FACE_MOVED | MESH_FACE_SMOOTHING) | MAPFACE_LOADED |
                               int32_t(GetTextureCoordinateSetChangeFlags(kAllTexcoordSets));
        // Here UpdateTextures has projected every face, though none needs to have changed its
        // shape.
        const bool allRetextured = m_Move == NodeMove::TexturesStayInWorld;
        const CUtlVector<FaceHandle_t> turned =
            allRetextured ? m_Mesh.GetAllFaces() : change.CollectChangedFaces(shaped);
        if (!turned.empty()) RecomputeTangentsOfFaces(m_Mesh, turned); // else renderers keep their buffers
        if (change.GetChangeFlags() & MESH_CHANGES_CLASS8) RefreshMaterialHideFlags();
    }
    // The mesh has changed since the change began, so a state recorded meanwhile gets its copy now
    // and later ones start a new holder.
    ForgetMeshState();
    // Taken out of the member first, so the next change doesn't find old light there. It is null
    // for a plain move and for a node outside a document.
    if (const auto light = std::move(m_pStoredLight)) light->Follow(*this, change);
    OnNodeChanged(MAPNODE_CHANGED);
    if (const CMapDoc* document = GetMapDoc()) document->FireEvent(kMapNodeDescriptionChanged, this);
}

void CMapMesh::OnMeshMaterialsChanged() {
    const CMapDoc* document = GetMapDoc();
    // Nothing is announced while the document is loading, or for a node outside one.
    if (document && !document->IsLoading()) document->FireEvent(kAssetReferencesChanged, this);
}
