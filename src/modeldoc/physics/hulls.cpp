/*
 * Builds convex hulls from render meshes or from placed points, and turns them into hull shapes
 * when a model is compiled. Each kind of hull node supplies BuildHull(), which the shared base
 * class calls both for the collision mesh and in GenerateData(). CreateHullShapes() then tests
 * each hull the way a game will rebuild it, and drops those that fail with a warning. Point nodes
 * feed the hull above them and mark it dirty when they change.
 */
#include "modeldoc/physics/hulls.h"

#include "meshprocessing/meshhulls.h"
#include "modeldoc/compile.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/physics/shapefiles.h"

CLASS(CModelDocHullBuilder, CModelDocBasePhysicsShape)
MODEL_NODE(PhysicsHullFromRender, CModelDocPhysicsHullFromRender, CModelDocHullBuilder,
           .icon = "physics_hull_from_render",
           .description = "Automatically builds a physics hull from render geometry.")
MODEL_NODE(PhysicsHullFromPoints, CModelDocPhysicsHullFromPoints, CModelDocHullBuilder,
           .icon = "physics_hull_from_points",
           .description = "Automatically builds a physics hull from user-specified points")
MODEL_NODE(PhysicsHullPoint, CModelDocPhysicsHullFromPoints_Point, CModelDocNode,
           .parents = {"PhysicsHullFromPoints", "PhysicsHullFile"}, .icon = "physics_shape_point",
           .description = "Place these under a PhysicsHullFromPoints node to build a custom-shaped hull from scratch, "
                          "or place under a PhysicsHullFile node to modify an existing hull.")
ENUM_ROWS(PhysicsHullPointType_t, PHYSICS_HULL_POINT_TYPES, .anyCase = true)

// --- Hulls ----------------------------------------------------------------------------------------------

static void AppendPositions(const CModelDocNode& node, CUtlVector<Vector>& points) {
    const CPolygonMeshData* mesh = node.GetMeshData();
    if (!mesh) return;
    const CMeshStreamSet& streams = mesh->m_Vertices.m_Streams;
    matrix3x4_t transform;
    // The transform brings the vertices of different nodes into one space, without which they
    // couldn't share a hull.
    node.GetTransform(&transform);
    for (const Vector& position :
         streams.GetStream(streams.FindStreamByType(MeshStreamType::Position3D)).GetValues<Vector>())
        points.push_back(transform.TransformVector(position));
}

// All meshes and primitives go into one hull, not one each: two boxes side by side give a single
// hull that also spans the gap. Nodes that are disabled, themselves or through a parent, don't
// count.
std::optional<CQuickHull> CModelDocPhysicsHullFromRender::BuildHull() const {
    CUtlVector<Vector> points;
    if (const CModelDoc* document = GetDocument())
        for (const char* type : {"RenderMesh", "Primitive"})
            for (const CModelDocNode* node : GetListedNodes(*document, "RenderMeshList", type))
                if (!node->IsDisabledInHierarchy()) AppendPositions(*node, points);
    return BuildHullFromPoints(points, GetHullSettings(*this));
}

std::optional<CQuickHull> CModelDocPhysicsHullFromPoints::BuildHull() const {
    // The settings are members of the concrete classes and not of the base, so each class has to
    // pass itself here.
    return BuildHullFromPoints(GatherHullPoints(*this), GetHullSettings(*this));
}

bool CModelDocHullBuilder::BuildCollisionMesh(IModelDocMeshFileLoader&, CHullTriangleList& out) {
    // Cleared first, so that the list is empty rather than stale when there is no hull. That
    // counts as success too.
    out.Clear();
    if (const std::optional<CQuickHull> hull = BuildHull()) out.AddHull(*hull);
    return true;
}

bool CModelDocHullBuilder::ReparentToBone(const char* boneName, const CBoneList&) {
    SetTargetName(boneName);
    return true;
}

ModelDocCompileStatus_t CModelDocHullBuilder::GenerateData(IModelDocMeshFileLoader&, ModelDocCompileExpansion& out) {
    // CreateHullShapes() dereferences the document, so it has to be there.
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    const std::optional<CQuickHull> hull = BuildHull();
    // Having no hull is no failure: the node just adds nothing to the model.
    if (!hull) return MODELDOC_COMPILE_PRODUCED;
    const auto shapes = CreateHullShapes(*this, "", {&*hull, 1}, out);
    if (!shapes) return MODELDOC_COMPILE_FAILED;
    // Shapes are handed over only when all of them could be created, so a failure part of the way
    // produces none.
    for (CModelDocPhysicsShape_Hull* shape : *shapes) out.Produce(shape);
    return MODELDOC_COMPILE_PRODUCED;
}

// --- Hull shapes ----------------------------------------------------------------------------------------

