#include "common/names.h"
#include "common/resourcename.h"
#include "iface/globals.h"
#include "meshprocessing/meshtransform.h"
#include "modeldata/modelassembly.h"
#include "modeldoc/animation/derivedanimations.h"
#include "modeldoc/compile.h"
#include "modeldoc/gamedata/configurations.h"
#include "modeldoc/gamedata/materialgroups.h"
#include "modeldoc/lists.h"
#include "modeldoc/meshnodes/skeletons.h"
#include "modeldoc/namedmeshes.h"
#include "modelload/cloth.h"
#include "modelload/loadedmodel.h"
#include "modelload/meshparts.h"
#include "modelload/morphs.h"
#include "modelload/nodes.h"
#include "modelload/physics.h"
#include "modelload/sequences.h"
#include "morv0/kv3text.h"

#include <set>

namespace {

// --- Nodes that stand for others ------------------------------------------------------------------------

// Makes the meshes, bones and animations that nodes stand for, in a copy of the document.
class Expansion {
public:
    Expansion(CModelDoc& document, const char* path, IModelDocMeshFileLoader& files, CModelDocErrorList& errors)
        : m_Document(document), m_pPath(path), m_Files(files), m_Errors(errors) {}

    bool Run() {
        for (CModelDocNode* node : GetNodes())
            if (node->IsExactClass("GeoCacheAnimFile")) {
                m_Errors.ReportWarning(node, "The vertices of \"%s\" don't move in loaded models yet", node->GetName());
                node->SetDisabled(true);
            }
        while (CModelDocNode* node = FindNext()) {
            const ModelDocCompileStatus_t status = Expand(*node, &CModelDocNode::PrepareCompile);
            if (status == MODELDOC_COMPILE_FAILED) return false;
            if (status == MODELDOC_COMPILE_NOT_POSSIBLE) { // until another node has made what it needs
                m_Waiting.insert(node);
                continue;
            }
            node->SetDisabled(true); // what it made stands for it
            m_Waiting.clear();
        }
        for (CModelDocNode* node : GetNodes())
            if (m_Waiting.contains(node))
                m_Errors.ReportWarning(node, "%s \"%s\" has no parent bone", node->GetTypeName(), node->GetName());
        for (CModelDocNode* node : GetNodes())
            if (node->IsModelModifier() && Expand(*node, &CModelDocNode::GenerateData) == MODELDOC_COMPILE_FAILED)
                return false;
        for (const char* type : {"AnimFrame",
                                 "AnimProxy",
                                 "ClothEffectAnimEvent",
                                 "Foot",
                                 "SkeletalInputSettings",
                                 "PhysicsHullFromRender",
                                 "PhysicsHullFromPoints"})
            for (CModelDocNode* node : GetNodes())
                if (node->IsExactClass(type) && !Generate(*node)) return false;
        return true;
    }
    CUtlVector<CUtlString> m_Dependencies;

private:
    CUtlVector<CModelDocNode*> GetNodes() const {
        CUtlVector<CModelDocNode*> nodes;
        m_Document.GetRootNode()->GetChildrenOfClass("Node", ModelDocDepth::All, FIND_ENABLED, nodes);
        return nodes;
    }

    // Bones may hang on those of prefabs and files, so these come first. Some animations are made of parts of files.
    CModelDocNode* FindNext() const {
        const CUtlVector<CModelDocNode*> nodes = GetNodes();
        for (const char* type : {"Prefab",
                                 "SkeletonFile",
                                 "RenderMeshFile",
                                 "DefineBone",
                                 "AnimGesture",
                                 "AnimPosture",
                                 "AnimTurn",
                                 "2DBlendFromAnimation",
                                 "AnimFile",
                                 "PhysicsFile",
                                 "ClothProxyMeshFile"})
            for (CModelDocNode* node : nodes)
                if (node->IsA(type) && !m_Waiting.contains(node)) return node;
        return nullptr;
    }

