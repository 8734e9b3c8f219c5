/*
 * Registers the selecting operations as nodes and carries out those that go by flags, material,
 * position, bone weight or the selection itself. An operation finds m_Selection filled by the one
 * above it, reads the mesh and rewrites the lists of vertices, edges and faces separately; a list
 * that it leaves alone goes on to the operations below. Each element may be in its list only once,
 * which is why additions are looked for among the elements that aren't selected yet. Settings
 * without effect end as warnings in run.errors and don't stop the run.
 */
#include "modeldoc/meshoperations/selecting.h"

#include "meshprocessing/adjacency.h"
#include "meshprocessing/selection.h"
#include "meshprocessing/skinning.h"
#include "meshprocessing/vertexstreams.h"
#include "modeldoc/growselection.h"
#include "modeldoc/meshoperations/selectionmode.h"
#include "morv0/kdtree.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <unordered_set>

ENUM_ROWS(ParametricMeshOpSelectionBehaviorMode_t, MESHOP_SELECTION_MODES, .anyCase = true)
ENUM_ROWS(ParametricMeshOpSelectionConversion_t, MESHOP_CONVERSIONS, .anyCase = true)
ENUM_ROWS(ParametricMeshOpSelectionGrowOrShrinkOption_t, MESHOP_GROW_OR_SHRINK, .anyCase = true)

CLASS(CModelDocMeshSelectionOp, CModelDocBaseParametricMeshOp)
MODEL_NODE(Select_All, CModelDocMeshModifier_MeshOpSelectAll, CModelDocMeshSelectionOp, .name = "Select All",
           .icon = "parametric_meshop_select_all", .description = "Select ALL mesh vertices, edges, or faces.")
MODEL_NODE(Select_None, CModelDocMeshModifier_MeshOpSelectNone, CModelDocMeshSelectionOp, .name = "Select None",
           .icon = "parametric_meshop_select_none", .description = "Clear selection of mesh vertices, edges, or faces.")
MODEL_NODE(Selection_Invert, CModelDocMeshModifier_MeshOpSelectionInvert, CModelDocMeshSelectionOp,
           .name = "Selection Invert", .icon = "parametric_meshop_selection_invert",
           .description = "Invert component selection.")
MODEL_NODE(Select_Faces_by_Material, CModelDocMeshModifier_MeshOpSelectFacesByMaterial, CModelDocMeshSelectionOp,
           .name = "Select Faces by Material", .icon = "parametric_meshop_select_faces_by_material",
           .description = "Given a face selection, select all faces using those materials.")
MODEL_NODE(Select_Vertices_Co_Positional, CModelDocMeshModifier_MeshOpSelectCoPositionalVertices,
           CModelDocMeshSelectionOp, .name = "Select Vertices Co-Positional",
           .icon = "parametric_meshop_select_vertices_by_weight",
           .description = "Select vertices if they are co-positional to already-selected vertices.")
MODEL_NODE(
    Select_Vertices_by_Weight, CModelDocMeshModifier_MeshOpSelectVerticesByWeight, CModelDocMeshSelectionOp,
    .name = "Select Vertices by Weight", .icon = "parametric_meshop_select_vertices_by_weight",
    .description = "Select vertices if they are weighted to the given bone index by more than the threshold amount.")
MODEL_NODE(Selection_Convert, CModelDocMeshModifier_MeshOpSelectionConvert, CModelDocMeshSelectionOp,
           .name = "Selection Convert", .icon = "parametric_meshop_selection_convert",
           .description = "Convert component selection between vertices, edges, and faces.")
MODEL_NODE(Selection_Grow_or_Shrink, CModelDocMeshModifier_MeshOpSelectionGrowOrShrink, CModelDocMeshSelectionOp,
           .name = "Selection Grow or Shrink", .icon = "parametric_meshop_selection_grow_or_shrink",
           .description = "Grow or shrink a selection")

// --- All, none, the others ------------------------------------------------------------------------------

static void WarnWithoutElements(const CModelDocNode* node, MeshOpRun_t& run) {
    // Only a warning: the callers have changed nothing in this case, and the selection goes on as
    // it came from above.
    run.errors.ReportWarning(node, "No component selection made; node will have no effect.");
}

