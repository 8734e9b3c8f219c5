// Blends of the poses in the frames of one file.

#include "animframes/bonespaces.h"
#include "animframes/frameranges.h"
#include "common/contentpaths.h"
#include "generatedparts.h"
#include "modeldoc/animation/blends.h"
#include "modeldoc/animation/generators.h"
#include "modeldoc/editorsupport.h"

// The pose names and the values -1, 0 and 1 promised in this description are made in
// PrepareCompile, so a change to one needs a change to the other.
MODEL_NODE(AnimTurn, CModelDocAnimTurn, CModelDocAnimBase, .features = FEATURE_TREL, .parents = {"AnimationList"},
           .icon = "animturn",
           .description =
               "Generates a turn layer from a 3 frame animation\n<ul>\n<li>Frame 0 :: Left Pose</li>\n<li>Frame 1 :: "
               "Center Pose</li>\n<li>Frame 2 :: Right Pose</li>\n</ul>\nIt will generate:\n<ul>\n<li>3 implicit "
               "animations\n<ul>\n<li>@<strong>&lt;NAME&gt;</strong>_lookFrame_0 :: ( Frame 0 ) - ( Frame 1 )</li>\n"
               "<li>@<strong>&lt;NAME&gt;</strong>_lookFrame_1 :: ( Frame 1 ) - ( Frame 1 ) - Note that this is an "
               "empty animation</li>\n<li>@<strong>&lt;NAME&gt;</strong>_lookFrame_2 :: ( Frame 2 ) - ( Frame 1 )</li>"
               "\n</ul>\n</li>\n<li>A pose parameter named \"turn\" by default with the range [-1, 1]</li>\n<li>A 1D "
               "Blend additive sequence with pose parameter values [-1, 0, 1]\n<ul>\n<li>[ @_lookFrame_0, "
               "@_lookFrame_1, @_lookFrame_2 ]</li>\n<li>The 1D Blend sequence should be applied to runs with an "
               "AddLayer <img src='game:tools/images/modeldoc_editor/outliner_icon_addlayer.png' /> node</li>\n</ul>\n"
               "</li>\n</ul>",
           .expands = MODELDOC_WITH_TURNS)
MODEL_NODE(2DBlendFromAnimation, CModelDoc2DBlendFromAnimation, CModelDocAnimBase, .parents = {"AnimationList"},
           .icon = "2dblendfromanimation", .description = "Node that takes an animation and resolves into a 2d blend",
           .expands = MODELDOC_WITH_BLENDS)

// --- Turns ----------------------------------------------------------------------------------------------

const char* CModelDocAnimTurn::GetReferenceName(int kind) const {
    // The pose parameter is this node's own reference; other kinds of name are left to the base
    // class.
    return kind == REFERENCE_POSE_PARAMETER ? m_sPoseParamName.Get() : CModelDocAnimBase::GetReferenceName(kind);
}

int CModelDocAnimTurn::GetSourceReference(CUtlString* file) const {
    return ReferToAnimationFile(m_SourceFilename, file);
}

void CModelDocAnimTurn::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAnimationFileWizardStep(steps);
    ModelDocWizardStep_t& step = steps.emplace_back();
    step.m_Kind = "set_initial_value";
    step.m_Parameters.SetMemberString("target_attribute", "pose_param_name");
    step.m_Parameters.SetMemberString("initial_value", "turn");
}

// The parameter from -1 to 1, which may be there already. Null when it has another range.
static const CModelDocPoseParam* GetTurnParameter(ModelDocCompileExpansion& out, const CModelDocNode& turn,
                                                  const char* name) {
    // Needs a turn that is in a document, which PrepareCompile checks before it calls this.
    CModelDocNode& list = *turn.GetDocument()->GetOrCreateSingletonNode("PoseParamList");
    // The cast gives null both when no child has this name and when the child is of another type;
    // either way the code goes on to add a parameter.
    if (const auto* parameter = dynamic_cast<CModelDocPoseParam*>(list.FindChildByName(name, true))) {
        // Exact comparison works here, as -1 and 1 have exact float values. Turns that name the
        // same parameter can share it.
        if (parameter->m_flMin == -1 && parameter->m_flMax == 1) return parameter;
        // A parameter from 0 to 1, for example, is reported and left as it is, because the blend's
        // values are fixed at -1, 0 and 1.
        out.GetErrors().ReportError(
            &turn,
            "PoseParam( %s ) node already defined but expected [ min, max ] == [ -1, 1 ], got [ %g, %g ]",
            name,
            double(parameter->m_flMin),
            double(parameter->m_flMax));
        return nullptr;
    }
    auto* parameter = AddPart<CModelDocPoseParam>(out, list, name);
    if (!parameter) return nullptr;
    parameter->m_flMin = -1;
    parameter->m_flMax = 1;
    return parameter;
}

// The index is the frame number in the source file, so the order of the rows matters: frame 0 is
// the left pose at -1. The note goes into the text on the pose, the weight into the blend.
static constexpr struct {
    const char* note;
    float weight;
} kTurnPoses[] = {{"Left", -1}, {"Center", 0}, {"Right", 1}};

