#include "modeldoc/physics/shapefiles.h"

#include "meshprocessing/appendmesh.h"
#include "meshprocessing/facetriangles.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/quadricsimplifier.h"
#include "modeldoc/compile.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/meshnodes/meshimport.h"
#include "modeldoc/physics/hulls.h"

MODEL_NODE(PhysicsFile, CModelDocPhysicsFile, CModelDocBasePhysicsShapeWithTransform, .kind = MODELDOC_ABSTRACT)
MODEL_NODE(PhysicsHullFile, CModelDocPhysicsHullFile, CModelDocPhysicsFile, .icon = "physics_hull_file",
           .description = "Reference to a file containing one or more meshes to be converted to a convex hull.",
           .replacements = {"PhysicsShapeReplacements"})
MODEL_NODE(PhysicsMeshFile, CModelDocPhysicsMeshFile, CModelDocPhysicsFile, .icon = "physics_mesh_file",
           .description = "Reference to file which contains one or meshes to be used a physics mesh.",
           .replacements = {"PhysicsShapeReplacements"})

#define HULL_IMPORT_MODES(ROW)                                                                                         \
    ROW(SingleHull, 0, "Single Hull")                                                                                  \
    ROW(HullPerMesh, 1, "Hull Per Mesh")                                                                               \
    ROW(HullPerElement, 2, "Hull Per Element")
ENUM_ROWS(HullImportMode_t, HULL_IMPORT_MODES, .anyCase = true)

// --- Files ----------------------------------------------------------------------------------------------

bool CModelDocPhysicsFile::LoadMesh(IModelDocCompileContext& context, CPolygonMeshData& mesh,
                                    CModelDocErrorList& errors) {
    const CModelDocCompileSource source(context, GetFileName(), MODELDOC_LOAD_MESHES, &errors);
    if (!source.GetDocument()) return false;
    AppendImportedMeshes(mesh, *source.GetDocument(), {m_ImportFilter, m_flImportScale}, this, errors);
    return true;
}

static CUtlVector<const CPolygonMeshData*> SelectMeshes(const CModelDocPhysicsFile& node, const CModelDoc& imported,
                                                        CModelDocErrorList* errors) {
    CUtlVector<const CPolygonMeshData*> meshes;
    for (const CModelDocMesh* mesh : SelectImportedMeshes(node.m_ImportFilter, imported, &node, errors))
        meshes.push_back(mesh->GetMeshData());
    return meshes;
}

bool CModelDocPhysicsFile::BuildPreview(IModelDocCompileContext& files, PhysicsShapePreview_t& out) {
    const CModelDocCompileSource source(files, GetFileName(), MODELDOC_LOAD_MESHES);
    if (!source.GetDocument()) return false;
    out = {};
    AddToPreview(SelectMeshes(*this, *source.GetDocument(), nullptr), out);
    out.m_SourceFile = m_Filename;
    return true;
}

ModelDocCompileStatus_t CModelDocPhysicsFile::PrepareCompile(IModelDocCompileContext& context,
                                                             ModelDocCompileExpansion& out) {
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*GetDocument(), this);
    const CModelDocCompileSource source(context, GetFileName(), MODELDOC_LOAD_MESHES, out.m_pErrors);
    if (!source.GetDocument()) return MODELDOC_COMPILE_FAILED;
    const SourceMeshes meshes = SelectMeshes(*this, *source.GetDocument(), out.m_pErrors);
    for (CModelDocBasePhysicsShapeWithTransform* shape : CreateShapes(meshes, out.m_pErrors)) {
        shape->CopyBodyFrom(*this);
        shape->CopyPlacementFrom(*this);
        out.Produce(shape);
    }
    out.m_bProduced = true;
    return MODELDOC_COMPILE_PRODUCED;
}

int CModelDocPhysicsFile::GetSourceReference(CUtlString* file) const {
    if (file) *file = m_Filename;
    return 10;
}

void CModelDocPhysicsFile::GetCustomEditors(CUtlVector<CUtlString>& names) const {
    CModelDocBasePhysicsShapeWithTransform::GetCustomEditors(names);
    names.emplace_back("ImportFilterEditor");
}

void CModelDocPhysicsFile::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory, "meshfilereference", HelperParameters("{ use_default_material = true is_physics_mesh = true }"));
    AddHelper(factory, "physicspreview");
}

bool CModelDocPhysicsFile::GetDisplayText(CUtlString* text, int) const {
    *text = m_ImportFilter.Describe(m_Filename);
    return true;
}

bool CModelDocPhysicsFile::GetPreviewTitle(CUtlString* title) const {
    title->Format("Viewing %s: %s",
                  IsA("PhysicsMeshFile") ? "PhysicsMeshFile" : "PhysicsFile",
                  K_UnqualifiedFileName(m_Filename).c_str());
    return true;
}

void CModelDocPhysicsFile::PickInitialValues(KeyValues3& prompts) const {
    AskForFile(prompts, "Pick the source mesh file", "filename", EDIT_SOURCE_FILE, true);
}

// --- Hulls ----------------------------------------------------------------------------------------------

