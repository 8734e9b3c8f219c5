/*
 * Builds a complete model in memory from a model document. LoadModel works on a clone, has the
 * nodes in it expanded that stand for others, and lets FillModel do the rest. FillModel gathers
 * the skeleton first, since meshes, physics, cloth and sequences all refer to that one list of
 * bones; then it makes the render meshes, assembles the model and adds what needs the assembled
 * one. Handles in the model lead to data inside the same CompleteModel, so all of it lives and
 * dies together. Errors are gathered apart and passed on with the nodes of the caller's document.
 */
#include "common/names.h"
#include "common/resourcename.h"
#include "iface/globals.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/skinning.h"
#include "modeldata/modelassembly.h"
#include "modeldoc/animation/derivedanimations.h"
#include "modeldoc/animation/morphs.h"
#include "modeldoc/animation/weightlist.h"
#include "modeldoc/constraints/movement.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/gamedata/configurations.h"
#include "modeldoc/lists.h"
#include "modeldoc/meshnodes/meshfiles.h"
#include "modeldoc/meshnodes/modelmodifiers.h"
#include "modeldoc/meshnodes/skeletons.h"
#include "modeldoc/namedmeshes.h"
#include "modelload/cloth.h"
#include "modelload/expansion.h"
#include "modelload/loadedmodel.h"
#include "modelload/materials.h"
#include "modelload/meshparts.h"
#include "modelload/morphs.h"
#include "modelload/nodes.h"
#include "modelload/physics.h"
#include "modelload/sequences.h"
#include "morv0/kv3text.h"

#include <map>
#include <set>

