/*
 * Turns a reference to an animation file into an animation node when the model is compiled.
 * PrepareCompile loads the file, insists on exactly one take and a length within the limit, and
 * then copies the wanted frames into a new node. Frame rate, bone scale and direction are set on
 * that copy, and AdaptBones last fits its bones to the model. The reversed kind runs this whole
 * path and then turns the result around, while the geometry cache kind differs in how it is
 * loaded, picked and shown. Messages go to the error list, and a failed status ends the compile of
 * the node.
 */
#include "modeldoc/animation/animationfiles.h"

#include "animframes/bonespaces.h"
#include "animframes/frameranges.h"
#include "modeldoc/animation/animmodifiers.h"
#include "modeldoc/animation/gesturon.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/importing.h"

#include <set>

#define FILE_DESCRIPTION                                                                                               \
    "Reference to a content file that will resolve to one or more animations. (Plus additional document nodes such "   \
    "as skeleton bones etc.)"

CLASS(AnimHoldFrame_t, void)
MODEL_NODE(AnimFile, CModelDocAnimFile, CModelDocAnimBaseParams, .parents = {"AnimationList"}, .icon = "animation",
           .description = FILE_DESCRIPTION, .replacements = {"AnimReplacements"},
           .expands = MODELDOC_WITH_ANIMATION_FILES)
MODEL_NODE(AnimFileReverse, CModelDocAnimFileReverse, CModelDocAnimFile, .parents = {"AnimationList"},
           .icon = "animfilereverse",
           .description = "<p>Loads a content file containing animation keyframe data and resolves into animation data "
                          "which plays in reverse, i.e. backwards.</p><p>Works the same as AnimFile except the "
                          "direction of the animation data.</p><p>When specifying a sub frame range, the frame range "
                          "is pulled from the animation file before reversal.</p><p>For a typical walk style animation "
                          "with extracted motion, likely an AnimAlign to first frame of the original forward animation "
                          "will be required.</p>",
           .replacements = {"AnimReplacements"})
MODEL_NODE(GeoCacheAnimFile, CModelDocGeoCacheAnimFile, CModelDocAnimFile, .parents = {"AnimationList"},
           .icon = "geo_cache_anim_file", .description = FILE_DESCRIPTION, .expands = MODELDOC_NOT_LOADED)

static constexpr int kSourceFileReference = 10;

// --- Settings -------------------------------------------------------------------------------------------

static bool HasBoneScales(const CUtlString& file) {
    // Goes by the extension alone, in upper or lower case, so the file needn't exist or be loaded.
    const std::string extension = GetFileExtension(file);
    return K_stricmp_fast(extension, "fbx") == 0 || K_stricmp_fast(extension, "dmx") == 0;
}

void CModelDocAnimFile::Validate(CModelDocErrorList& errors, int pass) const {
    CModelDocAnimBaseParams::Validate(errors, pass);
    if (m_bImportBoneScales && !HasBoneScales(m_SourceFilename))
        errors.ReportWarning(this,
                             "Import Bone Scales only applies to FBX and DMX input files, will be ignored for %s files",
                             GetFileExtension(m_SourceFilename).c_str());
}

bool CModelDocAnimFile::IsAttributeHiddenByNode(IBaseToolAttr& attribute) const {
    // The name is the key that the header gives the field, so the two have to change together.
    return K_stricmp_fast(attribute.GetName(), "import_bone_scales") == 0 && !HasBoneScales(m_SourceFilename);
}

void CModelDocAnimFile::GetTagOptions(CUtlVector<CUtlString>& tags) const {
    tags.emplace_back("IgnoreWhenAutoGeneratingIKLocks");
    tags.emplace_back("DontGenerateFootstepEvents");
}

void CModelDocAnimFile::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddFileBrowseWizardStep(steps, "Pick the source animation file", "source_filename", EDIT_ANIMATION_FILE, true);
}

int CModelDocAnimFile::GetSourceReference(CUtlString* file) const {
    // A caller that wants just the kind of reference may pass null.
    if (file) *file = m_SourceFilename;
    return kSourceFileReference;
}

bool CModelDocGeoCacheAnimFile::GetDisplayText(CUtlString* text, int) const {
    *text = K_UnqualifiedFileName(m_SourceFilename);
    // False when no file has been picked.
    return !text->empty();
}

void CModelDocGeoCacheAnimFile::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // The key is the same as for other animation files, and the property of that name in the
    // header writes to m_SourceFilename, which PrepareCompile reads.
    AddFileBrowseWizardStep(steps, "Pick the source geo cache file", "source_filename", EDIT_GEOMETRY_CACHE_FILE, true);
}

