/*
 * Runs a tree of mesh operations from parent to child and describes their handles to the editor.
 * Apply starts with an empty selection, and Run lets an operation change the shared mesh and
 * skeleton before it hands its own selection to the operations below. Siblings get the same
 * selection but see the mesh as the earlier ones left it, so their order matters. Each node keeps
 * its selection and a copy of the mesh for the editor.
 */
#include "modeldoc/meshoperations/operation.h"

#include "meshprocessing/adjacency.h"
#include "modeldoc/editorsupport.h"

#include <unordered_set>

MODEL_NODE(BaseParametricMeshOp, CModelDocBaseParametricMeshOp, CModelDocBaseMeshModifier, .kind = MODELDOC_ABSTRACT,
           .parents = {"BaseParametricMeshOp"},
           .excludedParents = {
               "RenderMeshFileBase", "KSNAPFile", "SkeletonFile", "RenderMeshList", "KSNAPList", "Skeleton"})

// --- Selections -----------------------------------------------------------------------------------------

MeshOpSelection_t MeshOpSelection_t::Everything(const CPolygonMeshData& mesh) {
    return {mesh.m_Vertices.GetAllHandles(), mesh.m_Edges.GetAllHandles(), mesh.m_Faces.GetAllHandles()};
}

// The directly selected vertices come first and in their order, then those of edges and faces that
// aren't in the list yet. A four-sided face with two corners already selected adds two.
CUtlVector<VertexHandle_t> MeshOpSelection_t::GetAllVertices(const CPolygonMeshData& mesh) const {
    CUtlVector<VertexHandle_t> all = m_Vertices;
    std::unordered_set<VertexHandle_t> known(all.begin(), all.end());
    for (const auto& more : {CollectVerticesOfEdges(mesh, m_Edges), CollectVerticesOfFaces(mesh, m_Faces)})
        for (const VertexHandle_t vertex : more)
            if (known.insert(vertex).second) all.push_back(vertex);
    return all;
}

// --- Running --------------------------------------------------------------------------------------------

void CModelDocBaseParametricMeshOp::Apply(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList& errors) {
    MeshOpRun_t run{mesh, bindPose, errors};
    Run(run, {});
}

void CModelDocBaseParametricMeshOp::Run(MeshOpRun_t& run, const MeshOpSelection_t& selection) {
    // Ends the whole branch, as the operations below are started from here.
    if (IsDisabledInHierarchy()) return;
    m_Selection = selection;
    // What an earlier neighbour has removed is selected no more.
    const auto isGone = [](const auto& table) { return [&](auto handle) { return !table.IsValid(handle); }; };
    // Has to come before ApplyOperation, which uses these handles without checking them again.
    std::erase_if(m_Selection.m_Vertices, isGone(run.mesh.m_Vertices));
    std::erase_if(m_Selection.m_Edges, isGone(run.mesh.m_Edges));
    std::erase_if(m_Selection.m_Faces, isGone(run.mesh.m_Faces));
    ApplyOperation(run);
    // Taken before the operations below run, so it shows the result of this step alone and matches
    // m_Selection.
    m_ResultMesh = run.mesh;

    CUtlVector<CModelDocBaseParametricMeshOp*> below;
    // Looks through folders and prefabs as if their content stood directly here, so grouping keeps
    // the order. It stops at each operation found, which collects its own children when it runs.
    const auto append = [&](const auto& self, const CModelDocNode& node) -> void {
        for (CModelDocNode* child : node.GetChildren())
            if (auto* operation = dynamic_cast<CModelDocBaseParametricMeshOp*>(child))
                below.push_back(operation);
            else if (child->IsFolder() || child->IsPrefab())
                self(self, *child);
    };
    append(append, *this);
    // Passes m_Selection as ApplyOperation left it, so an operation can choose what its children
    // work on.
    for (CModelDocBaseParametricMeshOp* operation : below) operation->Run(run, m_Selection);
}

// --- For the editor -------------------------------------------------------------------------------------

#define PLACE "transform = { origin_key = \"position\" angles_key = \"angle\" }"
#define TEXTURE_VIEW "show_uv_visualization = true skip_vertex_rendering = true skip_edge_rendering = true"
#define TEXTURE_BOX "{ " PLACE " dimensions_key = \"box_dimensions\" " TEXTURE_VIEW " }"

// In the order in which the editor gets them.
static constexpr struct {
    // Bits that ask for this row. Several rows may share one, so MESHOP_CYLINDER gives both a box
    // and a uvmapcylinder.
    uint32_t helpers;
    // The parameters are null for kinds that need none, and CreateHelpers then passes an empty
    // KeyValues3.
    const char *kind, *parameters;
} kHelpers[] = {
    {MESHOP_LOCATOR,
     "locator_axis",
     "{ transform = { origin_key = \"position\" angles_key = \"angle\" affect_child_origin_angles = true } "
     "disable_update_during_drag = true }"},
    {MESHOP_BOX, "box", "{ " PLACE " dimensions_key = \"box_dimensions\" }"},
    {MESHOP_WIRE_BOX, "box", "{ " PLACE " dimensions_key = \"box_dimensions\" draw_surface = false }"},
    {MESHOP_STEADY_WIRE_BOX,
     "box",
     "{ " PLACE " dimensions_key = \"box_dimensions\" draw_surface = false disable_update_during_drag = true }"},
    {MESHOP_TEXTURE_BOX, "box", TEXTURE_BOX},
    {MESHOP_TEXTURE_BOX, "meshopselection", TEXTURE_BOX},
    {MESHOP_CYLINDER, "box", "{ dimensions_key = \"scale\" draw_surface = false draw_wireframe = false " PLACE " }"},
    {MESHOP_CYLINDER, "uvmapcylinder", nullptr},
    {MESHOP_PLANE, "slice", nullptr},
    {MESHOP_SELECTION, "meshopselection", nullptr},
    {MESHOP_INPUT_SELECTION, "meshopselection", "{ show_input_selection = true }"},
    {MESHOP_FACE_SELECTION, "meshopselection", "{ skip_vertex_rendering = true skip_edge_rendering = true }"},
    {MESHOP_TEXTURE_SELECTION, "meshopselection", "{ " TEXTURE_VIEW " }"},
};

void CModelDocBaseParametricMeshOp::CreateHelpers(IModelDocHelperFactory& factory) {
    for (const auto& row : kHelpers)
        if (GetHelpers() & row.helpers)
            AddHelper(factory, row.kind, row.parameters ? HelperParameters(row.parameters) : KeyValues3());
}

// Appends the chosen kinds in brackets: "Select " with vertices and faces gives "Select (Vertices,
// Faces)". With none chosen the brackets stay empty.
CUtlString DescribeMeshElements(const char* text, bool vertices, bool edges, bool faces) {
    CUtlString elements;
    const auto add = [&](bool isMeant, const char* name) {
        if (isMeant) elements += (elements.empty() ? "" : ", ") + std::string(name);
    };
    add(vertices, "Vertices");
    add(edges, "Edges");
    add(faces, "Faces");
    return CUtlString::CreateFormatted("%s(%s)", text, elements.Get());
}
