/*
 * Turns a mesh node into a record for the map builder: settings copied from the node, and geometry
 * serialized as a binary DMX document. The work happens on a copy of the polygon mesh, which
 * PrepareMesh cleans, flattens and moves. A temporary element then carries that mesh and the
 * physics settings to the serializer, and is destroyed afterwards. CMapMesh::GetBuilderMesh is the
 * entry for a single node.
 */
#include "mapdoc/mesh/buildermesh.h"

#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshmerge.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshsubdivision.h"
#include "mapdoc/mesh/meshtexturing.h"
#include "movieobjects/meshconversion.h"

// A copy that is flat, clean and where the map has it. True when its texture coordinates need full precision.
static bool PrepareMesh(CTolmerPolyMesh& mesh, const CMapMesh& node, const BuilderMeshOptions& options) {
    const CPolygonMeshChangeGuard change(mesh, "ConvertMeshForBuilder", false, false);
    // Bad and invisible faces go before materials and subdivision are baked, so no work is spent
    // on them and nothing of them reaches the builder.
    RemoveBadFaces(mesh);
    for (const FaceHandle_t face : mesh.GetAllFaces())
        if (!IsFaceVisible(mesh, face)) RemoveFace(mesh, face, true);
    BakeWholeMeshOverrideMaterial(mesh, options.forceOverrideMaterial);
    if (mesh.HasSubdivisionLevels()) BakeSubdivisionForFaces(mesh, mesh.GetAllFaces(), true);
    if (!options.inNodeSpace) TransformGeometry(mesh, node.GetTransformMatrix());

    constexpr float kLimit = 1.03125f; // of compressed coordinates
    if (HasTexcoordsOutsideRange(mesh, -kLimit, kLimit)) RecenterUVIslands(mesh);
    // Asked again because moving an island can't help when it is too wide: beyond 2 × 1.03125 =
    // 2.0625 it fits nowhere within the limits.
    return HasTexcoordsOutsideRange(mesh, -kLimit, kLimit);
}

std::optional<BuilderMeshRecord_t> ConvertMeshForBuilder(const CMapMesh& node, const BuilderMeshOptions& options) {
    CTolmerPolyMesh mesh;
    mesh.SetLoadMaterialResources(false);
    mesh = node.GetPolyMesh();
    // PrepareMesh has to stay on the left of the ||. It changes the mesh, and would be skipped if
    // the game's setting were tested first and were true.
    const bool needsPrecision =
        PrepareMesh(mesh, node, options) || GetEditorGameConfig().m_bForceHighPrecisionTexcoords;

    BuilderMeshRecord_t record;
    record.renderColor = node.m_TintColor;
    record.fadeMinDist = node.m_flFadeMinDist;
    record.fadeMaxDist = node.m_flFadeMaxDist;
    record.disableShadows = uint8_t(node.m_nDisableShadows);
    record.precomputeLightProbes = node.m_bPrecomputeLightProbes;
    record.visExclude = node.m_bVisExclude;
    record.disableMerging = node.m_bDisableMerging;
    record.renderWithDynamic = node.m_bRenderWithDynamic;
    record.renderToCubemaps = node.m_bRenderToCubemaps;
    record.emissiveLighting = node.m_bEmissiveLighting;
    record.emissiveLightingBoost = node.m_flEmissiveLightingBoost;
    record.bakeLighting = node.m_bBakeLighting;
    record.collisionType = node.GetEffectivePhysicsType();
    record.simplificationError = node.GetEffectivePhysicsSimplificationErrorSq();
    record.collisionGroup = node.m_PhysicsGroup;
    record.interactsAs = node.m_PhysicsInteractsAs;
    record.interactsWith = node.m_PhysicsInteractsWith;

    // Holds until the function returns, so neither the making nor the destroying of the temporary
    // element enters the undo history.
    const CDisableUndo disableUndo;
    auto* element = g_pDataModel->CreateElement<CDmeMesh>("", node.GetFileId());
    if (!element) return {};
    ConvertPolygonMeshToDmeMesh(*element, mesh);
    element->SetValue("CollisionType", int(record.collisionType));
    element->SetValue("collisionGroup", g_pDataModel->GetSymbol(record.collisionGroup));
    element->SetValue("interactAs", g_pDataModel->GetSymbol(record.interactsAs));
    element->SetValue("interactWith", g_pDataModel->GetSymbol(record.interactsWith));
    // Taken from the node directly, as it goes only into the document and not into a field of the
    // record.
    element->SetValue("interactExclude", g_pDataModel->GetSymbol(node.m_PhysicsInteractsExclude));
    element->SetValue("physicsSimplificationError", record.simplificationError);
    if (needsPrecision) element->SetValue("forceHighPrecisionTexcoords", true);
    // The result is kept rather than returned at once, so that the element is destroyed after a
    // failure too.
    const bool written = g_pDataModel->Serialize(record.mesh, "binary", "dmx", element->GetHandle());
    DestroyElementRecursive(element, DmTraversalDepth_t::NotNeverFollow);
    return written ? std::optional(std::move(record)) : std::nullopt;
}

std::optional<BuilderMeshRecord_t> CMapMesh::GetBuilderMesh(MapMeshPart part, bool inNodeSpace) const {
    // Any other part yields no record.
    if (part != MapMeshPart::Rendered) return {};
    return ConvertMeshForBuilder(*this, {.inNodeSpace = inNodeSpace});
}