    using Step = ModelDocCompileStatus_t (CModelDocNode::*)(IModelDocMeshFileLoader&, ModelDocCompileExpansion&);
    ModelDocCompileStatus_t Expand(CModelDocNode& node, Step step) {
        ModelDocCompileExpansion out{.m_pModelPath = m_pPath, .m_pErrors = &m_Errors};
        CUtlString file;
        if (node.GetSourceReference(&file) && !file.empty()) AppendNewName(m_Dependencies, file);
        const ModelDocCompileStatus_t status = (node.*step)(m_Files, out);
        for (const CUtlString& name : out.m_Dependencies) AppendNewName(m_Dependencies, name);
        if (status == MODELDOC_COMPILE_FAILED && !m_Errors.HasErrors())
            m_Errors.ReportError(&node, "%s \"%s\" can't be compiled", node.GetTypeName(), node.GetName());
        return status;
    }

    bool Generate(CModelDocNode& node) {
        if (!m_Generated.insert(&node).second) return true;
        if (const auto* animation = dynamic_cast<CModelDocAnimBase*>(&node)) {
            CUtlVector<CUtlString> names; // of those that it is made of
            animation->GetReferencedAnimationNames(names);
            for (const CUtlString& name : names)
                if (CModelDocNode* source = m_Document.FindNodeByName(NAMES_ANIM, name.Get()))
                    if (!Generate(*source)) return false;
        }
        if (auto* crossfade = dynamic_cast<CModelDocAnimCrossfade*>(&node)) crossfade->FinishFilteredAnim(1);
        const ModelDocCompileStatus_t status = Expand(node, &CModelDocNode::GenerateData);
        if (status == MODELDOC_COMPILE_PRODUCED) node.SetDisabled(true);
        return status != MODELDOC_COMPILE_FAILED;
    }