// A chosen kind is replaced by all handles of the mesh, so what was selected before can't be there
// twice. The other kinds keep what came from above: with only faces chosen, 3 selected vertices
// stay those 3.
void CModelDocMeshModifier_MeshOpSelectAll::ApplyOperation(MeshOpRun_t& run) {
    if (m_bSelectVertices) m_Selection.m_Vertices = run.mesh.m_Vertices.GetAllHandles();
    if (m_bSelectEdges) m_Selection.m_Edges = run.mesh.m_Edges.GetAllHandles();
    if (m_bSelectFaces) m_Selection.m_Faces = run.mesh.m_Faces.GetAllHandles();
    if (!m_bSelectVertices && !m_bSelectEdges && !m_bSelectFaces) WarnWithoutElements(this, run);
}

// Clears each chosen kind by itself. Dropping the faces doesn't drop their corners if those are
// selected as vertices too.
void CModelDocMeshModifier_MeshOpSelectNone::ApplyOperation(MeshOpRun_t& run) {
    if (m_bDeSelectVertices) m_Selection.m_Vertices.clear();
    if (m_bDeSelectEdges) m_Selection.m_Edges.clear();
    if (m_bDeSelectFaces) m_Selection.m_Faces.clear();
    if (!m_bDeSelectVertices && !m_bDeSelectEdges && !m_bDeSelectFaces) WarnWithoutElements(this, run);
}

// Each kind is inverted against the whole mesh on its own. With 3 of 8 vertices selected the other
// 5 come out, but the edges between these don't become selected by it.
void CModelDocMeshModifier_MeshOpSelectionInvert::ApplyOperation(MeshOpRun_t& run) {
    if (m_bInvertVertexSelection) m_Selection.m_Vertices = InvertVertexSelection(run.mesh, m_Selection.m_Vertices);
    if (m_bInvertEdgeSelection) m_Selection.m_Edges = InvertEdgeSelection(run.mesh, m_Selection.m_Edges);
    if (m_bInvertFaceSelection) m_Selection.m_Faces = InvertFaceSelection(run.mesh, m_Selection.m_Faces);
    if (!m_bInvertVertexSelection && !m_bInvertEdgeSelection && !m_bInvertFaceSelection) WarnWithoutElements(this, run);
}

bool CModelDocMeshModifier_MeshOpSelectAll::GetDisplayText(CUtlString* text, int) const {
    // The text is assigned before the comma, and true is what is returned; the column plays no
    // part.
    return *text = DescribeMeshElements("Select All ", m_bSelectVertices, m_bSelectEdges, m_bSelectFaces), true;
}
bool CModelDocMeshModifier_MeshOpSelectNone::GetDisplayText(CUtlString* text, int) const {
    return *text = DescribeMeshElements("Deselect All ", m_bDeSelectVertices, m_bDeSelectEdges, m_bDeSelectFaces), true;
}
bool CModelDocMeshModifier_MeshOpSelectionInvert::GetDisplayText(CUtlString* text, int) const {
    *text = DescribeMeshElements(
        "Selection Invert ", m_bInvertVertexSelection, m_bInvertEdgeSelection, m_bInvertFaceSelection);
    return true;
}

// --- By what the mesh is like ---------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpSelectFacesByMaterial::ApplyOperation(MeshOpRun_t& run) {
    // The materials are read before a face is added, and the range of the loop is made once, so
    // pushing into m_Faces meanwhile doesn't change what is visited. Going through the unselected
    // faces alone keeps each face in the list once.
    const CUtlVector<int> materials = CollectMaterialsOfFaces(run.mesh, m_Selection.m_Faces);
    for (const FaceHandle_t face : InvertFaceSelection(run.mesh, m_Selection.m_Faces))
        if (materials.HasElement(run.mesh.GetFaceMaterial(face))) m_Selection.m_Faces.push_back(face);
}