// --- Frames ---------------------------------------------------------------------------------------------

const CModelDocAnim* GetOnlyAnimation(const CModelDoc* file, CModelDocErrorList& errors) {
    if (!file) return errors.ReportError(nullptr, "Invalid anim file"), nullptr;
    // Takes inside folders count too, so two takes in separate folders still make several.
    const auto animations = file->GetRootNode()->GetChildrenOfType<CModelDocAnim>(ModelDocDepth::All);
    if (animations.Count() == 1) return animations[0];
    // Only a warning here, but PrepareCompile takes the null as a failure.
    errors.ReportWarning(nullptr,
                         animations.empty() ? "No animation data found in source file"
                                            : "Multi-take source animations not supported");
    return nullptr;
}

bool CModelDocAnimFile::CheckLength(const CModelDocAnim& take, CModelDocErrorList& errors) const {
    // Counted in 64 bits, since the frame numbers and holds come from the document and their sum
    // could overflow an int. A negative end means the last frame and a negative start the first.
    // Frames 10 to 19 with a hold of 5 give 19 - 10 + 1 + 5 = 15. A hold counts even if its frame
    // is outside the range.
    const int64_t end = m_nEndFrame < 0 ? take.m_Frames.GetFrameCount() - 1 : m_nEndFrame;
    int64_t length = end - std::max(m_nStartFrame, 0) + 1;
    for (const AnimHoldFrame_t& hold : m_AnimHoldList) length += hold.m_nFrameCount;
    if (length <= kMaxAnimFrames) return true;
    errors.ReportError(
        this, "The animation would have %s frames, the limit is %d", std::to_string(length).c_str(), kMaxAnimFrames);
    return false;
}

void CModelDocAnimFile::TakeFrames(const CModelDocAnim& take, CModelDocAnim& animation,
                                   CModelDocErrorList& errors) const {
    AnimHoldFrames holds;
    // Holds of the same frame add up: 3 and 2 for frame 5 become 5. Those of no length are left
    // out, so that the test for an empty list below still finds the plain case.
    for (const AnimHoldFrame_t& hold : m_AnimHoldList)
        if (hold.m_nFrameCount > 0) holds[hold.m_nFrame] += hold.m_nFrameCount;
    // With no range and no holds, the take is copied whole.
    if (m_nStartFrame == -1 && m_nEndFrame == -1 && holds.empty()) return animation.CopyFrom(take, 0);
    animation.CopyFromAnim(take, 0, CAnimFrameData::COPY_SETTINGS);
    CBufferString problem;
    ExtractFrameRangeWithHolds(animation.m_Frames, take.m_Frames, m_nStartFrame, m_nEndFrame, holds, &problem);
    // The compile goes on with the frames that were extracted.
    if (!problem.IsEmpty()) errors.ReportWarning(this, "%s", problem.Get());
}

// Bones of models have names of letters, digits and underscores.
static void MakeBoneNamesValid(const CModelDocNode& node, CAnimFrameData& frames, CModelDocErrorList& errors) {
    // Bones and other streams are kept apart, so a bone may share its name with a stream of
    // another type. Names that differ only in case count as the same.
    std::set<CUtlString, NoCaseLess> bones, others;
    std::vector<std::pair<CAnimFrameStream*, CUtlString>> renamed;
    for (CAnimFrameStream* stream : frames.GetStreams()) {
        const bool isBone = stream->GetType() == MeshStreamType::Transform;
        const CUtlString name = stream->GetName(), valid = isBone ? MakeValidModelDocName(name) : name;
        // Suppose "arm.L" has to become "arm_L". If a bone "arm_L" came earlier, this one keeps
        // its old name and a warning is given. If it comes later, the rename is already queued and
        // the clash shows up in the loop below.
        if (valid != name && !bones.contains(valid))
            renamed.emplace_back(stream, valid);
        else if (valid != name)
            errors.ReportWarning(
                &node,
                "Cannot rename non-compliant animated bone name from \"%s\" to \"%s\", animation data will be lost",
                name.Get(),
                valid.Get());
        else if (!(isBone ? bones : others).insert(name).second)
            errors.ReportError(&node, "Non-unique animation %s stream name :: %s", stream->GetTypeName(), name.Get());
    }
    // Every new name is tested before the first stream is renamed, so a clash leaves all of them
    // as they were. Adding each name to the set also catches two bones that would end up with the
    // same one.
    for (const auto& [stream, name] : renamed)
        if (!bones.insert(name).second)
            return errors.ReportError(&node,
                                      "Couldn't rename animation streams to be ModelDoc compliant, duplicate stream "
                                      "names resulted");
    for (const auto& [stream, name] : renamed) stream->SetName(name);
}