namespace {

// --- Meshes ---------------------------------------------------------------------------------------------

CModelSkeleton MakeSkeleton(const CBoneList& bones) {
    CModelSkeleton skeleton;
    // The bones keep their order, because the parent is an index into this same list.
    for (const CBoneList::Bone_t& bone : bones)
        skeleton.m_Bones.push_back({CUtlStringToken(bone.name), bone.parent, bone.name, bone.transform});
    return skeleton;
}

// How far from each bone, in the bind pose, the vertices are that it moves. Bones that move none aren't there.
std::map<int, float> GetBoneRadii(const CPolygonMeshData& mesh, const CBoneList& bones) {
    // Weights name bones by their index in the mesh's own string list. This table translates it
    // into the index in the model, or a negative number if the model hasn't got the bone.
    std::vector<int> boneOfString;
    for (const CUtlString& name : mesh.GetStringList()) boneOfString.push_back(bones.FindBone(name));
    const CUtlVector<CTransform> places = bones.GetModelTransforms();
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const CUtlVector<std::span<const BoneWeight_t>> weights = GetBoneWeights(mesh);
    std::map<int, float> radii;
    for (const VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles())
        for (const std::span<const BoneWeight_t>& slot : weights) {
            const BoneWeight_t& weight = slot[mesh.m_Vertices.GetElementDataIndex(vertex)];
            // Slots without weight may hold any index, so they are skipped, as are indices beyond
            // the string list; the cast makes a negative index too large as well.
            const bool isKnown = weight.weight > 0 && size_t(weight.bone) < boneOfString.size();
            const int bone = isKnown ? boneOfString[weight.bone] : -1;
            if (bone < 0) continue;
            // Looking it up adds the bone with radius 0, so a bone is listed even when its only
            // vertex lies exactly on it.
            float& radius = radii[bone];
            radius = std::max(radius,
                              (mesh.m_Vertices.GetValue<Vector>(positions, vertex) - places[bone].position).Length());
        }
    return radii;
}

// Files that are appended to others, and operations on meshes, may know bones that the model doesn't get.
void CheckBones(const CModelDocNode& node, const CPolygonMeshData& mesh, const CBoneList& bones,
                CModelDocErrorList& errors) {
    // Bones that are merely named in the mesh but move nothing deserve no warning. The binary
    // search below needs these indices in ascending order.
    const CUtlVector<int> unused = FindUnusedBones(mesh, 0);
    const CUtlVector<CUtlString>& names = mesh.GetStringList();
    for (int i = 0; i < names.Count(); ++i)
        if (!names[i].empty() && bones.FindBone(names[i]) < 0 && !std::ranges::binary_search(unused, i))
            errors.ReportWarning(&node,
                                 "Vertices of \"%s\" don't move with the bone \"%s\": the model hasn't got it",
                                 node.GetName(),
                                 names[i].c_str());
}

// What hangs on the model. Markup of animations and modifiers of meshes have done their work by now, and have told of
// the bones that they missed.
void CheckPlaces(const CModelDoc& document, const CBoneList& bones, CModelDocErrorList& errors) {
    // An empty name means that no bone was chosen, which is no mistake.
    const auto checkBone = [&](const CUtlString& name, const CModelDocNode& node) {
        if (!name.empty() && bones.FindBone(name) < 0) WarnOfMissing(errors, "bone", name.c_str(), node);
    };
    // These two node types keep their bones in lists, which are walked here directly; the loop
    // over attributes further down reads one name from each attribute.
    for (const auto* chain : GetNodes<CModelDocLookAtChain>(document))
        for (const ModelLookAtBone_t& bone : chain->m_Chain.m_Bones) checkBone(bone.m_Name, *chain);
    for (const auto* list : GetNodes<CModelDocWeightList>(document))
        for (const auto& [bone, weight] : list->m_BoneWeights.m_Weights) checkBone(bone, *list);
    for (CModelDocNode* node : GetNodes<CModelDocNode>(document)) {
        if (node->IsA("AnimMarkupBase") || node->IsA("BaseMeshModifier")) continue;
        for (IBaseToolAttr* attribute : node->GetStaticAttributes()) {
            const int kind = attribute->GetEditKind();
            // The edit kind tells whether the text of an attribute names a bone or an attachment.
            // Other attributes are passed over, whatever their text.
            if ((kind != EDIT_BONE && kind != EDIT_ATTACHMENT) || !attribute->AsValue()) continue;
            if (attribute->IsHidden(node->GetPath())) continue; // it has no effect
            CUtlString name;
            attribute->AsValue()->GetValueAsString(node->GetPath(), &name);
            if (name.empty()) continue;
            if (kind == EDIT_BONE) checkBone(name, *node);
            // An attached model may name a bone where an attachment is asked for. If "hand" is a
            // bone but no attachment, this node type gets no warning and others do.
            const bool isBone = node->IsA("ConfigAttachedModel") && bones.FindBone(name) >= 0; // which will do there
            if (kind == EDIT_ATTACHMENT && !isBone && !FindAttachment(&document, name.c_str()))
                WarnOfMissing(errors, "attachment", name.c_str(), *node);
        }
    }
}

bool IgnoresMorphs(const CModelDocNode& mesh) {
    // One enabled node that disables morphs is enough, directly below the mesh or in a folder;
    // with no such node the morphs stay.
    const auto settings = mesh.GetChildrenOfType<CModelDocMorphParams>(ModelDocDepth::Folders, FIND_ENABLED);
    return std::ranges::any_of(settings, &CModelDocMorphParams::m_bDisableMorph);
}

// The bones that move vertices of the mesh, with those above them.
void FillRenderSkeleton(const CPolygonMeshData& mesh, const CBoneList& bones, CRenderSkeleton& skeleton) {
    const std::map<int, float> radii = GetBoneRadii(mesh, bones);
    std::set<int> used;
    // Walks from each moving bone up to its root. Because all ancestors get in, the search for a
    // parent's new number below can't fail.
    for (const auto& [moving, radius] : radii)
        for (int bone = moving; bone >= 0; bone = bones[bone].parent) used.insert(bone);
    for (const int bone : used) { // parents have the smaller numbers
        // The inverse of the bind pose takes vertices from model space into the space of the bone.
        const CTransform inverse = InvertCTransform(bones.GetModelTransform(bone));
        const int parent = bones[bone].parent;
        RenderSkeletonBone_t& added = skeleton.m_bones.emplace_back();
        added.m_boneName = bones[bone].name;
        if (parent >= 0) added.m_parentName = bones[parent].name;
        // Bones that are here only as ancestors move no vertices and keep the default radius.
        if (const auto radius = radii.find(bone); radius != radii.end()) added.m_flSphereRadius = radius->second;
        added.m_invBindPose = QuaternionMatrixUniformScale(inverse.orientation, inverse.position, inverse.scale);
        // Parents are renumbered to their position in this smaller skeleton. If the bones 0, 4 and
        // 7 are used, each the parent of the next, the parents become -1, 0 and 1.
        skeleton.m_boneParents.push_back(parent < 0 ? -1 : int(std::distance(used.begin(), used.find(parent))));
    }
}

AABB_t GetFaceBounds(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces) {
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    AABB_t bounds;
    // Vertices shared by several faces are added more than once, which doesn't change the box.
    for (const FaceHandle_t face : faces)
        for (const VertexHandle_t vertex : mesh.GetVerticesOfFace(face))
            bounds.AddPoint(mesh.m_Vertices.GetValue<Vector>(positions, vertex));
    return bounds;
}

CSmartPtr<CRenderMesh> MakeRenderMesh(const ModelDocNamedMesh_t& node, const CPolygonMeshData& mesh,
                                      const CBoneList& bones, ShownMaterials& materials) {
    const CUtlString searchPath = GetMaterialSearchPath(*node.m_pNode);
    CSmartPtr<CRenderMesh> result(new CRenderMesh);
    result->m_Name = node.m_Name;
    FillRenderSkeleton(mesh, bones, result->m_skeleton);
    // The whole mesh becomes one scene object with one draw call for each material that has faces.
    CSceneObjectData& object = result->m_sceneObjects.emplace_back();
    for (int material = 0; material < mesh.GetMaterialCount(); ++material) {
        const CUtlVector<FaceHandle_t> faces = mesh.GetFacesWithMaterial(material);
        // Skipping unused materials means that the index of a draw call isn't that of the material
        // in the mesh. Draw calls and their bounds are added in pairs and do share an index.
        if (faces.empty()) continue;
        object.m_drawCalls.emplace_back().m_material =
            materials.Add(*node.m_pNode, mesh.GetFullMaterialName(material), searchPath);
        const AABB_t& bounds = object.m_drawBounds.emplace_back(GetFaceBounds(mesh, faces));
        // The bounds of the object grow to hold those of all its draw calls.
        object.m_vMinBounds = VectorMin(object.m_vMinBounds, bounds.m_vMinBounds);
        object.m_vMaxBounds = VectorMax(object.m_vMaxBounds, bounds.m_vMaxBounds);
    }
    return result;
}

void AddSettings(const CModelDoc& document, LoadedModel_t& loaded, CModelDocErrorList& errors) {
    KeyValues3 settings(KV3BasicType::Table);
    // All nodes write into one table, so a node finds there what the nodes before it have written.
    for (const auto* node : GetNodes<CModelDocNode>(document)) node->WriteModelKeyValues(settings);
    if (!loaded.m_Model.LoadSettings(settings))
        errors.ReportWarning(nullptr, "Some of the settings for the game can't be read: see the log");
    CUtlString problem;
    std::string text;
    // The settings are kept twice: read into the model above, and as text in its data. Trouble
    // with either is reported but doesn't stop the model.
    if (SaveKV3Text_NoHeader(settings, &problem, &text))
        loaded.m_Data.m_modelInfo.m_keyValueText = text;
    else
        errors.ReportError(nullptr, "The settings for the game can't be stored: %s", problem.c_str());
}

void AddConfigurations(const CModelDoc& document, PermModelData_t& data, CModelDocErrorList& errors) {
    auto list = std::make_unique<CModelConfigList>();
    ModelConfigBuildContext context{errors};
    for (const auto* node : GetNodes<CModelDocBaseConfigNode>(document)) {
        const auto* spawn = dynamic_cast<const CModelDocSpawnConfig*>(node);
        // A spawn configuration counts only if it has configuration nodes below it. Of the other
        // types just DynamicConfig itself is built here, not classes derived from it.
        if (spawn ? node->GetConfigNodes().empty() : !node->IsExactClass("DynamicConfig")) continue;
        // Under this name, everything that shows the model looks for it.
        if (CModelConfig* config = context.Build(*node, spawn ? "@spawn" : nullptr)) config->m_bTopLevel = true;
        if (!spawn) continue;
        // With several spawn configurations that have content, the last one decides these two
        // flags.
        list->m_bHideMaterialGroupInTools = spawn->m_bHideMaterialGroupInTools;
        list->m_bHideRenderColorInTools = spawn->m_bHideRenderColorInTools;
    }
    // The configurations are taken from the context, which owns them until here; Build only
    // returns a pointer for setting the flag.
    for (auto& config : context.m_Configs) list->m_Configs.push_back(std::move(config));
    // Without configurations the pointer in the data stays null, and so does the model's pointer
    // to them.
    if (!list->m_Configs.empty()) data.m_pModelConfigList = std::move(list);
}

// Data of the model that handles lead to as if it were a resource of the host. One reference stays, so that no host
// releases it.
struct OwnResource {
    CUtlString name;
    ResourceBinding_t binding{.referenceCount = 1};

