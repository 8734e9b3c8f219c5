/*
 * Turns a reference to a mesh file into the proxy meshes that cloth is simulated on, and keeps
 * those meshes and their bones in step when the model is changed. At compile time a file node
 * loads its source, makes one proxy node for each mesh that its import filter selects, copies its
 * settings and a scaled skeleton into it, and rescales the cloth paint maps of the copied mesh.
 * The paint map code works on any polygon mesh and is driven by a table that pairs map names with
 * scale settings. Later moves, scales and bone renames go through the proxy's overrides, which
 * treat the mesh first and the bones after it.
 */
#include "modeldoc/cloth/clothproxy.h"

#include "meshprocessing/meshtransform.h"
#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/cloth/clothparams.h"
#include "modeldoc/compile.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/importing.h"
#include "modeldoc/meshnodes/meshimport.h"
#include "modeldoc/nameremap.h"
#include "modeldoc/nodefields.h"
#include "modeldoc/placement.h"
#include "morv0/text.h"

#include <algorithm>

// ClothParams has no source file of its own and is registered here with the proxy nodes. A
// ClothProxyMorphLayer may be the child of a mesh file or of a proxy mesh, which lets
// PrepareCompile move such children from the one to the other.
MODEL_NODE(ClothParams, CModelDocClothParams, CModelDocNode, .parents = {"ClothProxyMeshList"}, .icon = "cloth_params",
           .description = "Cloth params")
MODEL_NODE(ClothProxyMeshFile, CModelDocClothProxyMeshFile, CModelDocNode, .names = NAMES_RENDER_MESH,
           .parents = {"ClothVertexMap", "ClothProxyMeshList", "Softbody"}, .icon = "file",
           .description = "Reference to a content file that will resolve to one or more cloth proxy meshes.",
           .secondParents = {"Softbody"}, .expands = MODELDOC_WITH_CLOTH_FILES)
MODEL_NODE(ClothProxyMesh, CModelDocClothProxyMesh, CModelDocMesh, .parents = {"ClothVertexMap", "ClothProxyMeshList"},
           .icon = "clothproxymesh", .traits = MODELDOC_TRAIT_2)
MODEL_NODE(ClothProxyMorphLayer, CModelDocClothProxyMorphLayer, CModelDocMesh,
           .parents = {"ClothProxyMeshFile", "ClothProxyMesh"}, .icon = "clothproxymesh")

// --- Files ----------------------------------------------------------------------------------------------

bool CModelDocClothProxyMeshFile::LoadMesh(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh,
                                           CModelDocErrorList& errors) {
    // The document is reached through this object, so it stays in scope for as long as the
    // document is read.
    const CModelDocCompileSource source(context, GetFileName(), MODELDOC_LOAD_MESHES, &errors);
    if (!source.GetDocument()) return false;
    // Puts the meshes that pass the filter into the one mesh of the caller, whereas PrepareCompile
    // makes a separate node of each. The paint map settings are not applied on this path.
    AppendImportedMeshes(mesh, *source.GetDocument(), {m_ImportFilter, m_flImportScale}, this, errors);
    return true;
}

int CModelDocClothProxyMeshFile::GetSourceReference(CUtlString* file) const {
    // A caller that only wants the returned number may pass null.
    if (file) *file = m_Filename;
    return 10;
}

// The column is ignored, so the same text is given for each.
bool CModelDocClothProxyMeshFile::GetDisplayText(CUtlString* text, int) const {
    *text = m_ImportFilter.Describe(m_Filename);
    return true;
}

void CModelDocClothProxyMeshFile::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // "filename" has to match the key of m_Filename in the header.
    AddFileBrowseWizardStep(steps, "Pick the source proxy mesh", "filename", EDIT_SOURCE_FILE, true);
}

