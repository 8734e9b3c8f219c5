// The model that becomes of a break piece whose meshes stand in the document.

#include "meshprocessing/appendmesh.h"
#include "meshprocessing/meshtransform.h"
#include "modeldoc/compile.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/folders.h"
#include "modeldoc/gamedata/breakpieces.h"
#include "modeldoc/gamedata/gamedata.h"
#include "modeldoc/meshnodes/meshfiles.h"
#include "modeldoc/modeldoc.h"

#include <algorithm>

MODEL_NODE(BreakPieceEmbedded, CModelDocBreakPieceEmbedded, CModelDocBaseBreakPiece, .reference = REFERENCE_BREAK_PIECE,
           .icon = "breakpiece", .expands = MODELDOC_WITH_BREAK_PIECES)

bool CModelDocBreakPieceEmbedded::GetPreviewTitle(CUtlString* title) const {
    *title = "Embedded Break-Piece";
    return true;
}

// Sorts the content below the piece into render nodes and the rest, has BuildModel make a child
// document and an external piece of them, and hands that piece on through out.m_Nodes. Without a
// document or an enabled render node it fails before anything is created.
ModelDocCompileStatus_t CModelDocBreakPieceEmbedded::GenerateData(IModelDocMeshFileLoader& files,
                                                                  ModelDocCompileExpansion& out) {
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    CUtlVector<CModelDocNode*> renderNodes;
    // One list takes the finds of all three searches, which is why FIND_APPEND is needed. The
    // order is by type first: RenderMesh nodes, then Primitive, then RenderMeshFile, and
    // MergeMeshes joins them in that order.
    for (const char* type : {"RenderMesh", "Primitive", "RenderMeshFile"})
        GetChildrenOfClass(type, ModelDocDepth::Folders, FIND_APPEND | FIND_ENABLED, renderNodes);
    if (renderNodes.empty()) {
        if (out.m_pErrors) out.m_pErrors->ReportError(this, "No render nodes for embedded break piece");
        return MODELDOC_COMPILE_FAILED;
    }
    CUtlVector<CModelDocNode*> content;
    GetChildrenOfClass("Node", ModelDocDepth::Folders, FIND_ENABLED, content);
    CModelDocNodeSet others; // without the folders, which have no place in the new model
    // Render nodes stay out because MergeMeshes puts their geometry into the one RenderMesh of the
    // new model. Pasted as well, they would give it the same meshes twice.
    for (CModelDocNode* node : content)
        if (!node->IsFolder() && !renderNodes.HasElement(node)) others.Add(node);
    // Material groups stand in the document's own list and not below the piece, so the search
    // above doesn't find them.
    if (!m_bManualMode)
        for (CModelDocNode* group : GetListedNodes(*GetDocument(), "MaterialGroupList", "BaseMaterialRemap"))
            others.Add(group);

    CModelDocBreakPieceExternal* piece = BuildModel(files, out, renderNodes, others);
    if (!piece) return MODELDOC_COMPILE_FAILED;
    out.m_Nodes.InsertBefore(0, piece); // so that it is the first to be compiled
    out.m_bProduced = true;
    return MODELDOC_COMPILE_PRODUCED;
}

// --- Parts of the new model -----------------------------------------------------------------------------

// Also gives the model what the files have beside meshes. False when a file can't be loaded.
static bool MergeMeshes(const CUtlVector<CModelDocNode*>& renderNodes, IModelDocMeshFileLoader& files, CModelDoc& model,
                        CPolygonMeshData& merged, CModelDocErrorList& errors) {
    for (CModelDocNode* node : renderNodes) {
        // A fresh copy for each node, so that the transform below changes the copy and leaves the
        // mesh in the document as it is. Nodes that have no mesh data are passed over without an
        // error.
        CPolygonMeshData mesh;
        if (auto* file = dynamic_cast<CModelDocRenderMeshFile*>(node)) {
            if (!file->LoadMeshFromFile(files, mesh, errors, &model)) return false;
        } else if (const CPolygonMeshData* source = node->GetMeshData()) {
            mesh = *source;
        } else {
            continue;
        }
        matrix3x4_t transform;
        // The merged mesh belongs to a single new node, so each old node's transform has to be
        // worked into its vertices before joining.
        node->GetTransform(&transform);
        TransformPolygonMeshData(mesh, transform);
        // Unlike a file that can't be loaded, a failed join is reported and the loop goes on with
        // the next mesh.
        if (!AppendPolygonMeshData(merged, mesh))
            errors.ReportError(node, "The mesh can't be joined with the others of the break piece");
    }
    return true;
}

static constexpr const char* kSurfaceProperty = "surface_prop"; // a member of all physics shapes

// Does nothing for a shape without the attribute. Going through the attribute's text form spares a
// cast to the class of each shape.
static void SetSurfaceProperty(CModelDocNode& shape, const char* name) {
    if (IBaseToolAttr* attribute = shape.FindAttribute(kSurfaceProperty))
        attribute->AsValue()->SetValueFromString(shape.GetPath(), name);
}

// Asks the first shape alone. If that one lacks the attribute, later shapes aren't tried and the
// result is "default", as it is for a document without shapes.
static CUtlString GetFirstSurfaceProperty(const CModelDoc& document) {
    const CUtlVector<CModelDocNode*> shapes = GetListedNodes(document, "PhysicsShapeList", "BasePhysicsShape");
    CUtlString name = "default";
    if (!shapes.empty())
        if (IBaseToolAttr* attribute = shapes[0]->FindAttribute(kSurfaceProperty))
            attribute->AsValue()->GetValueAsString(shapes[0]->GetPath(), &name);
    return name;
}