// Turns the node into a 1D blend and three one-frame animations, each the difference between a
// source frame and frame 1. The file and the parameter are checked first, so a wrong file fails
// before anything is added to the document.
ModelDocCompileStatus_t CModelDocAnimTurn::PrepareCompile(IModelDocMeshFileLoader& context,
                                                          ModelDocCompileExpansion& out) {
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    // Lasts until the method returns, so the parts below are all made while it is in force. It
    // needs its name: an unnamed object would end on this line.
    const CModelDocSourceScope scope(*GetDocument(), this);
    CModelDocErrorList& errors = out.GetErrors();
    // The animation in take comes from the document of this source, so source has to stay in scope
    // for as long as take is used.
    const CModelDocCompileSource source(context, m_SourceFilename.Get(), MODELDOC_LOAD_ANIMATIONS, &errors);
    const CModelDocAnim* take = source.GetDocument() ? GetOnlyAnimation(source.GetDocument(), errors) : nullptr;
    if (!take) return MODELDOC_COMPILE_FAILED;
    if (take->m_Frames.GetFrameCount() != 3) {
        errors.ReportError(this,
                           "Invalid turn animation file specified, must contain exactly 3 frames, found %d frames",
                           take->m_Frames.GetFrameCount());
        return MODELDOC_COMPILE_FAILED;
    }
    const CModelDocPoseParam* parameter = GetTurnParameter(out, *this, m_sPoseParamName.Get());
    if (!parameter) return MODELDOC_COMPILE_FAILED;

    CModelDocNode& list = *GetDocument()->GetOrCreateSingletonNode("AnimationList");
    // Taken before the blend replaces this node, and used further down to name the three poses.
    const CUtlString name = GetName();
    auto* blend = out.Replace<CModelDoc1DBlend>(*this, &list);
    if (!blend) return MODELDOC_COMPILE_FAILED;
    blend->m_sPoseParamName = parameter->GetName();
    // The poses are differences from the center, so the blend has to be marked as a delta too.
    blend->m_bDelta = true;
    out.Produce(blend);

    CAnimFrameData frames;
    // A working copy, since AdaptBones changes the frames and take is const.
    frames.CopyFrom(take->m_Frames);
    AdaptBones(*blend, frames, out); // which has the children of this node
    const auto getPose = [&](CAnimFrameData& pose, int frame) {
        pose.CopyFrom(frames, CAnimFrameData::COPY_SETTINGS);
        // Both ends of the range are the same, which leaves a single frame. That frame has index 0
        // in the result, whatever its number was in the source.
        ExtractFrameRange(pose, frames, frame, frame);
        // The subtraction further down is done on local poses, so both the center and the pose
        // pass through here.
        ConvertToLocalSpace(pose);
    };
    CAnimFrameData center;
    getPose(center, 1);
    // A file with no path relative to the mod keeps the path it was given. The result is used just
    // for the notes on the poses.
    std::string file = GetModRelativePath(m_SourceFilename).value_or(m_SourceFilename);
    FixSlashes(file);
    // With i = 0 this makes @NAME_lookFrame_0 from frame 0 minus frame 1, at -1. With i = 1 the
    // center is subtracted from itself, which gives an empty difference at 0.
    for (int i = 0; i < 3; ++i) {
        const auto poseName = CUtlString::CreateFormatted("@%s_lookFrame_%d", name.Get(), i);
        auto* pose = AddPart<CModelDocAnim>(out, list, poseName.Get());
        if (!pose) return MODELDOC_COMPILE_FAILED;
        pose->SetNote(CUtlString::CreateFormatted(
                          "%s pose, i.e. frame %d from the 3 frame turn animation file with frame 1 subtracted :: %s",
                          kTurnPoses[i].note,
                          i,
                          file.c_str())
                          .Get());
        pose->m_bHidden = true;
        pose->m_flFadeInTime = pose->m_flFadeOutTime = 0;
        getPose(pose->m_Frames, i);
        // The 0 is the only frame in center, which was frame 1 of the file.
        SubtractFrame(pose->m_Frames, center, 0);
        // Has to follow the subtraction, which needs both poses in local space.
        ConvertToModelSpace(pose->m_Frames);
        pose->m_Frames.m_bAuxiliary = true;
        out.Produce(pose);
        blend->AddBlendItem(pose->GetName(), kTurnPoses[i].weight);
    }
    return MODELDOC_COMPILE_PRODUCED;
}

// --- Grids ----------------------------------------------------------------------------------------------

int CModelDoc2DBlendFromAnimation::GetSourceReference(CUtlString* file) const {
    return ReferToAnimationFile(m_SourceFilename, file);
}

void CModelDoc2DBlendFromAnimation::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAnimationFileWizardStep(steps);
    // As in the turn's wizard, the fields are reached by their keys, given as text.
    AddAttributePickerWizardStep(
        steps, "Pick the horizontal pose parameter:", "horizontal_pose_param_name", REFERENCE_POSE_PARAMETER, false);
    AddAttributePickerWizardStep(
        steps, "Pick the vertical pose parameter:", "vertical_pose_param_name", REFERENCE_POSE_PARAMETER, false);
}