// Games build the hull again, from its vertices alone.
static bool CheckHullForRuntime(const CModelDocNode& node, const CUtlVector<Vector>& vertices,
                                CModelDocErrorList& errors) {
    CQuickHull hull;
    // A solid has at least four corners, so shorter lists are turned away before Construct() gets
    // them.
    if (vertices.Count() < 4 || !hull.Construct(vertices)) {
        errors.ReportWarning(&node, "Ignoring invalid hull with %i vertices", vertices.Count());
        return false;
    }
    // Judges the rebuilt hull and not the one passed in, because the two may differ in their
    // faces.
    if (!IsTooComplexForRuntime(hull)) return true;
    errors.ReportWarning(&node,
                         "Hull Too Complex for Runtime (%d verts, %d edges, %d faces)",
                         hull.m_Vertices.Count(),
                         hull.m_HalfEdges.Count(),
                         hull.m_Faces.Count());
    return false;
}

// An empty list means that no hull passed the check, which is not an error, while no list means
// that a shape couldn't be created. Of three hulls with one invalid, two shapes come back, so
// positions in the result don't match those in `hulls`.
std::optional<CUtlVector<CModelDocPhysicsShape_Hull*>> CreateHullShapes(CModelDocBasePhysicsShape& source,
                                                                        const char* name,
                                                                        std::span<const CQuickHull> hulls,
                                                                        ModelDocCompileExpansion& out) {
    CUtlVector<CModelDocPhysicsShape_Hull*> shapes;
    const CModelDocSourceScope scope(*source.GetDocument(), &source);
    for (const CQuickHull& hull : hulls) {
        const CUtlVector<Vector> vertices = hull.Positions();
        if (!CheckHullForRuntime(source, vertices, out.GetErrors())) continue;
        auto* shape = out.Create<CModelDocPhysicsShape_Hull>(source, name);
        if (!shape) return {};
        shape->CopyBodyFrom(source);
        shape->m_HullVertices = vertices;
        shapes.push_back(shape);
    }
    return shapes;
}

// --- Points ---------------------------------------------------------------------------------------------

static constexpr Vector kBoxCorners[] = {
    {1, 1, 1}, {1, 1, -1}, {1, -1, 1}, {1, -1, -1}, {-1, 1, 1}, {-1, 1, -1}, {-1, -1, 1}, {-1, -1, -1}};
// One point on either side along each axis: the corners of an octahedron.
static constexpr Vector kAxisEnds[] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};

void CModelDocPhysicsHullFromPoints_Point::AppendVertices(CUtlVector<Vector>& vertices) const {
    if (IsDisabledInHierarchy()) return;
    // The centre is added whatever the type, so `box` gives nine vertices, `tetra` seven and
    // `point` one.
    vertices.push_back(m_vecPosition);
    std::span<const Vector> directions;
    if (m_pointType == PhysicsHullPointType_t::box) directions = kBoxCorners;
    if (m_pointType == PhysicsHullPointType_t::tetra) directions = kAxisEnds;
    const Quaternion rotation = AngleQuaternion(m_angAngle);
    // Scaling comes before the rotation and so acts along the point's own axes. The scale is a
    // full size, hence the half: at (10, 0, 0) with scale (2, 4, 6) and no rotation, the corner
    // (1, 1, 1) lands at (11, 2, 3).
    for (const Vector& direction : directions)
        vertices.push_back(m_vecPosition + 0.5f * QuaternionRotate(rotation, direction * m_vecScaleXYZ));
}

CUtlVector<Vector> GatherHullPoints(const CModelDocNode& hull) {
    CUtlVector<Vector> vertices;
    for (const auto* point : hull.GetChildrenOfType<CModelDocPhysicsHullFromPoints_Point>(ModelDocDepth::Folders))
        point->AppendVertices(vertices);
    return vertices;
}

void CModelDocPhysicsHullFromPoints_Point::CreateHelpers(IModelDocHelperFactory& factory) {
    // "position" and "angle" are the keys of this class's fields and have to change together with
    // them.
    AddHelper(factory,
              "locator_axis",
              HelperParameters(R"({ transform = { origin_key = "position" angles_key = "angle" } })"));
}

// Climbs past folders and prefabs, so that a grouped point still finds its hull. The result can be
// a node of another type, or null when nothing else is above.
CModelDocNode* CModelDocPhysicsHullFromPoints_Point::FindHull() const {
    CModelDocNode* parent = GetParent();
    while (parent && (parent->IsFolder() || parent->IsPrefab())) parent = parent->GetParent();
    return parent;
}

void CModelDocPhysicsHullFromPoints_Point::Validate(CModelDocErrorList& errors, int) const {
    // The cast gives null without a parent as well as for other types, so points below a
    // PhysicsHullFromPoints get no warning.
    const auto* file = dynamic_cast<const CModelDocPhysicsHullFile*>(FindHull());
    if (file && file->m_nImportMode != HullImportMode_t::SingleHull)
        errors.ReportWarning(
            this,
            "This PhysicsHullPoint will be ignored because its parent PhysicsHullFile is not in single-hull mode.");
}

void CModelDocPhysicsHullFromPoints_Point::OnMembersChanged(bool) {
    // The hull is computed from its points, so a change down here has to be reported to it.
    if (CModelDocNode* hull = FindHull()) hull->MarkDirty(MODELDOC_CHILDREN);
}
