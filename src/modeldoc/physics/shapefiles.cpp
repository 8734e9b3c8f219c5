/*
 * Turns the meshes of a source file into physics shapes, for the editor's preview and for the
 * compiled model. Both paths load the file, let the import filter select meshes, and pass these to
 * a virtual method of the hull or mesh node. Preview and compile then share one builder per node,
 * BuildHulls or BuildMesh, so what is drawn comes from the same steps as what is compiled. The
 * import scale is applied inside the builders, and bone, surface and offset are copied onto the
 * new shapes afterwards.
 */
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

MODEL_NODE(PhysicsFile, CModelDocPhysicsFile, CModelDocBasePhysicsShapeWithTransform, .kind = MODELDOC_ABSTRACT,
           .expands = MODELDOC_WITH_PHYSICS_FILES)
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

bool CModelDocPhysicsFile::LoadMesh(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh,
                                    CModelDocErrorList& errors) {
    // Appends to mesh what the filter selects, with the filter and the import scale handled by
    // AppendImportedMeshes. When the file gives no document, mesh is left as it was.
    const CModelDocCompileSource source(context, GetFileName(), MODELDOC_LOAD_MESHES, &errors);
    if (!source.GetDocument()) return false;
    AppendImportedMeshes(mesh, *source.GetDocument(), {m_ImportFilter, m_flImportScale}, this, errors);
    return true;
}

static CUtlVector<const CPolygonMeshData*> SelectMeshes(const CModelDocPhysicsFile& node, const CModelDoc& imported,
                                                        CModelDocErrorList* errors) {
    // The pointers lead into the imported document, so the caller has to keep its
    // CModelDocCompileSource alive while it uses them. Errors may be null, as in the preview,
    // which shows what it can without reporting.
    CUtlVector<const CPolygonMeshData*> meshes;
    for (const CModelDocMesh* mesh : SelectImportedMeshes(node.m_ImportFilter, imported, &node, errors))
        meshes.push_back(mesh->GetMeshData());
    return meshes;
}

bool CModelDocPhysicsFile::BuildCollisionMesh(IModelDocMeshFileLoader& files, CHullTriangleList& out) {
    const CModelDocCompileSource source(files, GetFileName(), MODELDOC_LOAD_MESHES);
    // Checked before out is cleared, so a file that can't be loaded leaves the earlier preview in
    // place. The hull node overrides this.
    if (!source.GetDocument()) return false;
    out.Clear();
    AddToPreview(SelectMeshes(*this, *source.GetDocument(), nullptr), out);
    out.m_Name = m_Filename;
    return true;
}

ModelDocCompileStatus_t CModelDocPhysicsFile::PrepareCompile(IModelDocMeshFileLoader& context,
                                                             ModelDocCompileExpansion& out) {
    // The scope below takes the document by reference, so a node outside a document has to fail
    // first.
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*GetDocument(), this);
    const CModelDocCompileSource source(context, GetFileName(), MODELDOC_LOAD_MESHES, out.m_pErrors);
    if (!source.GetDocument()) return MODELDOC_COMPILE_FAILED;
    const SourceMeshes meshes = SelectMeshes(*this, *source.GetDocument(), out.m_pErrors);
    const std::optional<Shapes> shapes = CreateShapes(meshes, out);
    if (!shapes) return MODELDOC_COMPILE_FAILED;
    // The geometry already has the import scale in it, so body and placement are all that is left
    // to hand over. The new shapes then sit on the same bone with the same offset as this node.
    for (CModelDocBasePhysicsShapeWithTransform* shape : *shapes) {
        shape->CopyBodyFrom(*this);
        shape->CopyPlacementFrom(*this);
        out.Produce(shape);
    }
    // Set outside the loop: an empty list of shapes is still a result, unlike a missing one, which
    // failed above.
    out.m_bProduced = true;
    return MODELDOC_COMPILE_PRODUCED;
}

int CModelDocPhysicsFile::GetSourceReference(CUtlString* file) const {
    // Callers that want just the number may pass null.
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
    // Hull files are titled "PhysicsFile"; the mesh node is the one that shows its own kind.
    title->Format("Viewing %s: %s",
                  IsA("PhysicsMeshFile") ? "PhysicsMeshFile" : "PhysicsFile",
                  K_UnqualifiedFileName(m_Filename).c_str());
    return true;
}

void CModelDocPhysicsFile::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddFileBrowseWizardStep(steps, "Pick the source mesh file", "filename", EDIT_SOURCE_FILE, true);
}