    CModelDoc& m_Document;
    const char* const m_pPath;
    IModelDocMeshFileLoader& m_Files;
    CModelDocErrorList& m_Errors;
    std::set<CModelDocNode*> m_Waiting, m_Generated;
};

// --- Materials ------------------------------------------------------------------------------------------

// Null without a host, and for no name.
ResourceBinding_t* FindResource(uint64_t type, const CUtlString& name) {
    const auto resource = FixupResourceNameForType(type, name);
    if (!resource || resource->empty() || !g_pResourceSystem) return nullptr;
    return g_pResourceSystem->GetResourceBinding(resource->c_str());
}
CModel::Material FindMaterial(const CUtlString& name) { return FindResource(ResourceType("kmat"), name); }

// What the model shows for a material that its meshes name.
CUtlString GetDefaultMaterial(const CModelDoc& document, const char* material) {
    for (const auto* group : GetNodes<CModelDocDefaultMaterialGroup>(document)) {
        if (group->m_bUseGlobalDefault) return group->m_GlobalDefaultMaterial;
        if (const MaterialRemap_t* remap = FindMaterialRemap(group->m_Remaps, material)) return remap->m_To.GetName();
    }
    return material;
}

void AddMaterialGroups(const CModelDoc& document, const CUtlVector<CUtlString>& meshMaterials, CModel& model) {
    MaterialGroup_t& first = model.m_MaterialGroups.emplace_back();
    first.m_name = "default";
    for (const CUtlString& name : meshMaterials)
        first.m_materials.push_back(FindMaterial(GetDefaultMaterial(document, name.c_str())));
    for (const auto* node : GetNodes<CModelDocMaterialGroup>(document)) {
        MaterialGroup_t& group = model.m_MaterialGroups.emplace_back();
        group.m_name = node->GetName();
        for (const CUtlString& name : meshMaterials) {
            const MaterialRemap_t* remap = FindMaterialRemap(node->m_Remaps, name.c_str());
            group.m_materials.push_back(
                FindMaterial(remap ? remap->m_To.GetName() : GetDefaultMaterial(document, name.c_str())));
        }
    }
}

// --- Meshes ---------------------------------------------------------------------------------------------

CModelSkeleton MakeSkeleton(const CBoneList& bones) {
    CModelSkeleton skeleton;
    for (const CBoneList::Bone_t& bone : bones)
        skeleton.m_Bones.push_back({CUtlStringToken(bone.name), bone.parent, bone.name, bone.transform});
    return skeleton;
}

// The bones that the mesh is skinned to, with those above them.
void FillRenderSkeleton(const CPolygonMeshData& mesh, const CBoneList& bones, CRenderSkeleton& skeleton) {
    std::set<int> used;
    for (const CUtlString& name : mesh.GetStringList())
        for (int bone = bones.FindBone(name); bone >= 0; bone = bones[bone].parent) used.insert(bone);
    for (const int bone : used) { // parents have the smaller numbers
        const CTransform inverse = InvertCTransform(bones.GetModelTransform(bone));
        const int parent = bones[bone].parent;
        RenderSkeletonBone_t& added = skeleton.m_bones.emplace_back();
        added.m_boneName = bones[bone].name;
        if (parent >= 0) added.m_parentName = bones[parent].name;
        added.m_invBindPose = QuaternionMatrixUniformScale(inverse.orientation, inverse.position, inverse.scale);
        skeleton.m_boneParents.push_back(parent < 0 ? -1 : int(std::distance(used.begin(), used.find(parent))));
    }
}

AABB_t GetFaceBounds(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces) {
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    AABB_t bounds;
    for (const FaceHandle_t face : faces)
        for (const VertexHandle_t vertex : mesh.GetVerticesOfFace(face))
            bounds.AddPoint(mesh.m_Vertices.GetValue<Vector>(positions, vertex));
    return bounds;
}

CSmartPtr<CRenderMesh> MakeRenderMesh(const CModelDoc& document, const CUtlString& name, const CPolygonMeshData& mesh,
                                      const CBoneList& bones) {
    CSmartPtr<CRenderMesh> result(new CRenderMesh);
    result->m_Name = name;
    FillRenderSkeleton(mesh, bones, result->m_skeleton);
    CSceneObjectData& object = result->m_sceneObjects.emplace_back();
    for (int material = 0; material < mesh.GetMaterialCount(); ++material) {
        const CUtlVector<FaceHandle_t> faces = mesh.GetFacesWithMaterial(material);
        if (faces.empty()) continue;
        object.m_drawCalls.emplace_back().m_material =
            FindMaterial(GetDefaultMaterial(document, mesh.GetMaterialName(material)));
        const AABB_t& bounds = object.m_drawBounds.emplace_back(GetFaceBounds(mesh, faces));
        object.m_vMinBounds = VectorMin(object.m_vMinBounds, bounds.m_vMinBounds);
        object.m_vMaxBounds = VectorMax(object.m_vMaxBounds, bounds.m_vMaxBounds);
    }
    return result;
}

void AddSettings(const CModelDoc& document, LoadedModel_t& loaded, CModelDocErrorList& errors) {
    KeyValues3 settings(KV3BasicType::Table);
    for (const auto* node : GetNodes<CModelDocNode>(document)) node->WriteModelKeyValues(settings);
    if (!loaded.m_Model.LoadSettings(settings))
        errors.ReportWarning(nullptr, "Some of the settings for the game can't be read: see the log");
    CUtlString problem;
    std::string text;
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
        if ((!spawn && !node->IsExactClass("DynamicConfig")) || node->GetConfigNodes().empty()) continue;
        if (CModelConfig* config = context.Build(*node)) config->m_bTopLevel = true;
        if (!spawn) continue;
        list->m_bHideMaterialGroupInTools = spawn->m_bHideMaterialGroupInTools;
        list->m_bHideRenderColorInTools = spawn->m_bHideRenderColorInTools;
    }
    for (auto& config : context.m_Configs) list->m_Configs.push_back(std::move(config));
    if (!list->m_Configs.empty()) data.m_pModelConfigList = std::move(list);
}