// Paint maps that are only scaled.
static constexpr struct {
    // An entry here does two things: IsClothPaintMap recognises the name, and ChangePaintMaps
    // scales the map. Two maps may share a setting, as cloth_drag and cloth_drag_v2 do, and
    // cloth_gravity and cloth_gravity_z.
    const char* map;
    // A pointer to a member, so the table can be constant and is read for a given node with
    // file.*scale.
    float CModelDocClothProxyMeshFile::*scale;
} kScaledPaintMaps[] = {
    {"cloth_drag", &CModelDocClothProxyMeshFile::m_flClothDragScale},
    {"cloth_drag_v2", &CModelDocClothProxyMeshFile::m_flClothDragScale},
    {"cloth_mass", &CModelDocClothProxyMeshFile::m_flClothMassScale},
    {"cloth_gravity", &CModelDocClothProxyMeshFile::m_flClothGravityScale},
    {"cloth_gravity_z", &CModelDocClothProxyMeshFile::m_flClothGravityScale},
    {"cloth_collision_radius", &CModelDocClothProxyMeshFile::m_flClothCollisionRadiusScale},
    {"cloth_ground_collision", &CModelDocClothProxyMeshFile::m_flClothGroundCollisionScale},
    {"cloth_ground_friction", &CModelDocClothProxyMeshFile::m_flClothGroundFrictionScale},
    {"cloth_use_rods", &CModelDocClothProxyMeshFile::m_flClothUseRodsScale},
    {"cloth_make_rods", &CModelDocClothProxyMeshFile::m_flClothMakeRodsScale},
    {"cloth_anchor_free_rotate", &CModelDocClothProxyMeshFile::m_flClothAnchorFreeRotateScale},
    {"cloth_volumetric", &CModelDocClothProxyMeshFile::m_flClothVolumetricScale},
    {"cloth_suspenders", &CModelDocClothProxyMeshFile::m_flClothSuspendersScale},
    {"cloth_bend_stiffness", &CModelDocClothProxyMeshFile::m_flClothBendStiffnessScale},
    {"cloth_stray_radius_inv", &CModelDocClothProxyMeshFile::m_flClothStrayRadiusInvScale},
    {"cloth_stray_radius", &CModelDocClothProxyMeshFile::m_flClothStrayRadiusScale},
    {"cloth_stray_radius_stretchiness", &CModelDocClothProxyMeshFile::m_flClothStrayRadiusStretchinessScale},
};
// These two stand apart from the table because they also have a bias and locks.
static constexpr char kGoalStrengthMap[] = "cloth_goal_strength_v2", kFrictionMap[] = "cloth_friction";

bool IsClothPaintMap(TextView name) {
    // The comparison ignores case, so "Cloth_Mass" counts as cloth_mass.
    const auto isMeant = [&](const char* map) { return K_stricmp_fast(map, name) == 0; };
    // cloth_enable is recognised as a paint map although no setting here changes it.
    return isMeant("cloth_enable") || isMeant(kGoalStrengthMap) || isMeant(kFrictionMap) ||
           std::ranges::any_of(kScaledPaintMaps, [&](const auto& scaled) { return isMeant(scaled.map); });
}

// Expects a mesh that still has the values of the file. A second run on the same mesh would scale
// them again: 0.8 at a scale of 0.5 gives 0.4, then 0.2.
static void ChangePaintMaps(CPolygonMeshData& mesh, const CModelDocClothProxyMeshFile& file,
                            CModelDocErrorList& errors) {
    const auto change = [&](const ClothPaintMapChange_t& change) { ChangePaintMap(mesh, change, &file, errors); };
    change({kGoalStrengthMap,
            file.m_flClothGoalStrengthScale,
            file.m_flClothGoalStrengthBias,
            file.m_bLockGoalStrength0,
            file.m_bLockGoalStrength1,
            true});
    // The members left out keep their defaults: no bias, no locks and no limit. A number of 0.5 at
    // a scale of 4 therefore becomes 2 and stays so, while a colour channel ends at 255.
    for (const auto& [map, scale] : kScaledPaintMaps) change({map, file.*scale});
    change({kFrictionMap,
            file.m_flFrictionScale,
            file.m_flFrictionBias,
            file.m_bLockFriction0,
            file.m_bLockFriction1,
            true});
}

