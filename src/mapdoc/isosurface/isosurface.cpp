/*
 * Builds one closed surface from the child meshes of a node and hands it to rendering. Changes to
 * the node, its children or its resolution only ask for an update; CreateProceduralUpdateJobs then
 * makes a job that works in three steps. Prepare copies settings and gathers geometry, Execute
 * works on what was gathered, and Finish moves the result into the node. In between the job knows
 * the node only by its handle, so one that is gone by then is passed over.
 */
#include "mapdoc/isosurface/isosurface.h"

#include "mapdoc/mapconvars.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/resources.h"
#include "morv0/logging.h"
#include "morv0/platform.h"
#include "polygonmesh/textureframes.h"

CLASS(CMapIsoSurface, CMapNode)

CUtlString CMapIsoSurface::GetDisplayName() const {
    return CUtlString::CreateFormatted("Voxel volume (%i components)", m_Children.Count());
}

bool CMapIsoSurface::AcceptsChild(const CMapNode& child) const { return child.IsA(CMapMeshBase::s_classInfo); }

void CMapIsoSurface::SetMaterial(const CUtlString& name) {
    // Names that differ only in case count as the same, so the attribute isn't touched for them.
    if (K_stricmp_fast(name, GetMaterialName()) != 0) m_Material = g_pDataModel->GetSymbol(name);
}

void CMapIsoSurface::SetResolution(const int& resolution) {
    m_nResolution = std::clamp(resolution, 4, CIsosurfaceBuilder::kMaxResolution);
}

void CMapIsoSurface::OnAttributeChanged(CDmAttribute* attribute) {
    CMapNode::OnAttributeChanged(attribute);
    if (attribute == m_nResolution.GetAttribute()) RequestProceduralUpdate();
    // The shape stays as it is: Render compares the material with that of m_Drawn and makes new
    // buffers if it differs.
    if (attribute == m_Material.GetAttribute()) InvalidateRenderables();
}

void CMapIsoSurface::ProcessResources(IMapResourceReplacementTable& table) {
    CMapNode::ProcessResources(table);
    if (CUtlString name = GetMaterialName(); ProcessResourceText(table, MAPRESOURCE_USED, name)) SetMaterial(name);
}

void CMapIsoSurface::OnNodeChanged(MapNodeChange_t change) {
    CMapNode::OnNodeChanged(change);
    if (!IsLoading() && change != MAPNODE_DATA_CHANGED) RequestProceduralUpdate();
}

void CMapIsoSurface::OnChildChanged(CMapNode* child, MapNodeChange_t change) {
    CMapNode::OnChildChanged(child, change);
    RequestProceduralUpdate();
}

void CMapIsoSurface::OnAddedToMapDoc(CMapDoc* document) {
    CMapNode::OnAddedToMapDoc(document);
    RequestProceduralUpdate();
}

// --- The surface ----------------------------------------------------------------------------------------

IsosurfaceGeometry_t MakeIsosurfaceGeometry(IsosurfaceMesh mesh) {
    IsosurfaceGeometry_t geometry;
    geometry.vertices = std::move(mesh.vertices);
    for (IsosurfaceVertex_t& vertex : geometry.vertices) {
        const Vector &normal = vertex.normal, size(std::abs(normal.x), std::abs(normal.y), std::abs(normal.z));
        // Textures are projected along the largest component of the normal. For the normal (0.6,
        // 0.8, 0) that is y, so u is the x axis, v the z axis, and the texcoord is (x, z) of the
        // position. A tie for the largest goes to the later axis.
        const bool facesX = size.x > size.y && size.x > size.z, facesY = !facesX && size.y > size.z;
        const Vector u = facesX ? Vector(0, 1, 0) : Vector(1, 0, 0),
                     v = facesX || facesY ? Vector(0, 0, 1) : Vector(0, 1, 0);
        // Taking out the part along the normal lays both axes into the surface: for the normal
        // (0.6, 0.8, 0), u changes from (1, 0, 0) to (0.64, -0.48, 0).
        vertex.tangent =
            ComputeTangentAndFlip(u - normal * DotProduct(normal, u), v - normal * DotProduct(normal, v), normal);
        vertex.texcoord = {DotProduct(vertex.position, u), DotProduct(vertex.position, v)};
        static constexpr uint8_t kColor[] = {255, 0, 0, 255};
        // Copied as bytes, so they lie in memory in this order; the member mustn't be larger than
        // these four.
        std::memcpy(&vertex.color, kColor, sizeof vertex.color);
        geometry.bounds.AddPoint(vertex.position);
    }
    for (const IsosurfaceQuad_t& quad : mesh.quads) {
        // Shorter ones may hold -1 as their last vertex, which is no index.
        if (quad.vertexCount != 4) continue;
        const auto& [a, b, c, d] = quad.vertices;
        for (const int vertex : {a, b, c, a, c, d}) geometry.triangles.push_back(vertex);
        for (const int vertex : {a, b, b, c, c, d, d, a}) geometry.lines.push_back(vertex);
    }
    return geometry;
}