void CModelDocMeshModifier_MeshOpSelectCoPositionalVertices::ApplyOperation(MeshOpRun_t& run) {
    if (run.mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D) < 0) return;
    CUtlVector<VertexHandle_t>& selected = m_Selection.m_Vertices;
    // Both lists are taken before anything is added, so distances count from the first selection
    // only. With vertices at x = 0, 0.1 and 0.2, the first selected and a threshold of 0.015, the
    // second is added (0.01) but not the third (0.04), although it is as near to the second.
    const CUtlVector<VertexHandle_t> others = InvertVertexSelection(run.mesh, selected);
    const CUtlVector<Vector> positions = ReadVertexPositions(run.mesh, selected);
    const CUtlVector<Vector> otherPositions = ReadVertexPositions(run.mesh, others);
    // The tree needs the address of a first position, so there has to be one. The negated
    // comparison also turns away a NaN threshold, which "< 0" would let through.
    if (positions.empty() || others.empty() || !(m_flDistanceThreshold >= 0)) return;

    CVertexKDTree tree;
    tree.BuildMidpoint(&positions[0].x, positions.Count());
    // The threshold is a square, so the box takes its root. The box is only the coarse search, as
    // its corners reach further than the distance: with 0.01 it reaches 0.1 each way, and a vertex
    // that is 0.08 off in both x and y lies inside, but its 0.0128 fails isNear.
    const float distance = std::sqrt(m_flDistanceThreshold);
    const Vector reach{distance, distance, distance};
    for (int i = 0; i < others.Count(); ++i) {
        const Vector &p = otherPositions[i], mins = p - reach, maxs = p + reach;
        const auto isNear = [&](int j) { return (positions[j] - p).LengthSqr() <= m_flDistanceThreshold; };
        if (std::ranges::any_of(tree.FindVertsInBox(&mins.x, &maxs.x), isNear)) selected.push_back(others[i]);
    }
}

void CModelDocMeshModifier_MeshOpSelectVerticesByWeight::ApplyOperation(MeshOpRun_t& run) {
    const CUtlVector<VertexHandle_t> vertices = run.mesh.m_Vertices.GetAllHandles();
    // Several streams, each with one pair of bone and weight for a vertex, in the order of
    // GetAllHandles: the same i is used for both below.
    const auto weights = GetBoneWeights(std::as_const(run.mesh));
    // Without weights every vertex counts as unweighted. The vertices are replaced outright here;
    // the selection mode isn't applied.
    if (weights.empty()) {
        m_Selection.m_Vertices = m_bSelectUnweighted ? vertices : CUtlVector<VertexHandle_t>();
        return;
    }
    // Weights name a bone by the index of its string in the mesh, so the name is looked up first.
    // An unknown one doesn't end the run: it matches no pair, and found stays empty.
    const int bone = run.mesh.FindString(m_strBoneName);
    if (bone < 0 && !m_bSelectUnweighted) run.errors.ReportWarning(this, "Unknown bone: %s", m_strBoneName.Get());

    CUtlVector<VertexHandle_t> found;
    for (int i = 0; i < vertices.Count(); ++i) {
        // Judges each pair by itself and adds nothing up. With a threshold of 0.5, two pairs of
        // 0.3 for the same bone don't count, nor does one of exactly 0.5.
        const auto isWeighted = [&](const std::span<const BoneWeight_t>& stream) {
            const BoneWeight_t& pair = stream[i];
            // A pair without a bone holds -1. The index of an unknown name is negative too, so it
            // must not get as far as the comparison with pair.bone.
            return m_bSelectUnweighted ? pair.bone != -1 && pair.weight > 0
                                       : bone >= 0 && pair.bone == bone && pair.weight > m_flWeightThreshold;
        };
        // The comparison turns the answer around for unweighted vertices: one with a real weight
        // gives true != true and is left out, one without gives false != true and is taken. When
        // looking for a bone, the answer stays as it is.
        if (std::ranges::any_of(weights, isWeighted) != m_bSelectUnweighted) found.push_back(vertices[i]);
    }
    // ChangeSelection combines found with the selection from above as the mode says; the warning
    // depends on what it returns.
    if (!ChangeSelection(m_Selection.m_Vertices, found, m_nSelectionBehaviorMode))
        run.errors.ReportWarning(this, "No vertices selected by index and weight threshold.");
}

bool CModelDocMeshModifier_MeshOpSelectVerticesByWeight::GetDisplayText(CUtlString* text, int) const {
    *text = "Select Unweighted Vertices";
    // One decimal is shown, so a threshold of 0.04 reads as ">0.0".
    if (!m_bSelectUnweighted)
        text->Format("Select Vertices w/ >%.1f weight to '%s'", m_flWeightThreshold, m_strBoneName.Get());
    return true;
}

// --- From the selection ---------------------------------------------------------------------------------