// Builds the proxies in the node's own document, but reads meshes, bones and morphs from the
// imported one. It fails without a document, without a loaded source, or when a proxy can't be
// created. A filter that selects no mesh is no failure here: the loop is skipped and the result
// still counts as produced.
ModelDocCompileStatus_t CModelDocClothProxyMeshFile::PrepareCompile(IModelDocMeshFileLoader& context,
                                                                    ModelDocCompileExpansion& out) {
    CModelDoc* document = GetDocument();
    if (!document) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*document, this);
    CModelDocErrorList& errors = out.GetErrors();
    const CModelDocCompileSource source(context, GetFileName(), MODELDOC_LOAD_MESHES, &errors);
    const CModelDoc* imported = source.GetDocument();
    if (!imported) return MODELDOC_COMPILE_FAILED;

    CBoneList bones = GatherSkeleton(*imported);
    // The bones get the same scale as the vertices below, or the mesh would no longer fit its
    // skeleton. This is done once, before the loop, as each proxy receives a copy.
    bones.ScaleAndMirror({.m_flScale = m_flImportScale});
    for (const CModelDocMesh* selected : SelectImportedMeshes(m_ImportFilter, *imported, this, &errors)) {
        auto* proxy = document->Create<CModelDocClothProxyMesh>(GetName());
        if (!proxy) {
            errors.ReportError(this, "The document can't have a cloth proxy mesh of '%s'", selected->GetName());
            return MODELDOC_COMPILE_FAILED;
        }
        // Settings that the proxy shares with the file node are copied one by one. A new shared
        // setting needs a field in both classes and a line here, or the proxy keeps its default.
        proxy->m_SourceFile = m_Filename;
        proxy->m_bBackSolveJoints = m_bBackSolveJoints;
        proxy->m_bDriveMeshesWithBacksolvedJointsOnly = m_bDriveMeshesWithBacksolvedJointsOnly;
        proxy->m_bFlexClothBorders = m_bFlexClothBorders;
        proxy->m_bAddBonesToRenderMesh = m_bAddBonesToRenderMesh;
        proxy->m_flBackSolveInfluenceThreshold = m_flBackSolveInfluenceThreshold;
        // Not multiplied by the import scale, as the setting is given in inches and not in the
        // units of the file.
        proxy->m_flEnvelope = m_flEnvelope;
        proxy->m_flFrictionBias = m_flFrictionBias;
        proxy->m_flFrictionScale = m_flFrictionScale;
        proxy->m_Bones = bones;
        proxy->TakeChildrenFrom(*this); // the first one gets them all
        CPolygonMeshData& mesh = *proxy->GetMeshDataForModify();
        // A copy, since the selected mesh is const and belongs to the imported document. The
        // scaling and painting below change only the proxy's mesh.
        mesh = *selected->GetMeshData();
        ScalePolygonMeshData(mesh, {m_flImportScale, m_flImportScale, m_flImportScale});
        ChangePaintMaps(mesh, *this, errors);
        out.Produce(proxy);
    }
    // Morph controls and rules belong to the whole file, so they are taken over once after the
    // loop and not for each mesh.
    CopyMorphControlsBetweenDocuments(*imported, *document);
    MergeMorphRules(*imported, *document, this, errors);
    out.m_bProduced = true;
    return MODELDOC_COMPILE_PRODUCED;
}

// --- Paint maps -----------------------------------------------------------------------------------------

float ClothPaintMapChange_t::Apply(float value, float one) const {
    // The locks look at the value before scale and bias. With a bias of 0.25 and this lock, 0
    // stays 0 while 0.1 becomes 0.35. The negated comparison also sends NaN to 0.
    if (m_bLock0 && !(value > 0)) return 0;
    // Values above the top are brought down to it: 1.5 in a map of numbers gives 1.
    if (m_bLock1 && value >= one) return one;
    // The bias is a share of the full range, so it is multiplied by `one` and has the same effect
    // on numbers and colours. With scale 0.5 and bias 0.1, a channel of 200 becomes 100 + 25.5 =
    // 125.5, and a number of 0.5 becomes 0.35.
    value = value * m_flScale + m_flBias * one;
    return m_bLimited ? LimitNumber(value, 0, one) : value;
}