// The meshes are gathered on the document's thread, and don't change until the end.
class CIsoSurfaceJob final : public IMapProceduralJob {
public:
    explicit CIsoSurfaceJob(CMapIsoSurface& node) : m_hNode(node.GetHandle()) {}
    void Prepare() override;
    void Execute() override;
    void Finish() override;

private:
    struct Shape {
        RayTracingEnvironment environment; // in the node's space
        bool subtracts;
    };
    const DmElementHandle_t m_hNode;
    int m_nResolution = 0;
    bool m_bBlocky = false, m_bKeepsGrid = false;
    AABB_t m_Box;
    // Pointers, so that an environment keeps its address while the vector grows. The order is that
    // of the children.
    std::vector<std::unique_ptr<Shape>> m_Shapes;
    CMapIsoSurface::Result_t m_Result;
    // Taken when the job is made, so the total in Finish also counts the time spent waiting
    // between the steps.
    const double m_flStart = Plat_FloatTime();
    double m_flScan = 0, m_flExtract = 0, m_flConstruct = 0; // how long these took
};

void CMapIsoSurface::CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) {
    jobs.push_back(std::make_unique<CIsoSurfaceJob>(*this));
}

void CIsoSurfaceJob::Prepare() {
    auto* node = g_pDataModel->GetElement<CMapIsoSurface>(m_hNode);
    if (!node) return;
    node->UpdateBounds();
    m_nResolution = node->m_nResolution;
    m_bBlocky = node->m_bBlocky;
    m_bKeepsGrid =
        node->m_bDrawPoints || node->m_bDrawCells || node->m_bDrawRaysX || node->m_bDrawRaysY || node->m_bDrawRaysZ;
    AABB_t bounds; // of all that is scanned, also when it is hidden
    const matrix3x4_t toNode = node->GetInverseTransformMatrix();
    for (int i = 0; i < node->m_Children.Count(); ++i) {
        auto* child = ElementCast<CMapMeshBase>(node->m_Children.GetElement(i));
        RayTracingEnvironment* environment = child ? child->UpdateRayTraceGeometry({}) : nullptr;
        if (!environment) continue;
        matrix3x4_t matrix;
        // First the child's transform, then the inverse of the node's, so the surface comes out in
        // the node's own space.
        ConcatTransforms(toNode, child->GetTransformMatrix(), matrix);
        AABB_t box = child->GetLocalBounds();
        TransformAABB(matrix, box.m_vMinBounds, box.m_vMaxBounds, box.m_vMinBounds, box.m_vMaxBounds);
        bounds.AddBox(box);
        auto shape = std::make_unique<Shape>();
        // The first child adds. With tolmer_isosurface_subtract on, those after it subtract.
        shape->subtracts = i > 0 && tolmer_isosurface_subtract.GetOrDefault();
        shape->environment.AddInstance(environment, matrix);
        shape->environment.UpdateAccelerationStructure();
        m_Shapes.push_back(std::move(shape));
    }
    // A margin of about one unit keeps the surface inside the box, and rounding puts the box on
    // whole units: a minimum of -0.4 gives -1.4 and then -1, a maximum of 20.3 gives 21.3 and then
    // 21.
    for (int i = 0; i < 3; ++i) {
        m_Box.m_vMinBounds[i] = std::nearbyint(bounds.m_vMinBounds[i] - 1);
        m_Box.m_vMaxBounds[i] = std::nearbyint(bounds.m_vMaxBounds[i] + 1);
    }
}

void CIsoSurfaceJob::Execute() {
    // Without shapes the box means nothing and the result stays empty, so Finish clears an earlier
    // surface.
    if (m_Shapes.empty()) return;
    CIsosurfaceBuilder volume(m_nResolution, m_Box.m_vMinBounds, m_Box.m_vMaxBounds);
    double last = Plat_FloatTime();
    const auto lap = [&last] {
        const double now = Plat_FloatTime();
        return now - std::exchange(last, now);
    };
    for (const auto& shape : m_Shapes) volume.AddShape(shape->environment, shape->subtracts);
    m_flScan = lap();
    IsosurfaceMesh mesh = volume.BuildMesh(m_bBlocky);
    m_flExtract = lap();
    m_Result.surface = MakeIsosurfaceGeometry(std::move(mesh));
    m_flConstruct = lap();
    if (!m_bKeepsGrid) return;
    volume.GetLatticePoints(m_Result.pointsInside, m_Result.pointsOutside);
    m_Result.cells = volume.GetActiveCellBoxes();
    for (int axis = 0; axis < 3; ++axis) m_Result.rays[axis] = volume.GetSolidSegments(axis);
}

void CIsoSurfaceJob::Finish() {
    auto* node = g_pDataModel->GetElement<CMapIsoSurface>(m_hNode);
    if (!node) return;
    node->m_Result = std::move(m_Result);
    const auto ms = [](double seconds) { return int(seconds * 1000); };
    Msg("Took %ims to rebuild surface mesh\n  %ims to scan inputs\n  %ims to extract surface\n  %ims to construct "
        "mesh\n",
        ms(Plat_FloatTime() - m_flStart),
        ms(m_flScan),
        ms(m_flExtract),
        ms(m_flConstruct));
    // Render would otherwise go on drawing the old buffers, as it only compares materials.
    node->m_Drawn.reset();
    node->InvalidateRenderables();
}