// Data of the model that handles lead to as if it were a resource of the host. One reference stays, so that no host
// releases it.
struct OwnResource {
    CUtlString name;
    ResourceBinding_t binding{.referenceCount = 1};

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
struct CompleteModel : OwnResources, LoadedModel_t {};

// Of a document in which no node stands for others any more.
void FillModel(const CModelDoc& document, const char* path, CompleteModel& loaded, CModelDocErrorList& errors) {
    const CBoneList bones = GatherSkeleton(document);
    ModelBuildData_t build{.m_sName = path, .m_Skeletons = {MakeSkeleton(bones)}};
    if (const auto* list = dynamic_cast<const CModelDocBoneMarkupList*>(document.FindSingletonNode("BoneMarkupList")))
        build.m_sRootBone = list->m_PrimaryRootBone;
    CUtlVector<CUtlString> materials;
    CUtlVector<ModelDocNamedMesh_t> nodes;
    GetNamedMeshes(document, nodes);
    for (const ModelDocNamedMesh_t& node : nodes) {
        if (node.m_pNode->IsDisabledInHierarchy()) continue;
        matrix3x4_t place;
        node.m_pNode->GetTransform(&place);
        for (const CPolygonMeshData* source : node.m_Meshes) {
            const auto mesh = std::make_shared<CPolygonMeshData>(*source);
            TransformPolygonMeshData(*mesh, place);
            build.m_Meshes.push_back({MakeRenderMesh(document, node.m_Name, *mesh, bones)});
            loaded.m_Meshes.push_back(mesh);
            for (int i = 0; i < mesh->GetMaterialCount(); ++i) AppendNewName(materials, mesh->GetMaterialName(i));
        }
    }
    if (!build.m_Meshes.empty()) {
        if ((loaded.m_pMorphs = MakeMorphSet(document, errors)))
            build.m_Meshes[0].m_pMesh->m_morphSet = loaded.m_MorphResource.Fill(path, "kmorf", loaded.m_pMorphs.Get());
        AddAttachments(document, *build.m_Meshes[0].m_pMesh, errors);
        AddConstraints(document, bones, *build.m_Meshes[0].m_pMesh);
        AddHitBoxSets(document, bones, loaded.m_Meshes, *build.m_Meshes[0].m_pMesh);
    }
    AddPhysics(document, bones, loaded.m_Physics, errors);
    loaded.m_Physics.m_pFeModel = MakeCloth(document, bones, errors);
    if (!loaded.m_Physics.m_parts.empty() || loaded.m_Physics.m_pFeModel) build.m_pPhysics = &loaded.m_Physics;
    SetLevelsOfDetail(document, build.m_Meshes, loaded.m_Data, errors);
    loaded.m_Model = AssembleModel(build);
    if (build.m_pPhysics)
        loaded.m_Model.m_hPhysicsData = loaded.m_PhysicsResource.Fill(path, "kphys", &loaded.m_Physics);
    AddBodyGroups(document, loaded.m_Model, loaded.m_Data, errors);
    AddModelInfo(document, loaded.m_Model, loaded.m_Data.m_modelInfo);
    AddMaterialGroups(document, materials, loaded.m_Model);
    loaded.m_Data.m_name = path;
    AddSettings(document, loaded, errors);
    AddConfigurations(document, loaded.m_Data, errors);
    loaded.m_Model.m_pConfigurations = loaded.m_Data.m_pModelConfigList.get();
    if (const auto* root = dynamic_cast<const CModelDocRoot*>(document.GetRootNode()))
        loaded.m_Model.m_sAnimGraph = root->m_AnimGraphName;
    AddMaterialAttributes(document, loaded.m_Model, loaded.m_Data);
    AddSequences(document, bones, loaded.m_Model, errors);
    for (const auto* node : GetNodes<CModelDocAnimIncludeModel>(document))
        loaded.m_Data.m_refAnimIncludeModels.emplace_back(FindResource(ResourceType("kmdl"), node->m_Model));
}

} // namespace

std::shared_ptr<const LoadedModel_t> LoadModel(const CModelDoc& document, const char* path,
                                               IModelDocMeshFileLoader& files, CModelDocErrorList& errors) {
    const std::unique_ptr<CModelDoc> copy = document.Clone(MODELDOC_NO_UNDO);
    CModelDocErrorList ownErrors;
    Expansion expansion(*copy, path, files, ownErrors);
    auto loaded = std::make_shared<CompleteModel>();
    if (expansion.Run()) FillModel(*copy, path, *loaded, ownErrors);
    loaded->m_Dependencies = expansion.m_Dependencies;

    // The copy's nodes are gone when somebody reads the messages.
    const auto findOriginal = [&](const CModelDocNode* node) {
        return node && *node->GetName() ? document.FindNodeByQualifiedName(node->GetNameWithNamespace().c_str())
                                        : nullptr;
    };
    for (const auto& entry : ownErrors.m_Errors) errors.AddError(findOriginal(entry.m_pNode), entry.m_Text.c_str());
    for (const auto& entry : ownErrors.m_Warnings) errors.AddWarning(findOriginal(entry.m_pNode), entry.m_Text.c_str());
    return ownErrors.HasErrors() ? nullptr : loaded;
}
