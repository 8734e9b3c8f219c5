#pragma once
// A loaded model, as animation, editors and renderers ask about it.
//
// Queries with an index that doesn't exist give -1, 0, an empty text or no transform. Names are found in any letter
// case. Any number of threads may ask.

#include "modeldata/animationdata.h"
#include "modeldata/modelsettings.h"
#include "modeldata/modelskeleton.h"
#include "modeldata/morphset.h"
#include "modeldata/permmodeldata.h"
#include "modeldata/rendermesh.h"
#include "modeldata/sequence.h"
#include "modeldata/skeletalinput.h"
#include "morv0/keyvalues3.h"

#include <memory>
#include <optional>

class CModel : public CModelSkeleton {
public:
    CUtlString m_sName;

    // --- Meshes ------------------------------------------------------------------------------------------

    struct Mesh_t {
        CSmartPtr<CRenderMesh> m_pMesh; // null when it couldn't be loaded
        uint64_t m_nGroupMask = ~0ull;  // choices of the body groups show and hide groups of meshes
        uint8_t m_nLODMask = 0xff;      // bit k: it is drawn at level of detail k
        CUtlVector<uint16_t> m_Remap{}; // the model's bones, flex controllers and hitbox bones, as the mesh counts them
    };
    CUtlVector<Mesh_t> m_Meshes;
    uint64_t m_nDefaultMeshGroupMask = ~0ull;

    const CRenderMesh* GetRenderMesh(int mesh) const;
    const char* GetRenderMeshName(int mesh) const; // "<null>" for one that isn't there
    uint64_t GetMeshGroupMask(int mesh) const;     // all bits for one that doesn't exist
    int GetMaxLODLevel() const;                    // -1 when all meshes are drawn at all levels

    struct BodyGroup_t {
        CUtlString m_sName{};
        CUtlVector<uint64_t> m_ChoiceMasks{}; // the groups of meshes that each choice shows
    };
    CUtlVector<BodyGroup_t> m_BodyGroups;

    int FindBodyGroupIndex(std::string_view name) const;
    const char* GetBodyGroupName(int group) const;
    int GetBodyGroupChoiceCount(int group) const;
    uint64_t GetBodyGroupMask(int group) const; // of all its choices
    uint64_t GetBodyGroupChoiceMask(int group, int choice) const;

    // --- Materials ---------------------------------------------------------------------------------------

    using Material = CStrongHandle<InfoForResourceTypeIMaterial2>;
    // The first group has the materials that the meshes name, each other one what replaces them, in the same order.
    CUtlVector<MaterialGroup_t> m_MaterialGroups;

    CUtlVector<Material> GetMeshMaterials() const; // each once
    CUtlVector<Material> GetAllMaterials() const;  // with those of the groups
    CUtlVector<CUtlString> GetMaterialGroupNames() const;
    int FindMaterialGroupIndex(CUtlStringToken name) const;
    Material GetMaterialGroupMaterial(int group, const Material& meshMaterial) const; // none when it isn't replaced

    struct AnimatedMaterialAttribute_t {
        CUtlStringToken m_Name;
        CUtlVector<int> m_Parameters{}; // for each component, up to four
    };
    CUtlVector<AnimatedMaterialAttribute_t> m_AnimatedMaterialAttributes;

    // --- Attachments. Their handles count from 1; 0 is none ----------------------------------------------

    static constexpr int kNoBone = -1, kRootTransform = -2;
    struct Attachment_t {
        CUtlStringToken m_Name;
        CAttachment m_Attachment;
        int m_InfluenceBones[3] = {kNoBone, kNoBone, kNoBone};
    };
    CUtlVector<Attachment_t> m_Attachments;

    uint8_t FindAttachment(CUtlStringToken name) const;
    const char* GetAttachmentName(uint8_t handle) const;
    int GetAttachmentInfluenceCount(uint8_t handle) const;
    int GetAttachmentInfluenceBone(uint8_t handle, int influence) const;
    CTransform GetAttachmentInfluence(uint8_t handle, int influence) const; // the attachment, as the bone sees it
    CTransform ComputeAttachmentTransform(uint8_t handle, std::span<const CTransform> bones,
                                          const CTransform& root = {}) const;