// --- Hulls ----------------------------------------------------------------------------------------------

CUtlVector<CQuickHull> CModelDocPhysicsHullFile::BuildHulls(const SourceMeshes& meshes) const {
    const HullSimplificationParams_t settings = GetHullSettings(*this);
    // Any value other than the two named ones counts as a single hull, so a number that matches no
    // mode still gives a result. The call below passes SingleHull in that case instead of the
    // unknown value.
    const bool isSingle = !IsPerElement() && m_nImportMode != HullImportMode_t::HullPerMesh;
    CUtlVector<CQuickHull> hulls;
    BuildHullsFromMeshes(hulls, meshes, isSingle ? HullImportMode_t::SingleHull : m_nImportMode, settings);
    // Scaling comes before the size checks, so the thresholds are in final units. An element of
    // size 4 with an import scale of 0.5 is tested as 2, and a threshold of 3 removes it. The
    // simplification settings, in contrast, work on the file's own size.
    ScaleHullList(hulls, m_flImportScale);
    if (IsPerElement()) {
        RemoveSmallHulls(hulls, m_flIgnoreSmallElementSize);
        RemoveThinHulls(hulls, m_flIgnoreThinElementSize);
    }
    // Extra points widen a single hull that exists already. With several hulls there is no telling
    // which one they belong to, and without a hull they don't make one. They join after scaling,
    // so the import scale doesn't touch them.
    const CUtlVector<Vector> added = GatherHullPoints(*this);
    if (!isSingle || hulls.empty() || added.empty()) return hulls;
    CUtlVector<Vector> points = hulls[0].Positions();
    points.insert(points.end(), added.begin(), added.end());
    // Starts from the corners of the finished hull, not from the source meshes. If no hull can be
    // built from the joined points, the one without them stays.
    if (std::optional<CQuickHull> wider = BuildHullFromPoints(points, settings)) hulls[0] = std::move(*wider);
    return hulls;
}

// The hulls of a file that has gone go, too.
bool CModelDocPhysicsHullFile::BuildCollisionMesh(IModelDocMeshFileLoader& files, CHullTriangleList& out) {
    // The base method fails without touching out, so it has to be cleared here. Returning true
    // makes the caller take the empty list as the new state.
    if (!CModelDocPhysicsFile::BuildCollisionMesh(files, out)) out.Clear();
    return true;
}

void CModelDocPhysicsHullFile::AddToPreview(const SourceMeshes& meshes, CHullTriangleList& out) const {
    for (const CQuickHull& hull : BuildHulls(meshes)) out.AddHull(hull);
}

auto CModelDocPhysicsHullFile::CreateShapes(const SourceMeshes& meshes, ModelDocCompileExpansion& out)
    -> std::optional<Shapes> {
    // A node called "rock" gives the base name "rock_hull_shape".
    const CUtlString name = CUtlString::CreateFormatted("%s_hull_shape", GetName());
    const auto shapes = CreateHullShapes(*this, name.Get(), BuildHulls(meshes), out);
    // No list tells PrepareCompile to fail, while an empty list would count as success.
    if (!shapes) return {};
    return Shapes(shapes->begin(), shapes->end());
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
    // Each pass makes its own vertices, so faces of two materials that met at an edge no longer
    // share the vertices there. The error and vertex limits go to each pass unchanged.
    for (int i = 0; i < source.GetMaterialCount(); ++i) {
        CUtlVector<Vector> positions;
        CUtlVector<int> indices;
        // A material without usable triangles is left out entirely. Later ones then move down: if
        // material 0 has no faces, material 1 of the source becomes 0 here, which is why the index
        // comes from AddMaterial and the name is copied with it.
        if (!AppendFaceTrianglesFromStream(source, source.GetFacesWithMaterial(i), sourceStream, positions, indices) ||
            indices.empty())
            continue;
        const QuadricMesh_t simplified =
            SimplifyTriangles(positions, indices, maxError, maxVertices, INT_MAX, QuadricMeasure::Sum);
        const CUtlVector<VertexHandle_t> vertices = mesh.AddVertices(simplified.positions.Count());
        for (int v = 0; v < vertices.Count(); ++v)
            mesh.m_Vertices.SetValue(stream, vertices[v], simplified.positions[v]);
        const int material = mesh.AddMaterial();
        mesh.SetMaterialName(material, source.GetFullMaterialName(i));
        // Takes whole triples only: 7 indices give the triangles at 0 and 3, and the last index is
        // ignored. The handles in vertices are in the order of the simplified positions, so an
        // index can look them up directly.
        for (int t = 0; t + 2 < simplified.indices.Count() && !vertices.empty(); t += 3) {
            const int* corners = &simplified.indices[t];
            mesh.AddFace(std::to_array({vertices[corners[0]], vertices[corners[1]], vertices[corners[2]]}), material);
        }
    }
    return mesh;
}

