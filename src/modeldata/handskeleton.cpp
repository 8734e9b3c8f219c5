/*
 * Answers questions about a fixed hand skeleton from two tables: the parent of each bone and one
 * pose of the left hand. MakePose mirrors that pose for the right hand and fills the bones at the
 * end with copies. Child lists and both poses are built by the first call that needs them and then
 * kept, so the spans handed out stay valid. Local transforms aren't stored but computed from a
 * bone and its parent at each call.
 */
#include "modeldata/handskeleton.h"

#include <array>
#include <vector>

static constexpr int kParents[kHandBones] = {-1, 0,  1,  2,  3,  4, 1,  6,  7,  8,  9, 1, 11, 12, 13, 14,
                                             1,  16, 17, 18, 19, 1, 21, 22, 23, 24, 0, 0, 0,  0,  0};

int GetHandBoneParent(int bone) { return bone >= 0 && bone < kHandBones ? kParents[bone] : -1; }

std::span<const int> GetHandBoneChildren(int bone) {
    static const auto children = [] {
        std::array<std::vector<int>, kHandBones> lists;
        // Starts at 1 because the root's parent is -1, which would index outside the lists.
        // Children come out in ascending order: those of bone 1 are 2, 6, 11, 16 and 21.
        for (int i = 1; i < kHandBones; ++i) lists[kParents[i]].push_back(i);
        return lists;
    }();
    return bone >= 0 && bone < kHandBones ? children[bone] : std::span<const int>();
}

// --- The pose -------------------------------------------------------------------------------------------

struct HandBone {
    Vector position;
    QuaternionStorage rotation;
};
static constexpr int kOwnBones = 26; // the others repeat them
static constexpr HandBone kLeftHand[kOwnBones] = {
    {{0, 0, 0}, {0.5, -0.5, -0.5, 0.5}},
    {{-0.0246342, 0.00629084, -0.00125686}, {0.5, 0.5, 0.5, 0.5}},
    {{0.971363, -0.698977, 1.14748}, {0.704294, 0.113287, 0.345129, -0.609936}},
    {{2.14913, -1.11728, 2.14642}, {0.710865, -0.0641019, 0.182062, -0.676324}},
    {{3.32645, -1.54649, 2.3654}, {0.692559, -0.172067, 0.0784153, -0.696136}},
    {{4.34779, -1.92875, 2.22136}, {0.692559, -0.172067, 0.0784153, -0.696136}},
    {{0.55753, -0.0550178, 0.828398}, {-0.986411, -0.0953988, -0.10392, 0.0842234}},
    {{3.07325, 0.392216, 1.40764}, {-0.990684, 0.0255255, -0.0928811, 0.0962602}},
    {{4.75152, 0.275154, 1.71393}, {-0.977491, 0.163154, -0.0785804, 0.10825}},
    {{5.66725, -0.0541013, 1.82987}, {-0.959551, 0.247727, -0.0688467, 0.114687}},
    {{6.38751, -0.461801, 1.89237}, {-0.959551, 0.247727, -0.0688467, 0.114687}},
    {{0.47, 0.0212, 0.3145}, {-0.993215, -0.0845175, -0.0185599, 0.0776953}},
    {{2.97196, 0.44031, 0.441503}, {-0.996112, 0.0371549, -0.00895293, 0.079378}},
    {{4.79662, 0.302251, 0.463349}, {-0.981247, 0.175425, 0.00218149, 0.0798515}},
    {{5.85706, -0.086381, 0.426853}, {-0.962223, 0.260279, 0.0091327, 0.0793575}},
    {{6.60903, -0.520897, 0.375623}, {-0.962223, 0.260279, 0.0091327, 0.0793575}},
    {{0.44, 0.0187, -0.1862}, {-0.992805, -0.0708174, 0.0654608, 0.0709777}},
    {{2.72666, 0.367986, -0.465629}, {-0.994035, 0.050703, 0.0736228, 0.062471}},
    {{4.37981, 0.214094, -0.722169}, {-0.977305, 0.188552, 0.0816006, 0.0516167}},
    {{5.37779, -0.17844, -0.917238}, {-0.957153, 0.273013, 0.0857888, 0.0443083}},
    {{6.10529, -0.626513, -1.08116}, {-0.957153, 0.273013, 0.0857888, 0.0443083}},
    {{0.41, -0.0641, -0.6583}, {-0.986299, -0.0513692, 0.142653, 0.0650056}},
    {{2.46115, 0.193636, -1.24894}, {-0.985208, 0.0692133, 0.149512, 0.047136}},
    {{3.68112, 0.0358893, -1.6374}, {-0.965987, 0.205654, 0.154617, 0.0258693}},
    {{4.34049, -0.259993, -1.87251}, {-0.944387, 0.289063, 0.156283, 0.0122951}},
    {{4.92852, -0.666592, -2.09923}, {-0.944387, 0.289063, 0.156283, 0.0122951}},
};

using HandPose = std::array<CTransform, kHandBones>;

static HandPose MakePose(bool isRight) {
    HandPose pose;
    for (int i = 0; i < kOwnBones; ++i) {
        const auto& [position, rotation] = kLeftHand[i];
        pose[i] = {position, 1, rotation};
        if (!isRight) continue;
        // Mirrors in the plane y = 0. A rotation seen in that mirror keeps y and w and changes the
        // sign of x and z.
        pose[i].position.y *= -1;
        // Root and wrist are turned alike in both hands; the fingers are mirrored.
        if (i > 1) pose[i].orientation = {-rotation.x, rotation.y, -rotation.z, rotation.w};
    }
    // Copies bones 4, 9, 14, 19 and 24: bone 28 takes 4 + 5 * 2 = 14. This runs after the loop
    // above so that the right hand copies bones that are already mirrored.
    for (int i = kOwnBones; i < kHandBones; ++i) pose[i] = pose[4 + 5 * (i - kOwnBones)];
    return pose;
}

std::span<const CTransform> GetHandReferencePose(int hand) {
    static const HandPose poses[2] = {MakePose(false), MakePose(true)};
    // Any number but 0 means the right hand.
    return poses[hand == 0 ? 0 : 1];
}

CTransform GetHandBoneLocalTransform(int hand, int bone) {
    const std::span<const CTransform> pose = GetHandReferencePose(hand);
    if (bone < 0 || bone >= kHandBones) return {};
    const int parent = kParents[bone];
    // Both transforms are relative to the same root, so the inverse of the parent's takes the bone
    // into the parent's space.
    return parent < 0 ? pose[bone] : ConcatCTransforms(InvertCTransform(pose[parent]), pose[bone]);
}