CUtlVector<CQuickHull> CModelDocPhysicsHullFile::BuildHulls(const SourceMeshes& meshes) const {
    const HullSimplificationParams_t settings{
        .m_flMergeAngle = m_flFaceMergeAngle, .m_nMaxVertices = m_nMaxHullVertices, .m_nAlgorithm = m_nOptAlgo};
    const bool isSingle = !IsPerElement() && m_nImportMode != HullImportMode_t::HullPerMesh;
    CUtlVector<CQuickHull> hulls;
    BuildHullsFromMeshes(hulls, meshes, isSingle ? HullImportMode_t::SingleHull : m_nImportMode, settings);
    ScaleHullList(hulls, m_flImportScale);
    if (IsPerElement()) {
        RemoveSmallHulls(hulls, m_flIgnoreSmallElementSize);
        RemoveThinHulls(hulls, m_flIgnoreThinElementSize);
    }
    const CUtlVector<Vector> added = GatherHullPoints(*this);
    if (!isSingle || hulls.empty() || added.empty()) return hulls;
    CUtlVector<Vector> points = hulls[0].Positions();
    points.insert(points.end(), added.begin(), added.end());
    if (std::optional<CQuickHull> wider = BuildHullFromPoints(points, settings)) hulls[0] = std::move(*wider);
    return hulls;
}

void CModelDocPhysicsHullFile::AddToPreview(const SourceMeshes& meshes, PhysicsShapePreview_t& out) const {
    for (const CQuickHull& hull : BuildHulls(meshes)) out.AddHull(hull);
}

auto CModelDocPhysicsHullFile::CreateShapes(const SourceMeshes& meshes, CModelDocErrorList* errors) -> Shapes {
    const CUtlString name = CUtlString::CreateFormatted("%s_hull_shape", GetName());
    const auto shapes = CreateHullShapes(*this, name.Get(), BuildHulls(meshes), errors);
    return {shapes.begin(), shapes.end()};
}

// --- Meshes ---------------------------------------------------------------------------------------------

// Each material by itself, so that none spreads over another.
static CPolygonMeshData SimplifyMesh(const CPolygonMeshData& source, float maxError, int maxVertices) {
    const CMeshStreamSet& streams = source.m_Vertices.m_Streams;
    const int sourceStream = streams.FindStreamByType(MeshStreamType::Position3D);
    CPolygonMeshData mesh;
    if (sourceStream < 0) return mesh;
    const int stream =
        mesh.m_Vertices.m_Streams.AddStream(streams.GetStreamName(sourceStream), MeshStreamType::Position3D);
    for (int i = 0; i < source.GetMaterialCount(); ++i) {
        CUtlVector<Vector> positions;
        CUtlVector<int> indices;
        if (!AppendFaceTrianglesFromStream(source, source.GetFacesWithMaterial(i), sourceStream, positions, indices) ||
            indices.empty())
            continue;
        const QuadricMesh_t simplified = SimplifyTriangles(positions, indices, maxError, maxVertices);
        const CUtlVector<VertexHandle_t> vertices = mesh.AddVertices(simplified.positions.Count());
        for (int v = 0; v < vertices.Count(); ++v)
            mesh.m_Vertices.SetValue(stream, vertices[v], simplified.positions[v]);
        const int material = mesh.AddMaterial();
        mesh.SetMaterialName(material, source.GetMaterialName(i));
        for (int t = 0; t + 2 < simplified.indices.Count() && !vertices.empty(); t += 3) {
            const int* corners = &simplified.indices[t];
            mesh.AddFace(std::to_array({vertices[corners[0]], vertices[corners[1]], vertices[corners[2]]}), material);
        }
    }
    return mesh;
}

CPolygonMeshData CModelDocPhysicsMeshFile::BuildMesh(const SourceMeshes& meshes) const {
    const int maxVertices = m_nMaxMeshVertices >= 3 ? m_nMaxMeshVertices : INT_MAX;
    CPolygonMeshData merged;
    for (const CPolygonMeshData* mesh : meshes) {
        const bool isTooLarge = m_nMaxMeshVertices > 0 && mesh->m_Vertices.Count() > m_nMaxMeshVertices;
        if (!isTooLarge && !(m_flQemError > 0)) {
            AppendPolygonMeshData(merged, *mesh);
            continue;
        }
        CPolygonMeshData simplified = SimplifyMesh(*mesh, m_flQemError * m_flQemError, maxVertices);
        for (int i = 0; i < simplified.GetMaterialCount(); ++i) // spelt as it is there already
            if (const auto same = merged.FindMaterialsByName(simplified.GetMaterialName(i)); !same.empty())
                simplified.SetMaterialName(i, merged.GetMaterialName(same[0]));
        AppendPolygonMeshData(merged, simplified);
    }
    if (m_flImportScale != 1) ScalePolygonMeshData(merged, {m_flImportScale, m_flImportScale, m_flImportScale});
    return merged;
}

void CModelDocPhysicsMeshFile::AddToPreview(const SourceMeshes& meshes, PhysicsShapePreview_t& out) const {
    out.AddMesh(BuildMesh(meshes));
}

auto CModelDocPhysicsMeshFile::CreateShapes(const SourceMeshes& meshes, CModelDocErrorList*) -> Shapes {
    const CUtlString name = CUtlString::CreateFormatted("%s_mesh_shape", GetName());
    auto* shape = GetDocument()->Create<CModelDocPhysicsShape_Mesh>(name.Get());
    if (!shape) return {};
    *shape->GetMeshDataForModify() = BuildMesh(meshes);
    return {shape};
}