    // The binding points to the characters of the name and to data that somebody else owns, and
    // the result points into this object. So the object must stay where it is, and the data must
    // live as long as the handles.
    ResourceBinding_t* Fill(const char* path, const char* extension, void* data) {
        name = SetExtension(path, extension);
        binding.name = name.c_str();
        binding.data = data;
        return &binding;
    }
};
// These outlive the handles.
struct OwnResources {
    CSmartPtr<CMorphSetData> m_pMorphs;
    OwnResource m_MorphResource, m_PhysicsResource;
};
// The order of the bases matters: they are destroyed from last to first, so the model with its
// handles goes before the resources that the handles lead to.
struct CompleteModel : OwnResources, LoadedModel_t {};

// Of a document in which no node stands for others any more.
// False when there can't be such a model.
bool FillModel(const CModelDoc& document, const char* path, CompleteModel& loaded, CModelDocErrorList& errors) {
    // The skeleton of the model is made from this same list, so bone indices that later steps take
    // from it fit the model.
    const CBoneList bones = GatherSkeleton(document);
    ModelBuildData_t build{.m_sName = path, .m_Skeletons = {MakeSkeleton(bones)}};
    if (const auto* list = dynamic_cast<const CModelDocBoneMarkupList*>(document.FindSingletonNode("BoneMarkupList")))
        build.m_sRootBone = list->m_PrimaryRootBone;
    CheckPlaces(document, bones, errors);
    ShownMaterials materials(document, errors);
    CUtlVector<ModelDocNamedMesh_t> nodes;
    GetNamedMeshes(document, nodes);
    for (const ModelDocNamedMesh_t& node : nodes) {
        // The list of named meshes may hold disabled ones too; they add nothing to the model.
        if (node.m_pNode->IsDisabledInHierarchy()) continue;
        matrix3x4_t place;
        node.m_pNode->GetTransform(&place);
        for (const CPolygonMeshData* source : node.m_Meshes) {
            // A copy, because the source belongs to the document and the steps below change the
            // mesh.
            const auto mesh = std::make_shared<CPolygonMeshData>(*source);
            // Comes before the render mesh is made: its bounds and the radii of its bones are
            // measured from the vertices in their final place.
            TransformPolygonMeshData(*mesh, place);
            if (IgnoresMorphs(*node.m_pNode)) RemoveMorphs(*mesh);
            CheckBones(*node.m_pNode, *mesh, bones, errors);
            // Both lists grow together, so a render mesh and its polygon mesh have the same index.
            build.m_Meshes.push_back({MakeRenderMesh(node, *mesh, bones, materials)});
            loaded.m_Meshes.push_back(mesh);
        }
    }
    // Morphs, attachments, constraints and hitboxes belong to the whole model, but are stored with
    // its first mesh. Without meshes they are left out.
    if (!build.m_Meshes.empty()) {
        // The pointer is kept in the loaded model, since the handle alone doesn't own the morphs.
        // Null means that there are none, and the mesh keeps an empty handle.
        if ((loaded.m_pMorphs = MakeMorphSet(document, errors)))
            build.m_Meshes[0].m_pMesh->m_morphSet = loaded.m_MorphResource.Fill(path, "kmorf", loaded.m_pMorphs.Get());
        AddAttachments(document, *build.m_Meshes[0].m_pMesh, errors);
        AddConstraints(document, bones, *build.m_Meshes[0].m_pMesh, errors);
        AddHitBoxSets(document, bones, loaded.m_Meshes, *build.m_Meshes[0].m_pMesh);
    }
    AddPhysics(document, bones, loaded.m_Physics, errors);
    loaded.m_Physics.m_pFeModel = MakeCloth(document, bones, errors);
    // The model gets physics only if there is a body or a cloth; cloth alone is enough.
    if (!loaded.m_Physics.m_parts.empty() || loaded.m_Physics.m_pFeModel) build.m_pPhysics = &loaded.m_Physics;
    // Must come before the assembly, which takes the meshes from the build data.
    if (!SetLevelsOfDetail(document, build.m_Meshes, loaded.m_Data, errors)) return false;
    loaded.m_Model = AssembleModel(build);
    // Set only now, because the assignment of the assembled model replaces everything that m_Model
    // held before.
    if (build.m_pPhysics)
        loaded.m_Model.m_hPhysicsData = loaded.m_PhysicsResource.Fill(path, "kphys", &loaded.m_Physics);
    if (!AddBodyGroups(document, loaded.m_Model, loaded.m_Data, errors)) return false;
    AddModelInfo(document, loaded.m_Model, loaded.m_Data.m_modelInfo);
    // By now every render mesh has added its materials, so the groups can cover all of them.
    materials.AddGroups(loaded.m_Model);
    loaded.m_Data.m_name = path;
    AddSettings(document, loaded, errors);
    AddConfigurations(document, loaded.m_Data, errors);
    // The model only points to the list, which m_Data owns; both are parts of the same loaded
    // object.
    loaded.m_Model.m_pConfigurations = loaded.m_Data.m_pModelConfigList.get();
    if (const auto* root = dynamic_cast<const CModelDocRoot*>(document.GetRootNode()))
        loaded.m_Model.m_sAnimGraph = root->m_AnimGraphName;
    AddMaterialAttributes(document, loaded.m_Model, loaded.m_Data);
    AddSequences(document, bones, loaded.m_Model, errors);
    for (const auto* node : GetNodes<CModelDocAnimIncludeModel>(document))
        loaded.m_Data.m_refAnimIncludeModels.emplace_back(FindResource(ResourceType("kmdl"), node->m_Model));
    return true;
}

} // namespace