    // --- Animations --------------------------------------------------------------------------------------

    CUtlVector<CSmartPtr<ISequence>> m_Sequences;

    bool IsValidSequence(int sequence) const { return m_Sequences.IsValidIndex(sequence); }
    // The first for an index that doesn't exist, and the empty sequence when there is none.
    const ISequence& GetSequence(int sequence) const;
    int LookupSequence(std::string_view name) const;
    // What tools show first: the one that model_default_preview_sequence_name names, a neutral pose, or an idle
    // animation.
    int GetDefaultPreviewSequence() const;
    // The host's number for the activity of the first sequence that shows it.
    int LookupActivity(std::string_view name) const;

    // The compressed frames. Damaged data are refused with a warning, and the model then has none.
    bool SetAnimationData(std::shared_ptr<const CModelAnimationData> data);
    const CModelAnimationData* GetAnimationData() const { return m_pAnimationData.get(); } // may be null

    // Shares of bones and morphs in layers and blends. Null for one that doesn't exist.
    const CModelAnimationData::WeightList_t* GetBoneMask(int mask) const;
    int FindBoneMaskIndex(std::string_view name) const;

    struct PoseParameter_t {
        CUtlString m_sName{};
        float m_flMin = 0, m_flMax = 1;
    };
    CUtlVector<PoseParameter_t> m_PoseParameters;
    float GetPoseParameterValue(int parameter, float fraction) const;

    // --- Morphs and what else is animated ----------------------------------------------------------------

    CUtlVector<CFlexController> m_Morphs;

    int FindMorphIndex(std::string_view name) const;

    struct AnimParameter_t {
        uint32_t m_nOffset = 0; // in its section of the pose data
        uint8_t m_nType = 0;
        CUtlString m_sName{}; // of the stream of frames that it comes from
    };
    static constexpr uint8_t kFloatParameter = 1;
    CUtlVector<AnimParameter_t> m_AnimParameters;

    // The pose of a model is one block of bytes: the transforms of the bones, the weights of the morphs, the animation
    // parameters.
    enum PoseSection { BONES, MORPHS, ANIM_PARAMETERS };
    int GetPoseDataCount(PoseSection section) const;
    size_t GetPoseDataOffset(PoseSection section) const;

    // --- What users choose from --------------------------------------------------------------------------

    const CModelConfigList* m_pConfigurations = nullptr; // for as long as the model is loaded; null: none
    CUtlString m_sAnimGraph;                             // its own, or ""

    // --- Settings for the game ---------------------------------------------------------------------------

    CUtlVector<CFootDefinition> m_Feet;
    CUtlVector<ModelLookAtChain_t> m_LookAtChains;
    std::optional<ModelMovementSettings_t> m_MovementSettings;
    std::optional<CVrSkeletalInputSettings> m_SkeletalInputSettings;
    KeyValues3 m_IKData;                             // chains of bones that reach for a target,
    mutable std::shared_ptr<const void> m_pIKChains; // and what the animation runtime makes of them: GetIKChains
    mutable bool m_bHasIKChains = false;

    // From the key values of the compiled model. What can't be read is logged, and the result is false.
    bool LoadSettings(const KeyValues3& keyValues);
    int GetFootCount() const { return m_Feet.Count(); }
    // A model without settings has the defaults, and the log says so: of the movement once.
    const ModelMovementSettings_t& GetMovementSettings() const;
    const CVrSkeletalInputSettings& GetSkeletalInputSettings() const;

    // --- Physics -----------------------------------------------------------------------------------------

    CStrongHandle<InfoForResourceTypeCPhysAggregateData> m_hPhysicsData; // empty when it has none

private:
    std::shared_ptr<const CModelAnimationData> m_pAnimationData;
    mutable bool m_bWarnedOfMovement = false;
};