// Builds a 3 by 3 grid from frames 0 to 8 around frame 4, with a further row from frame 10 if
// m_bHasUpFrame is set. The file is not loaded here, hence the unnamed loader: each pose refers to
// one frame of it. No pose is made from frame 9.
ModelDocCompileStatus_t CModelDoc2DBlendFromAnimation::PrepareCompile(IModelDocMeshFileLoader&,
                                                                      ModelDocCompileExpansion& out) {
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*GetDocument(), this);
    const CUtlString name = GetName();
    auto* folder = AddPart<CModelDocFolder>(out, *GetParent(), (name + "_folder").c_str());
    // If the folder could not be made, blend is null as well, so one check covers both.
    auto* blend = folder ? out.Replace<CModelDoc2DBlend>(*this, folder) : nullptr;
    if (!blend) return MODELDOC_COMPILE_FAILED;
    blend->m_bDelta = true;
    blend->m_sWeightListName = m_sWeightListName;

    const auto findParameter = [&](const CUtlString& name) {
        return dynamic_cast<const CModelDocPoseParam*>(GetDocument()->FindNodeByName(NAMES_GENERAL, name.Get()));
    };
    if (const CModelDocPoseParam* rows = findParameter(m_sVerticalParameter)) {
        blend->SetRowPoseParamName(m_sVerticalParameter.Get());
        // For a range of -90 to 90 third is 60, and with the up frame the rows lie at about -90,
        // -30, 30 and 90. Without it they are -90, 0 and 90.
        const float low = rows->m_flMin, high = rows->m_flMax, third = (high - low) * 0.33333334f;
        blend->AddRow(low);
        if (m_bHasUpFrame) blend->AddRow(low + third);
        blend->AddRow(m_bHasUpFrame ? high - third : high - (high - low) * 0.5f);
        blend->AddRow(high);
    }
    if (const CModelDocPoseParam* columns = findParameter(m_sHorizontalParameter)) {
        blend->SetColumnPoseParamName(m_sHorizontalParameter.Get());
        const float low = columns->m_flMin, high = columns->m_flMax;
        // Low, middle and high: a range of -45 to 45 gives -45, 0 and 45.
        for (const float weight : {low, high - (high - low) * 0.5f, high}) blend->AddColumn(weight);
    }
    // Creation is tried only when the layer is wanted, so without m_bAutoLayer this cannot fail.
    if (m_bAutoLayer && !out.Create("AnimAutoLayer", *this, name.Get(), blend)) return MODELDOC_COMPILE_FAILED;

    // The lambda captures this by reference. It is null while the zero pose is made, which is thus
    // left whole, and set for the poses after it, which get it subtracted.
    const CModelDocAnimFile* center = nullptr;
    const auto addPose = [&](const char* suffix, int frame) -> CModelDocAnimFile* {
        const auto poseName = CUtlString::CreateFormatted("@%s_%s", name.Get(), suffix);
        CModelDocAnimFile* pose = AddHiddenFile(out, *folder, poseName.Get(), m_SourceFilename, frame, frame);
        if (!pose || (center && !AddSubtraction(out, *pose, *center))) return nullptr;
        // These poses stay visible, unlike those of a turn.
        pose->m_bHidden = false;
        pose->m_sWeightListName = m_sWeightListName;
        return pose;
    };
    // Must come before the loop, or the grid poses would have nothing subtracted. The zero pose
    // itself is not put into the grid.
    center = addPose("zero", 4);
    if (!center) return MODELDOC_COMPILE_FAILED;
    // The up pose takes row 0, which moves the grid down by one.
    const int firstRow = m_bHasUpFrame ? 1 : 0;
    for (int frame = 8; frame >= 0; --frame) {
        const CModelDocAnimFile* pose = addPose(CUtlString::CreateFormatted("%d", frame).Get(), frame);
        if (!pose) return MODELDOC_COMPILE_FAILED;
        // Frame 8 lands in row 0, column 0, and frame 0 in row 2, column 2. Frame 4 is the middle,
        // an empty difference. With m_bRightToLeft the columns swap sides: frame 8 goes to column
        // 2 and frame 6 to column 0.
        const int row = 2 - frame / 3, column = m_bRightToLeft ? frame % 3 : 2 - frame % 3;
        blend->SetBlendAnim(firstRow + row, column, pose->GetName());
    }
    if (m_bHasUpFrame) {
        const CModelDocAnimFile* up = addPose("up", 10);
        if (!up) return MODELDOC_COMPILE_FAILED;
        // The same pose fills the whole row at the low end of the vertical parameter, so the
        // horizontal one makes no difference there.
        for (int column = 0; column < 3; ++column) blend->SetBlendAnim(0, column, up->GetName());
    }
    // Comes after the last SetBlendAnim, so the blend is complete when it is handed over.
    out.Produce(blend);
    return out.Produce(folder);
}
