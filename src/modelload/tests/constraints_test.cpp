/*
 * Checks that bone constraints and joint limits survive scaling and mirroring. HelpedModel builds
 * a random document with a constraint of each kind and loads it with the wanted settings. The
 * first test solves the constraints on a pose and on its changed copy, and expects the results to
 * differ by just that change. The second does the same for the plane and hinge limits of joints,
 * without loading a model.
 */
#include "modeldata/boneconstraints.h"

#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/constraints/ikchains.h"
#include "modeldoc/constraints/posespace.h"
#include "modeldoc/meshnodes/modelmodifiers.h"
#include "testmodel.h"

#include <cmath>
#include <random>

namespace {

// A model whose helper bones follow its limb in every way that there is, each at a random place.
class HelpedModel {
public:
    // The constraint texts have to be complete before the document text is put together, because
    // Constraint also adds the bones that it moves to m_Bones and m_Helpers. The examples are
    // added to the document once that text is loaded.
    explicit HelpedModel(unsigned seed) : m_Random(seed) {
        // The inputs are made once and shared, so constraints that use the same text follow the
        // bone with the same random offset.
        const std::string target = Input("lower"), targets = target + Input("upper");
        std::string constraints = Constraint("Point", "", targets) + Constraint("Orient", "", target);
        // Each name gives one variant: an empty one puts the new bone under the root, and "loose"
        // leaves it without a parent.
        for (const char* bone : {"", "loose"})
            constraints +=
                Constraint("Parent", Member("translation_offset", 9) + Member("rotation_offset_xyz", 90), target, bone);
        for (int upType = 0; upType < 4; ++upType)
            constraints += Constraint(
                "Aim", Number("up_type", upType) + Member("up_vector", 1) + Member("aim_offset", 90), targets);
        for (const char* inverse : {"inverse = true ", ""})
            constraints += Constraint("Twist",
                                      inverse + Member("parent_bind_rotation", 90) + Member("child_bind_rotation", 90) +
                                          Member("up_vector", 1),
                                      Input("upper") + target);
        // Covers all nine pairs of axes: 5, for example, gives input axis 1 and slave axis 2.
        for (int axes = 0; axes < 9; ++axes)
            constraints +=
                Constraint("TiltTwist", Number("input_axis", axes / 3) + Number("slave_axis", axes % 3), target);
        for (int channel = 0; channel < 6; ++channel)
            for (const char* bone : {"", "loose"})
                constraints += Constraint("Morph",
                                          R"(target_morph_control = "smile" min_value = 3.0 max_value = 8.0 )" +
                                              Number("slave_channel", channel),
                                          "",
                                          bone);
        CUtlString error;
        EXPECT_TRUE(m_Document.LoadFromText(
            ModelText(
                R"({ _class = "RenderMeshList" children = [ { _class = "RenderPrimitiveBox" } ] }, { _class = "Skeleton" children = [ )" +
                m_Bones + Bone("root", Bone("upper", Bone("lower", "")) + Bone("posed", "") + m_Helpers) + R"(] },
                { _class = "Attachment" name = "grip" parent_bone = "lower" )" +
                Member("relative_origin", 9) + Member("relative_angles", 90) + R"( },
                { _class = "AnimConstraintList" children = [ )" +
                constraints + "] }"),
            &error))
            << error;
        AddExamples();
    }

    // Works on a clone, so that the document stays without a modifier and each call starts from
    // the same model. Errors in the list fail the test, but the result is still returned, so
    // callers must check it for null.
    std::shared_ptr<const LoadedModel_t> Load(const CScaleAndMirrorSettings& settings) {
        const std::unique_ptr<CModelDoc> copy(m_Document.Clone(MODELDOC_NO_UNDO));
        auto* modifier = copy->Create<CModelDocModelModifier_ScaleAndMirror>("", nullptr);
        modifier->m_flScale = settings.m_flScale;
        modifier->m_bMirrorX = settings.m_bMirrorX;
        modifier->m_bMirrorY = settings.m_bMirrorY;
        modifier->m_bMirrorZ = settings.m_bMirrorZ;
        modifier->m_bFlipBoneForward = settings.m_bFlipBoneForward;
        CModelDocErrorList errors;
        auto loaded = LoadModel(*copy, "models/helped.kmdl", GetMeshFileLoader(), errors);
        for (const auto& entry : errors.m_Errors) ADD_FAILURE() << entry.m_Text;
        return loaded;
    }
    // From -most up to most, so offsets go both ways.
    float GetNumber(float most) { return std::uniform_real_distribution<float>(-most, most)(m_Random); }
    Vector GetVector(float most) { return {GetNumber(most), GetNumber(most), GetNumber(most)}; }
    // The first angle stays within 80 degrees, away from the 90 at which the other two would turn
    // about the same axis.
    Quaternion GetRotation() { return AngleQuaternion({GetNumber(80), GetNumber(170), GetNumber(170)}); }

private:
    std::string Member(const char* name, float most) {
        return CUtlString::CreateFormatted(
            "%s = [ %f, %f, %f ] ", name, GetNumber(most), GetNumber(most), GetNumber(most));
    }
    static std::string Number(const char* name, int value) {
        return CUtlString::CreateFormatted("%s = %d ", name, value);
    }
    // The text ends with a comma, so that bones can simply be strung together as children or as
    // roots.
    std::string Bone(const char* name, const std::string& children) {
        return CUtlString::CreateFormatted(R"({ _class = "Bone" name = "%s" )", name) + Member("origin", 20) +
               Member("angles", 90) + "children = [ " + children + " ] }, ";
    }
    std::string Input(const char* bone) {
        return CUtlString::CreateFormatted(R"({ _class = "AnimConstraintBoneInput" parent_bone = "%s" )", bone) +
               Member("relative_origin", 9) + Member("relative_angles", 90) + " }, ";
    }
    // For a new bone, which may hang on nothing.
    std::string Constraint(const char* type, const std::string& members, const std::string& inputs,
                           const char* name = "") {
        // The running number is shared by both kinds, so names stay unique: the first bones are
        // "0", "1", "2" and "loose3". Here the bone is stored for the skeleton, while the returned
        // text holds only the constraint.
        const CUtlString bone = CUtlString::CreateFormatted("%s%d", name, m_nHelpers++);
        (*name ? m_Bones : m_Helpers) += Bone(bone.c_str(), "");
        // A weight of 0.7 lets the constraint act only in part, so the share that is left to the
        // bone's own place is tested too.
        return CUtlString::CreateFormatted(R"({ _class = "AnimConstraint%s" )", type) + members + "children = [ " +
               inputs +
               CUtlString::CreateFormatted(R"({ _class = "AnimConstraintSlave" parent_bone = "%s" weight = 0.7 )",
                                           bone.c_str()) +
               Member("relative_origin", 9) + Member("relative_angles", 90) + " } ] }, ";
    }
    // Adds the two constraints that learn from examples, one moving a bone and the other setting a
    // morph. Both watch the attachment "grip", which sits on the lower bone.
    void AddExamples() {
        auto* bones = m_Document.Create<CModelDocAnimConstraintPoseSpaceBone>("", nullptr);
        auto* morphs = m_Document.Create<CModelDocAnimConstraintPoseSpaceMorph>("", nullptr);
        bones->SetAttachmentName("grip");
        morphs->SetBoneName("lower");
        morphs->SetAttachmentName("grip");
        CBoneConstraintPoseSpaceBone& poses = bones->GetConstraintForModify();
        CBoneConstraintPoseSpaceMorph& weights = morphs->GetConstraintForModify();
        // The outputs have to exist before the examples, which refer to them by index 0.
        poses.AddOutputBone("posed");
        weights.AddOutputMorph("frown");
        poses.m_targets[0].m_vOffset = GetVector(9);
        poses.SetFalloff(20);
        weights.SetFalloff(20);
        // Both constraints get the same four points. The morph weights 0 to 3 differ, so that
        // mixing up the examples would change the result.
        for (int i = 0; i < 4; ++i) {
            const Vector point = GetVector(20);
            poses.SetOutputTransform(poses.AddInput(point), 0, {GetVector(20), 1, GetRotation()});
            weights.SetOutputWeight(weights.AddInput(point), 0, float(i));
        }
    }

    std::mt19937 m_Random;
    CModelDoc m_Document;
    std::string m_Bones, m_Helpers;
    int m_nHelpers = 0;
};

using ConstraintsTest = ModelDocTest;

} // namespace

// For each seed, solving the changed pose on the changed model must match solving the plain pose
// and changing it afterwards.
TEST_F(ConstraintsTest, MoveAScaledAndMirroredModelAsBefore) {
    for (unsigned seed = 0; seed < 3; ++seed) {
        HelpedModel helped(seed);
        // Poses have the bones of both models in the same order.
        const auto solve = [](const LoadedModel_t& loaded, std::vector<CTransform>& pose) {
            CModel& model = const_cast<CModel&>(loaded.m_Model); // without a mesh that has these morphs
            // Added before Bind, which gets the model with them, and in the order of the weights
            // below: "smile" is 0 and "frown" is 1.
            for (const char* name : {"smile", "frown"}) model.m_Morphs.push_back({name, 0, 1});
            std::vector<float> weights{0.4f, 0};
            // 1 Point, 1 Orient, 2 Parent, 4 Aim, 2 Twist, 9 TiltTwist and 12 Morph make 31, and
            // the two made from examples make 33. A constraint lost in loading shows up here.
            EXPECT_EQ(model.GetRenderMesh(0)->m_constraints.Count(), 33);
            for (const auto& constraint : model.GetRenderMesh(0)->m_constraints) {
                EXPECT_TRUE(constraint->Bind(model));
                // A constraint that does nothing would leave both models alike and pass the
                // comparison unnoticed.
                EXPECT_NE(constraint->Solve(model, pose, weights), ConstraintResult::Nothing);
            }
            model.m_Morphs.clear();
            // The weight of "frown", which starts at 0 and is the output of the morph examples.
            return weights[1];
        };
        // The plain model also goes through the modifier, with default settings.
        const auto plain = helped.Load({});
        ASSERT_TRUE(plain);
        std::vector<CTransform> before(plain->m_Model.GetNumBones());
        // Each bone gets a random place regardless of its parent. The untouched pose is kept,
        // because all 16 changed models start from it.
        for (CTransform& bone : before) bone = {helped.GetVector(30), 1, helped.GetRotation()};
        std::vector<CTransform> after = before;
        const float weight = solve(*plain, after);
        for (int mirrored = 0; mirrored < 16; ++mirrored) {
            const CScaleAndMirrorSettings settings{
                2, bool(mirrored & 1), bool(mirrored & 2), bool(mirrored & 4), bool(mirrored & 8)};
            const auto changed = helped.Load(settings);
            ASSERT_TRUE(changed);
            std::vector<CTransform> pose;
            for (const CTransform& bone : before) pose.push_back(settings.TransformCTransform(bone));
            // A morph weight is no place or direction, so it must come out the same and not
            // doubled.
            EXPECT_NEAR(solve(*changed, pose), weight, 0.01f);
            for (size_t i = 0; i < pose.size(); ++i) {
                const CTransform expected = settings.TransformCTransform(after[i]);
                const char* name = changed->m_Model.GetBoneName(int(i));
                // The poses are compared by index, which means something only while both models
                // order their bones alike.
                ASSERT_STREQ(name, plain->m_Model.GetBoneName(int(i)));
                EXPECT_LT((pose[i].position - expected.position).Length(), 0.05f) << name << ' ' << mirrored;
                // Each product is 1 when the directions agree, so the sum is then 2. The absolute
                // value also accepts -2, where both are reversed, which is a half turn about the
                // third axis. One reversed alone gives 0 and fails.
                EXPECT_GT(std::abs(DotProduct(QuaternionForward(pose[i].orientation),
                                              QuaternionForward(expected.orientation)) +
                                   DotProduct(QuaternionUp(pose[i].orientation), QuaternionUp(expected.orientation))),
                          1.999f)
                    << name << ' ' << mirrored;
            }
        }
    }
}

// Needs no document: the limits are changed directly and compared through the bone that they
// belong to, before and after.
TEST_F(ConstraintsTest, LimitTheJointsOfAMirroredModelAsBefore) {
    const CTransform bone{{1, 2, 3}, 1, AngleQuaternion({20, 50, 70})};
    const Vector point(7, -4, 9);
    for (int mirrored = 0; mirrored < 16; ++mirrored) {
        SCOPED_TRACE(mirrored);
        const CScaleAndMirrorSettings settings{
            2, bool(mirrored & 1), bool(mirrored & 2), bool(mirrored & 4), bool(mirrored & 8)};
        const CTransform changedBone = settings.TransformCTransform(bone);
        CModelDocIKJointConstraint_Plane plane;
        plane.SetAngles({10, 30, 0});
        plane.SetPosition({4, 5, 6});
        // Signed distance of a point from the plane, measured in the space of the parent. It reads
        // the plane by reference, so it follows later changes to it.
        const auto getDistance = [&](const CTransform& parent, const Vector& place) {
            const Vector seen = InvertCTransform(parent).TransformPoint(place);
            return DotProduct(seen, Vector(plane.m_Plane.x, plane.m_Plane.y, plane.m_Plane.z)) - plane.m_Plane.w;
        };
        // Must be taken before the plane is changed below.
        const float distance = getDistance(bone, point);
        plane.ApplyScaleAndMirror(settings);
        // Twice the distance, because the scale is 2. The sign must stay, or the joint would be
        // allowed on the other side of the plane.
        EXPECT_NEAR(getDistance(changedBone, settings.TransformPoint(point)), 2 * distance, 0.01f);
        // The angles and the position must still describe the same plane as its compiled form: the
        // normal times the position gives w.
        EXPECT_NEAR(DotProduct(AngleVectors(plane.m_qLocalAngles), plane.m_vLocalPosition), plane.m_Plane.w, 0.01f);

        for (const HingeAxis axis : {HingeAxis::Left, HingeAxis::Right, HingeAxis::Up, HingeAxis::Down}) {
            CModelDocIKJointConstraint_Hinge hinge;
            hinge.m_HingeAxis = axis;
            // Read before the change, as the hinge is modified in place.
            const Vector before = QuaternionRotate(bone.orientation, hinge.MakeCompiled()->GetHingeAxis());
            hinge.ApplyScaleAndMirror(settings);
            const Vector after = QuaternionRotate(changedBone.orientation, hinge.MakeCompiled()->GetHingeAxis());
            // What is mirrored turns the other way.
            const Vector expected = settings.TransformPoint(before) / (settings.FlipsWinding() ? -2.0f : 2.0f);
            // Dividing by 2 takes the scale out again, and the minus turns the axis round when the
            // winding flips. If only x is negated, an axis (1, 0, 0) becomes (-2, 0, 0) and,
            // divided by -2, is (1, 0, 0) again.
            EXPECT_LT((after - expected).Length(), 0.01f) << int(axis);
        }
    }
}