// So that they don't move the mesh in another way.
static void RealignBones(CAnimFrameData& frames, const ModelDocBoneOffsets_t& offsets) {
    // In model space an offset turns just its own bone. Applied in local space, it would carry
    // over to the bones below. The frames go back to the space that they came in.
    const bool wasInModelSpace = frames.m_bModelSpace;
    ConvertToModelSpace(frames);
    for (CAnimFrameStream* stream : frames.GetStreamsOfType(MeshStreamType::Transform))
        if (const auto offset = offsets.find(stream->GetName()); offset != offsets.end())
            for (CTransform& value : stream->GetValues<CTransform>()) value = ConcatCTransforms(value, offset->second);
    if (!wasInModelSpace) ConvertToLocalSpace(frames);
}

void AdaptBones(const CModelDocNode& animation, CAnimFrameData& frames, ModelDocCompileExpansion& out) {
    CModelDocErrorList& errors = out.GetErrors();
    // The order matters: modifiers look bones up by their valid names, the prefix goes after that,
    // and the offsets are found by the names that result.
    MakeBoneNamesValid(animation, frames, errors);
    ApplyAnimModifiers(animation, frames, errors);
    StripBonePrefixFromStreams(frames, errors);
    if (out.m_pRealignedBones && !out.m_pRealignedBones->empty()) RealignBones(frames, *out.m_pRealignedBones);
}

ModelDocCompileStatus_t CModelDocAnimFile::PrepareCompile(IModelDocMeshFileLoader& context,
                                                          ModelDocCompileExpansion& out) {
    CModelDoc* document = GetDocument();
    if (!document) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*document, this);
    CModelDocErrorList& errors = out.GetErrors();
    // The take points into the document of this source, which therefore has to live until the
    // frames are copied.
    const CModelDocCompileSource source(context, m_SourceFilename.Get(), GetSourceLoadMode(), &errors);
    const CModelDocAnim* take = source.GetDocument() ? GetOnlyAnimation(source.GetDocument(), errors) : nullptr;
    // Tested before anything is replaced, so a take that is too long leaves no half-made animation
    // behind.
    if (!take || !CheckLength(*take, errors)) return MODELDOC_COMPILE_FAILED;
    auto* animation = out.Replace<CModelDocAnim>(*this, nullptr, take->GetName());
    if (!animation) return MODELDOC_COMPILE_FAILED;

    TakeFrames(*take, *animation, errors);
    // Naming the base class copies just the node part of this object, and leaves the frames taken
    // above alone.
    animation->CModelDocNode::CopyFrom(*this, 0);
    // The default of -1 keeps the rate that came with the file.
    if (m_flFrameRate >= 0) animation->m_Frames.SetFrameRate(m_flFrameRate);
    // A folder's name is passed on as a markup folder below the animation, unless the animation is
    // hidden.
    if (GetParent()->IsFolder() && !animation->m_bHidden)
        if (auto* folder = document->Create<CModelDocGesturonMarkupFolder>("", animation))
            folder->Set(&CModelDocGesturonMarkupFolder::m_sFolderName, GetParent()->GetName());
    out.Produce(animation); // modifiers among the children count

    if (!m_bImportBoneScales) animation->m_Frames.SetBoneScale(1);
    // The range has been cut by now, so frames 10 to 20 play from 20 down to 10.
    if (m_bReverse) animation->m_Frames.Reverse();
    AdaptBones(*animation, animation->m_Frames, out);
    return MODELDOC_COMPILE_PRODUCED;
}

ModelDocCompileStatus_t CModelDocAnimFileReverse::PrepareCompile(IModelDocMeshFileLoader& context,
                                                                 ModelDocCompileExpansion& out) {
    // Nodes that were in the list before this call belong to others and must not be turned around,
    // so the loop starts after them.
    const int first = out.m_Nodes.Count();
    const ModelDocCompileStatus_t status = CModelDocAnimFile::PrepareCompile(context, out);
    for (int i = first; i < out.m_Nodes.Count(); ++i)
        if (auto* animation = dynamic_cast<CModelDocAnim*>(out.m_Nodes[i])) animation->m_Frames.Reverse();
    return status;
}