void CModelDocMeshModifier_MeshOpSelectionConvert::ApplyOperation(MeshOpRun_t& run) {
    const CPolygonMeshData& mesh = run.mesh;
    const auto [vertices, edges, faces] = m_Selection;
    // Only the target kind is written below, and it is replaced, not added to. Converting 4
    // vertices to faces drops earlier faces that the conversion doesn't yield, while the 4
    // vertices stay selected. With the rest cleared, the new faces are all that is left.
    MeshOpSelection_t selection = m_bClearRestOfSelection ? MeshOpSelection_t() : m_Selection;
    switch (m_nConversionMethod) {
        using enum ParametricMeshOpSelectionConversion_t;
    case vertex_to_edge: selection.m_Edges = CollectEdgesOfVertices(mesh, vertices); break;
    case vertex_to_face: selection.m_Faces = CollectFacesOfVertices(mesh, vertices); break;
    case edge_to_vertex: selection.m_Vertices = CollectVerticesOfEdges(mesh, edges); break;
    case edge_to_face: selection.m_Faces = CollectFacesOfEdges(mesh, edges); break;
    case face_to_vertex: selection.m_Vertices = CollectVerticesOfFaces(mesh, faces); break;
    case face_to_edge: selection.m_Edges = CollectEdgesOfFaces(mesh, faces); break;
    // An unknown method leaves m_Selection as it was, even if the rest should be cleared, because
    // the new selection is moved into it only after the switch.
    default: return;
    }
    m_Selection = std::move(selection);
}

bool CModelDocMeshModifier_MeshOpSelectionConvert::GetDisplayText(CUtlString* text, int) const {
    // In the order of the numbers in MESHOP_CONVERSIONS: 2 is "(Edges to Vertices)". A new
    // conversion needs its text at the index of its number.
    static constexpr const char* kMethods[] = {"(Vertices to Edges)",
                                               "(Vertices to Faces)",
                                               "(Edges to Vertices)",
                                               "(Edges to Faces)",
                                               "(Faces to Vertices)",
                                               "(Faces to Edges)"};
    // As a size_t a negative value becomes huge, so the one comparison below keeps out values on
    // either side of the table.
    const size_t method = size_t(m_nConversionMethod);
    *text = "Convert Selection ";
    if (method < std::size(kMethods)) *text += kMethods[method];
    return true;
}

// Finds the vertices at the same place.
class CoincidentVertices {
public:
    // Sorts all vertices by place once, so that later lookups needn't go through the mesh. Without
    // a position stream the map stays empty, and GetKey must not be called, since it reads from
    // that stream.
    explicit CoincidentVertices(const CPolygonMeshData& mesh) : m_Mesh(mesh) {
        m_nPositions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
        if (m_nPositions < 0) return;
        for (const VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles())
            m_Vertices[GetKey(vertex)].push_back(vertex);
    }
    // The result includes the given vertices themselves, and repeats aren't removed: given both of
    // two vertices at one place, it returns each of them twice.
    CUtlVector<VertexHandle_t> FindAll(std::span<const VertexHandle_t> vertices) const {
        CUtlVector<VertexHandle_t> all;
        if (m_nPositions < 0) return all;
        for (const VertexHandle_t vertex : vertices)
            if (const auto found = m_Vertices.find(GetKey(vertex)); found != m_Vertices.end())
                all.insert(all.end(), found->second.begin(), found->second.end());
        return all;
    }

private:
    using Key = std::array<uint32_t, 3>;
    // Places are the same only if their bits are, without tolerance: 1 and 1.0000001 are two
    // places. As integers the keys also keep a strict order when a coordinate is NaN, which the
    // map relies on and floats wouldn't give.
    Key GetKey(VertexHandle_t vertex) const {
        const Vector p = m_Mesh.m_Vertices.GetValue<Vector>(m_nPositions, vertex);
        const auto bits = [](float x) { return std::bit_cast<uint32_t>(x + 0.0f); }; // 0 and -0 are one place
        return {bits(p.x), bits(p.y), bits(p.z)};
    }

    // Only a reference: the mesh has to outlive this object, and its positions must not change
    // after the constructor, or they no longer fit the keys.
    const CPolygonMeshData& m_Mesh;
    int m_nPositions;
    std::map<Key, CUtlVector<VertexHandle_t>> m_Vertices;
};

