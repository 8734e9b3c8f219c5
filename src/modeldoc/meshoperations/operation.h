#pragma once
// Mesh operations: small steps that select and change parts of a mesh each time that it is loaded.
//
// Operations are nodes below a stack (stack.h), and below one another. Each changes the mesh and then runs those below
// it, one after the other. All work on the same mesh, but every one starts with what is selected at the operation above
// it: a selection never reaches a neighbour.
//
// A new operation is a class with its settings and ApplyOperation, and a row in the source file:
//
//     class CModelDocMeshModifier_MeshOpInflate final : public CModelDocBaseParametricMeshOp {
//         FIELDS(CModelDocMeshModifier_MeshOpInflate)
//         FIELD(float, m_flInflateAmount, 0.1f, .key = "amount", .label = "Inflation Amount")
//         END_FIELDS
//         void ApplyOperation(MeshOpRun_t& run) override;
//     };

#include "mathlib/decl_types.h"
#include "modeldoc/meshmodifier.h"

// Each element once.
struct MeshOpSelection_t {
    CUtlVector<VertexHandle_t> m_Vertices;
    CUtlVector<EdgeHandle_t> m_Edges;
    CUtlVector<FaceHandle_t> m_Faces;

    static MeshOpSelection_t Everything(const CPolygonMeshData& mesh);
    // The selected vertices, then those of selected edges and faces; each once.
    CUtlVector<VertexHandle_t> GetAllVertices(const CPolygonMeshData& mesh) const;
};

struct MeshOpRun_t {
    CPolygonMeshData& mesh;
    CBoneList& bindPose;
    CModelDocErrorList& errors;
};

// What the editor shows of an operation in its viewport.
enum MeshOpHelpers_t : uint32_t {
    MESHOP_NO_HELPERS = 0,
    MESHOP_LOCATOR = 0x1, // for the place of the operation
    MESHOP_BOX = 0x2,     // of the size "box_dimensions"
    MESHOP_WIRE_BOX = 0x4,
    MESHOP_STEADY_WIRE_BOX = 0x8, // the mesh follows when the user lets go
    MESHOP_TEXTURE_BOX = 0x10,
    MESHOP_CYLINDER = 0x20,
    MESHOP_PLANE = 0x40,
    MESHOP_SELECTION = 0x80,
    MESHOP_INPUT_SELECTION = 0x100,
    MESHOP_FACE_SELECTION = 0x200,
    MESHOP_TEXTURE_SELECTION = 0x400,
};

class CModelDocBaseParametricMeshOp : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocBaseParametricMeshOp)
    FIELD(Vector, m_vecPosition, {}, .key = "position", .label = "Position",
          .state = STATE(self.HasPlace() ? Editable : Hidden))
    FIELD(QAngle, m_angAngle, {}, .key = "angle", .label = "Angle", .state = STATE(self.HasPlace() ? Editable : Hidden))
    END_FIELDS

    // Of the last run: what was selected afterwards, and the mesh before the operations below it changed it.
    const MeshOpSelection_t& GetSelection() const { return m_Selection; }
    const CPolygonMeshData& GetResultMesh() const { return m_ResultMesh; }

    void Apply(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList& errors) override;
    // As the operation below another one, which has this selected.
    virtual void Run(MeshOpRun_t& run, const MeshOpSelection_t& selection);

    void CreateHelpers(IModelDocHelperFactory& factory) override;

protected:
    // m_Selection is what the operation above has selected; it hands on what it becomes.
    virtual void ApplyOperation(MeshOpRun_t& /*run*/) {}
    virtual bool HasPlace() const { return false; } // position and angle mean something
    virtual uint32_t GetHelpers() const { return MESHOP_LOCATOR; }

    void SelectAll(const CPolygonMeshData& mesh) { m_Selection = MeshOpSelection_t::Everything(mesh); }
    CTransform GetPlace() const { return {m_vecPosition, 1, AngleQuaternion(m_angAngle)}; }

    MeshOpSelection_t m_Selection;

private:
    CPolygonMeshData m_ResultMesh;
};

// "Delete Selected (Vertices, Faces)" of those that are true.
CUtlString DescribeMeshElements(const char* text, bool vertices, bool edges, bool faces);