// Positions and materials, which is all that counts. What else meshes have need not go together.
static CPolygonMeshData StripMesh(CPolygonMeshData mesh) {
    // The mesh came in by value, so the streams are removed from a copy and the imported document
    // stays whole.
    CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
    const CMeshDataStream* positions = &streams.GetStream(streams.FindStreamByType(MeshStreamType::Position3D));
    // Counts down because removing a stream shifts those after it, which have been visited by
    // then.
    for (int i = streams.GetStreamCount(); i-- > 0;)
        if (&streams.GetStream(i) != positions) streams.RemoveStream(i);
    // Just the positions are left, hence index 0. Sources may name this stream differently, and
    // one name lets them be appended to each other.
    streams.RenameStream(0, "position");
    const auto removeData = [](auto& table) { table.m_Streams.RemoveAllStreams(), table.m_Morphs.Purge(); };
    removeData(mesh.m_FaceVertices);
    removeData(mesh.m_Edges);
    removeData(mesh.m_Faces);
    mesh.m_Vertices.m_Morphs.Purge();
    return mesh;
}

std::optional<CPolygonMeshData> CModelDocPhysicsMeshFile::BuildMesh(const SourceMeshes& meshes) const {
    // Fewer than 3 vertices can't make a triangle, so such a limit isn't passed on. The default of
    // 0 means no limit.
    const int maxVertices = m_nMaxMeshVertices >= 3 ? m_nMaxMeshVertices : INT_MAX;
    CPolygonMeshData merged;
    for (const CPolygonMeshData* source : meshes) {
        // A mesh exactly at the limit is kept as it is: with 100, a mesh of 100 vertices stays and
        // one of 101 is simplified. A positive error simplifies meshes of any size.
        const bool isTooLarge = m_nMaxMeshVertices > 0 && source->m_Vertices.Count() > m_nMaxMeshVertices;
        const bool isSimplified = isTooLarge || m_flQemError > 0;
        // Quadric errors are squared distances, so the setting is squared to match: 0.5 becomes
        // 0.25. It is measured in the file's units, since the import scale comes after merging.
        CPolygonMeshData mesh =
            StripMesh(isSimplified ? SimplifyMesh(*source, m_flQemError * m_flQemError, maxVertices) : *source);
        for (int i = 0; isSimplified && i < mesh.GetMaterialCount(); ++i) // spelt as it is there already
            if (const auto same = merged.FindMaterialsByName(mesh.GetFullMaterialName(i)); !same.empty())
                mesh.SetMaterialName(i, merged.GetFullMaterialName(same[0]));
        // One mesh that can't be appended makes the whole result fail, so a part of the geometry
        // is not mistaken for all of it.
        if (!AppendPolygonMeshData(merged, mesh)) return {};
    }
    if (m_flImportScale != 1) ScalePolygonMeshData(merged, {m_flImportScale, m_flImportScale, m_flImportScale});
    return merged;
}

void CModelDocPhysicsMeshFile::AddToPreview(const SourceMeshes& meshes, CHullTriangleList& out) const {
    // A mesh that can't be built adds nothing to the preview. The error is reported when the model
    // is compiled.
    if (const std::optional<CPolygonMeshData> mesh = BuildMesh(meshes)) out.AddMesh(*mesh);
}

auto CModelDocPhysicsMeshFile::CreateShapes(const SourceMeshes& meshes, ModelDocCompileExpansion& out)
    -> std::optional<Shapes> {
    // Without a mesh, no shape is created and the missing result makes PrepareCompile fail after
    // the error is reported. If the filter selects nothing, the mesh is empty but present, and
    // that still makes a shape.
    std::optional<CPolygonMeshData> mesh = BuildMesh(meshes);
    if (!mesh) out.GetErrors().ReportError(this, "'%s' is too large for a physics mesh", m_Filename.Get());
    const CUtlString name = CUtlString::CreateFormatted("%s_mesh_shape", GetName());
    auto* shape = mesh ? out.Create<CModelDocPhysicsShape_Mesh>(*this, name.Get()) : nullptr;
    if (!shape) return {};
    *shape->GetMeshDataForModify() = std::move(*mesh);
    return Shapes{shape};
}