void ChangePaintMap(CPolygonMeshData& mesh, const ClothPaintMapChange_t& change, const CModelDocNode* node,
                    CModelDocErrorList& errors) {
    CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
    const int index = streams.FindStreamByName(change.m_pMap);
    // An index below 0 means that the mesh lacks the map, and GetStream must not be called with
    // it. A change that does nothing leaves here too, before the type is looked at, so it gives no
    // warning.
    if (change.IsIdentity() || index < 0) return;
    CMeshDataStream& stream = streams.GetStream(index);
    if (stream.GetType() == MeshStreamType::GenericFloat) {
        for (float& value : stream.GetValues<float>()) value = change.Apply(value, 1);
    } else if (stream.GetType() == MeshStreamType::ColorInt) {
        // A colour is four bytes in one integer. They are all changed alike, the fourth included,
        // so their order doesn't matter. The limit comes before the cast because a result such as
        // 300 doesn't fit a byte; the cast then drops the fraction, and 125.5 is stored as 125.
        for (int32_t& color : stream.GetValues<int32_t>())
            for (uint8_t& channel : std::span(reinterpret_cast<uint8_t*>(&color), 4))
                channel = uint8_t(LimitNumber(change.Apply(channel, 255), 0, 255));
    } else {
        errors.ReportWarning(node,
                             "Unexpected map type %d of %s. Please rebuild.",
                             int(GetMeshStreamValueType(stream.GetType())),
                             change.m_pMap);
    }
}

// --- Proxy meshes ---------------------------------------------------------------------------------------

template <class Change> void CModelDocClothProxyMesh::ChangeBones(const Change& change) {
    // Works on places in model space, where a bone can be changed without regard to its parent. If
    // bones at x = 0 and x = 10 both move by 5, they end at 5 and 15, and a child isn't moved a
    // second time through its parent. Bones that the document lacks are put back where they were.
    CUtlVector<CTransform> places = m_Bones.GetModelTransforms();
    for (int i = 0; i < places.Count(); ++i)
        if (FindBoneTransform(GetDocument(), m_Bones[i].name.Get(), nullptr)) places[i] = change(places[i]);
    m_Bones.SetModelTransforms(places);
}

void CModelDocClothProxyMesh::Translate(const Vector& delta) {
    CModelDocMesh::Translate(delta);
    ChangeBones([&](const CTransform& place) {
        return CTransform{place.position + delta, place.scale, place.orientation};
    });
}

// Mesh and bones get the same settings, so that they still fit each other afterwards.
void CModelDocClothProxyMesh::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    CModelDocMesh::ApplyScaleAndMirror(settings);
    ChangeBones([&](const CTransform& place) { return settings.TransformCTransform(place); });
    // The envelope is a distance and grows with the model: 1000 at a scale of 2 becomes 2000.
    m_flEnvelope *= settings.m_flScale;
}

bool CModelDocClothProxyMesh::RemapReferences(const CModelDocNameRemapTable& table) {
    bool any = CModelDocMesh::RemapReferences(table);
    for (int i = 0; i < m_Bones.Count(); ++i) {
        // A copy, because the old name is still needed for RenameBone after the table has changed
        // newName.
        const CUtlString name = m_Bones[i].name;
        CUtlString newName = name;
        // The result only counts as a change if the bone list took the new name. With |= an
        // earlier true is kept and RenameBone still runs for the later bones.
        if (table.RemapString(newName, this)) any |= m_Bones.RenameBone(name, newName);
    }
    return any;
}

void CModelDocClothProxyMesh::CopyFrom(const CModelDocNode& source, uint32_t flags) {
    CModelDocMesh::CopyFrom(source, flags);
    // m_Bones isn't one of the FIELDS, so it is copied by hand. A source of another class leaves
    // the bones as they are.
    if (const auto* other = dynamic_cast<const CModelDocClothProxyMesh*>(&source)) m_Bones = other->m_Bones;
}