// Has to run after the content is pasted and the files are loaded, because it decides by the
// shapes that the model has by then. An override is put on all of these, in manual mode too. A
// hull is made just when there are no shapes and manual mode is off.
static void AddPhysics(CModelDoc& model, const CModelDocBreakPieceEmbedded& piece) {
    const CUtlString& wanted = piece.m_SurfacePropOverride;
    const CUtlVector<CModelDocNode*> shapes = GetListedNodes(model, "PhysicsShapeList", "BasePhysicsShape");
    if (!wanted.empty())
        for (CModelDocNode* shape : shapes) SetSurfaceProperty(*shape, wanted.Get());
    if (!shapes.empty() || piece.m_bManualMode) return;
    // Without an override the surface comes from the source document, since the new model has no
    // shape to ask at this point.
    if (CModelDocNode* hull = model.CreateNode("PhysicsHullFromRender"))
        SetSurfaceProperty(*hull, wanted.empty() ? GetFirstSurfaceProperty(*piece.GetDocument()).Get() : wanted.Get());
}

// A prop_data entry that came with the content or a file wins as a whole: then neither the health
// nor the motion setting of the piece is written. The class name is compared without regard to
// case.
static void AddPropData(CModelDoc& model, const CModelDocBreakPieceEmbedded& piece, const CModelDocNodeSet& content) {
    for (const CModelDocNode* node : GetListedNodes(model, "GameDataList", "GenericGameData"))
        if (K_stricmp_fast(static_cast<const CModelDocGenericGameData*>(node)->m_GameClass, "prop_data") == 0) return;
    auto* propData = model.Create<CModelDocGenericGameData>();
    if (!propData) return;
    propData->SetGameClass("prop_data");
    propData->SetGameKeyText("base", "Item.Medium");
    const bool breaksAgain = std::ranges::any_of(content, [](const CModelDocNode* node) {
        return node->IsA("BreakPiece") || node->IsA("BreakCommand") || node->IsA("BreakPieceSimpleParticles");
    });
    KeyValues3& keys = propData->GetGameKeysForEdit();
    // -1 means that no health is given. A piece health of 20 writes 20; -1 with a BreakPiece in
    // the content writes 5; -1 with nothing in it that breaks leaves the key out.
    if (piece.m_nPieceHealth != -1 || breaksAgain)
        keys.SetMemberInt("health", piece.m_nPieceHealth != -1 ? piece.m_nPieceHealth : 5);
    keys.SetMemberBool("spawn_motion_disabled", piece.m_bPieceMotionDisabled);
}

// Returns null as soon as a step fails. The order matters: pasting and merging come before
// AddPhysics and AddPropData, which look for what is already there, and the centring comes last so
// that it also moves the nodes made on the way.
CModelDocBreakPieceExternal* CModelDocBreakPieceEmbedded::BuildModel(IModelDocMeshFileLoader& files,
                                                                     ModelDocCompileExpansion& out,
                                                                     const CUtlVector<CModelDocNode*>& renderNodes,
                                                                     const CModelDocNodeSet& others) {
    const CModelDocSourceScope here(*GetDocument(), this);
    auto* child = GetDocument()->Create<CModelDocChildDocument>(*GetName() ? GetName() : "piece");
    if (!child) return nullptr;
    CModelDoc& model = *child->GetOrCreateDocument();
    const CModelDocSourceScope there(model, this);
    if (!model.PasteNodes(others)) return nullptr;
    CModelDocNode* renderMesh = model.CreateNode("RenderMesh");
    CPolygonMeshData* merged = renderMesh ? renderMesh->GetMeshDataForModify() : nullptr;
    if (!merged) return nullptr;
    if (!MergeMeshes(renderNodes, files, model, *merged, out.GetErrors())) return nullptr;
    // Taken from the joined meshes alone, so shapes and attachments have no say in where the
    // centre is.
    const MeshBounds_t bounds = ComputePositionBounds(*merged);
    AddPhysics(model, *this);
    if (!m_bManualMode) AddPropData(model, *this, others);

    // The piece is centred; the attachment tells where the broken model's origin is.
    model.CreateNode("Attachment", "placementOrigin", nullptr, CREATE_EXACT_NAME);
    // Bounds with mins above maxs mean that there are no positions, and the centre is then the
    // origin. Bounds from (0, 0, 0) to (10, 4, 2) give the centre (5, 2, 1), so all nodes move by
    // (-5, -2, -1), the new attachment among them.
    const bool isEmpty = bounds.mins.x > bounds.maxs.x;
    const Vector center = isEmpty ? Vector() : (bounds.mins + bounds.maxs) * 0.5f;
    for (int i = 0; i < model.GetNodeCount(); ++i) model.GetNode(i)->Translate(-center);

    auto* piece = GetDocument()->Create<CModelDocBreakPieceExternal>();
    if (!piece) return nullptr;
    // Copies the settings that both kinds of piece share through their base class. The model path
    // is set afterwards, as the embedded piece has none to copy.
    piece->CopyFrom(*this, 0);
    piece->Set(&CModelDocBreakPieceExternal::m_Model, child->BuildModelPath(out.m_pModelPath));
    return piece;
}