std::shared_ptr<const LoadedModel_t> LoadModel(const CModelDoc& document, const char* path,
                                               IModelDocMeshFileLoader& files, CModelDocErrorList& errors) {
    // Expansion and the deletion below change nodes, and the caller's document must stay as it is.
    const std::unique_ptr<CModelDoc> copy = document.Clone(MODELDOC_NO_UNDO);
    // What was put aside is no part of the model, and doesn't take the names of what is. Lists among it can't be
    // deleted.
    CModelDocNode* const aside = copy->FindSingletonNode("ScratchArea");
    aside->SetDisabled(true);
    copy->DeleteNodes(aside->GetChildren());
    CModelDocErrorList ownErrors;
    auto loaded = std::make_shared<CompleteModel>();
    // If the expansion fails, the model isn't filled at all, since FillModel expects that no node
    // stands for others any more.
    const bool isWhole = ExpandNodes(*copy, path, files, loaded->m_Dependencies, ownErrors) &&
                         FillModel(*copy, path, *loaded, ownErrors);

    // The copy's nodes are gone when somebody reads the messages.
    const auto findOriginal = [&](const CModelDocNode* node) {
        // Nodes are found again by their full name. A message about a node without a name is
        // passed on without a node.
        return node && *node->GetName() ? document.FindNodeByQualifiedName(node->GetNameWithNamespace().c_str())
                                        : nullptr;
    };
    // Messages are passed on whether or not the model was made. Errors keep their order, so the
    // last one is still the one that tells why there is no model.
    for (const auto& entry : ownErrors.m_Errors) errors.AddError(findOriginal(entry.m_pNode), entry.m_Text.c_str());
    for (const auto& entry : ownErrors.m_Warnings) errors.AddWarning(findOriginal(entry.m_pNode), entry.m_Text.c_str());
    // The caller sees only the LoadedModel_t, but the shared pointer owns the whole CompleteModel,
    // so the resources behind the handles live as long as the result.
    return isWhole ? loaded : nullptr;
}