void CModelDocMeshModifier_MeshOpSelectionGrowOrShrink::ApplyOperation(MeshOpRun_t& run) {
    using enum ParametricMeshOpSelectionGrowOrShrinkOption_t;
    const CPolygonMeshData& mesh = run.mesh;
    // The largest number stands for no limit, so that growing ends only where nothing more is
    // reached. m_nIterations isn't looked at then.
    const int64_t stepCount = m_bIterateToElement ? INT64_MAX : m_nIterations;
    if (m_nGrowOrShrink == selection_grow) {
        const auto growVertices = [&](auto ring) { return GrowVertexSelection(mesh, ring); };
        if (m_bAffectVertices && m_bCopositionalVertices) {
            // Made only for this case, as it goes through all vertices of the mesh.
            const CoincidentVertices coincident(mesh); // seams are crossed when nothing else is left
            GrowInRings(m_Selection.m_Vertices, stepCount, growVertices, [&](const auto& selected) {
                return coincident.FindAll(selected);
            });
        } else if (m_bAffectVertices) {
            GrowInRings(m_Selection.m_Vertices, stepCount, growVertices);
        }
        // Each kind grows from its own elements: vertices added above bring no edges with them.
        if (m_bAffectEdges)
            GrowInRings(m_Selection.m_Edges, stepCount, [&](auto ring) { return GrowEdgeSelection(mesh, ring); });
        if (m_bAffectFaces)
            GrowInRings(m_Selection.m_Faces, stepCount, [&](auto ring) { return GrowFaceSelection(mesh, ring); });
    } else if (m_nGrowOrShrink == selection_shrink) {
        // Written once for all three kinds. The three functions must be of the same kind as the
        // selected elements, because the handles that one returns go into the next.
        const auto shrink = [&](auto& selected, auto step, auto invert, auto grow) {
            // What that many rings around all that isn't selected don't reach.
            const auto isInner = [&](int64_t ringCount) {
                // Starts from the unselected elements and grows these. In a strip of faces 0 to 6
                // with 1 to 5 selected, it starts with 0 and 6; one ring reaches 1 and 5, and so
                // 2, 3 and 4 are inner.
                auto reached = invert(mesh, selected);
                GrowInRings(reached, ringCount, [&](auto ring) { return grow(mesh, ring); });
                // The returned function owns its set, since the list of reached elements is gone
                // when isInner returns.
                return [outer = std::unordered_set<std::decay_t<decltype(selected[0])>>(
                            reached.begin(), reached.end())](auto element) { return !outer.contains(element); };
            };
            if (m_bIterateToElement) {
                // Without a limit, an unselected element reaches all that is connected to it, so
                // only parts that are selected as a whole remain. Of two separate cubes, one with
                // all 8 vertices selected and one with 5, the first keeps its 8 and the second
                // loses its 5.
                std::erase_if(selected, std::not_fn(isInner(INT64_MAX)));
                return;
            }
            // No count is -1, so the first step isn't stopped by the comparison. After that, a
            // step that removes nothing ends the loop, however many iterations are left.
            int before = -1;
            for (int i = 0; i < m_nIterations && selected.Count() != before; ++i) {
                // isInner is made anew in every step, from the selection as it is now. With 1 to 7
                // selected in a strip of faces 0 to 8, the first partition puts 2 to 6 in front
                // and 1 and 7 at the end.
                before = selected.Count();
                // A step compares with what is left by then. With the border last, it removes no more than that.
                std::ranges::stable_partition(selected, isInner(1));
                selected = step(mesh, selected);
            }
        };
        if (m_bAffectVertices)
            shrink(m_Selection.m_Vertices, ShrinkVertexSelection, InvertVertexSelection, GrowVertexSelection);
        if (m_bAffectEdges) shrink(m_Selection.m_Edges, ShrinkEdgeSelection, InvertEdgeSelection, GrowEdgeSelection);
        if (m_bAffectFaces) shrink(m_Selection.m_Faces, ShrinkFaceSelection, InvertFaceSelection, GrowFaceSelection);
    }
}

bool CModelDocMeshModifier_MeshOpSelectionGrowOrShrink::GetDisplayText(CUtlString* text, int) const {
    using enum ParametricMeshOpSelectionGrowOrShrinkOption_t;
    CUtlString what = m_nGrowOrShrink == selection_grow     ? "Grow Selection "
                      : m_nGrowOrShrink == selection_shrink ? "Shrink Selection "
                                                            : "";
    // The trailing spaces separate this from the list of elements: two iterations on vertices and
    // faces give "Grow Selection x2 (Vertices, Faces)".
    what += m_bIterateToElement ? "to Limit " : "x" + std::to_string(m_nIterations) + " ";
    *text = DescribeMeshElements(what.Get(), m_bAffectVertices, m_bAffectEdges, m_bAffectFaces);
    return true;
}
