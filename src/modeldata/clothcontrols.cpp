/*
 * Works out the places and rotations of a cloth's controls from the positions of its nodes.
 * ReconstructClothControls makes one Reconstruction over the caller's two arrays and runs its
 * steps in a fixed order. Offsets are applied to `in` itself, so the caller's input changes. The
 * nodes are then copied to `out`, where surfaces, ropes and twists correct the rotations. Tied
 * controls come last, because they read rotations and parents that the earlier steps have finished
 * in `out`.
 */
#include "modeldata/clothcontrols.h"

#include "mathlib/geometry.h"

#include <algorithm>
#include <Eigen/LU>
#include <Eigen/SVD>

namespace {

constexpr Vector kForward(1, 0, 0);

Quaternion Conjugate(const Quaternion& q) { return {-q.x, -q.y, -q.z, q.w}; }

float Dot(const Quaternion& a, const Quaternion& b) { return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w; }

// Not of length 1 yet.
Quaternion Mix(const Quaternion& a, const Quaternion& b, float t) {
    const float s = 1 - t;
    return {a.x * s + b.x * t, a.y * s + b.y * t, a.z * s + b.z * t, a.w * s + b.w * t};
}

Quaternion Normalized(Quaternion q) {
    QuaternionNormalize(q);
    return q;
}

Vector PerpendicularTo(Vector direction) {
    Vector tangent, bitangent;
    VectorPerpendicularBasis(direction, tangent, bitangent);
    return tangent;
}

// Cloths come from files: elements that name a control that isn't there are left out.
struct Reconstruction {
    const PhysFeModelDesc_t& cloth;
    const std::span<CTransform> in, out;
    // The least of the three sizes, so that an index that passes Exist is good for `in`, `out` and
    // the initial pose alike. The two members below are built from it and must stay after it.
    const size_t controls = std::min({in.size(), out.size(), cloth.m_InitPose.size()});
    const size_t nodes = std::min<size_t>(cloth.m_nNodeCount, controls);
    const size_t staticNodes = std::min<size_t>(cloth.m_nStaticNodes, nodes);

    template <class... Index> bool Exist(Index... index) const { return ((size_t(index) < controls) && ...); }
    const Vector& Position(size_t node) const { return in[node].position; }

    void ApplyOffsets(float scale);
    void PlaceNodes();
    void TurnNodesOfSurfaces();
    void TurnRopes();
    void Twist(const FeTwist_t& twist);
    void PlaceTiedControls();
    CTransform FitRotation(const FeFitMatrix_t& fit, std::span<const FeFitWeight_t> weights) const;
    void FitControls();
};

void Reconstruction::ApplyOffsets(float scale) {
    // Entries change `in` in list order, so a child moved here passes its new place on when it is
    // the parent in a later entry.
    for (const FeCtrlOffset_t& offset : cloth.m_CtrlOffsets) {
        if (!Exist(offset.nCtrlParent, offset.nCtrlChild)) continue;
        const CTransform& parent = in[offset.nCtrlParent];
        in[offset.nCtrlChild] = {parent.TransformPoint(offset.vOffset * scale), 1, parent.orientation};
    }
    for (const FeCtrlSoftOffset_t& offset : cloth.m_CtrlSoftOffsets) {
        if (!Exist(offset.nCtrlParent, offset.nCtrlChild)) continue;
        const Vector target = in[offset.nCtrlParent].TransformPoint(offset.vOffset * scale);
        Vector& position = in[offset.nCtrlChild].position;
        // flAlpha is the share of its own place that the child keeps: at 0.25, with the child at 0
        // and the target at 8 on an axis, it ends at 6.
        position = position * offset.flAlpha + target * (1 - offset.flAlpha);
    }
    for (const FeCtrlOsOffset_t& offset : cloth.m_CtrlOsOffsets) {
        if (!Exist(offset.nCtrlParent, offset.nCtrlChild)) continue;
        const CTransform& parent = in[offset.nCtrlParent];
        in[offset.nCtrlChild].orientation = parent.orientation;
        in[offset.nCtrlChild].position = parent.position - Vector(0, 20, 0);
    }
}

void Reconstruction::PlaceNodes() {
    for (const FeJiggleBone_t& bone : cloth.m_JiggleBones)
        if (Exist(bone.m_nNode)) out[bone.m_nNode] = in[bone.m_nNode];
    std::ranges::copy(in.first(nodes), out.begin());
}

// --- Surfaces and ropes ---------------------------------------------------------------------------------

void Reconstruction::TurnNodesOfSurfaces() {
    for (size_t i = cloth.m_nNodeBaseJiggleboneDependsCount; i < cloth.m_NodeBases.size(); ++i) {
        const FeNodeBase_t& base = cloth.m_NodeBases[i];
        if (!Exist(base.nNode, base.nNodeX0, base.nNodeX1, base.nNodeY0, base.nNodeY1)) continue;
        Vector y = Position(base.nNodeY1) - Position(base.nNodeY0);
        // Two nodes in one place give no direction, so Z stands in.
        if (y.LengthSqr() == 0) y = Vector(0, 0, 1);
        VectorNormalize(y);
        Vector x = Position(base.nNodeX1) - Position(base.nNodeX0);
        // Takes the part along y out of x to get a right angle: with y (0, 1, 0), x (3, 4, 0)
        // becomes (3, 0, 0). If almost nothing is left, some perpendicular has to do.
        x -= y * DotProduct(x, y);
        x = x.Length() <= 0.05f ? PerpendicularTo(y) : VectorNormalized(x);
        Quaternion rotation = AxesToQuaternion(x, y, CrossProduct(x, y));
        if (base.qAdjust.w != 1) rotation = QuaternionMultiply(rotation, base.qAdjust);
        out[base.nNode] = {Position(base.nNode), in[base.nNode].scale, rotation};
    }
}

void Reconstruction::TurnRopes() {
    // With two ropes of 3 and 2 nodes, m_Ropes begins with the ends 5 and 7; the first rope's
    // nodes are at 2 to 4, the second's at 5 and 6.
    size_t begin = cloth.m_nRopeCount; // the nodes stand behind the ends of all ropes
    for (size_t r = 0; r < std::min<size_t>(cloth.m_nRopeCount, cloth.m_Ropes.size()); ++r) {
        const size_t end = cloth.m_Ropes[r];
        // Each rope begins where the last one ended, so after a bad end none of the rest can be
        // found.
        if (end < begin || end > cloth.m_Ropes.size()) return;
        const std::span rope(cloth.m_Ropes.data() + begin, end - begin);
        begin = end;
        if (rope.size() < 2 || !std::ranges::all_of(rope, [&](uint16_t node) { return Exist(node); })) continue;

        // The X axis of the bones leads along the rope, or against it, as it does in the initial pose.
        const CTransform& first = cloth.m_InitPose[rope[0]];
        const Vector along = cloth.m_InitPose[rope[1]].position - first.position;
        const float sign = DotProduct(QuaternionRotate(first.orientation, kForward), along) < 0 ? -1 : 1;
        const auto aim = [&](size_t node, Vector direction) {
            const float length = direction.Length();
            out[node] = in[node];
            // Too short to give a direction, and the division below needs a length; the node keeps
            // its input rotation.
            if (length <= 0.03f) return;
            // The turn is added to the input rotation, so that the roll about the rope carries on
            // from it.
            const Vector forward = QuaternionRotate(in[node].orientation, kForward);
            out[node].orientation =
                QuaternionMultiply(RotationBetweenVectors(forward, direction * (sign / length)), in[node].orientation);
        };
        const size_t last = rope.back();
        if (rope[0] >= staticNodes) aim(rope[0], Position(rope[1]) - Position(rope[0]));
        for (size_t i = 1; i + 1 < rope.size(); ++i) aim(rope[i], Position(rope[i + 1]) - Position(rope[i]));
        // The last node has no next one to aim at. In a longer rope it takes the rotation of the
        // node before it, which the loop above has just set.
        if (rope.size() == 2)
            aim(last, Position(last) - Position(rope[0]));
        else
            out[last] = {Position(last), in[last].scale, out[rope[rope.size() - 2]].orientation};
    }
}

// --- Twists ---------------------------------------------------------------------------------------------

// Turns a node towards how it stood to another one in the initial pose. How far it rolls about the line between them,
// and how far it swings, is relaxed separately.
void Reconstruction::Twist(const FeTwist_t& twist) {
    const size_t node = twist.nNodeOrient, end = twist.nNodeEnd;
    if (!Exist(node, end)) return;
    const CTransform &rest = cloth.m_InitPose[node], &endRest = cloth.m_InitPose[end];
    const Vector axis =
        QuaternionRotate(Conjugate(rest.orientation), VectorNormalized(endRest.position - rest.position));

    Quaternion target = in[node].orientation;
    if (end != node) {
        // The turn that the end node has made since the initial pose, applied to this node's
        // initial rotation. It is read from `out`, so a twist earlier in the list that turned the
        // end node counts here.
        const Quaternion predicted = QuaternionMultiply(
            QuaternionMultiply(out[end].orientation, Conjugate(endRest.orientation)), rest.orientation);
        const Vector actual = QuaternionRotate(Conjugate(predicted), VectorNormalized(Position(end) - Position(node)));
        target = QuaternionMultiply(predicted, RotationBetweenVectors(axis, actual));
    }

    const float roll = twist.flTwistRelax, swing = twist.flSwingRelax;
    const Quaternion current = out[node].orientation;
    Quaternion result = target;
    if (roll + swing < 2) {
        // Both signs are the same rotation, but without this the blend could go the long way
        // round.
        if (Dot(current, target) < 0) target = -target;
        if (roll == swing) {
            result = Mix(current, target, roll);
        } else {
            const Quaternion delta = QuaternionMultiply(Conjugate(current), target);
            // Keeping w and only the part of the vector along the axis leaves the roll. The rest
            // is the swing, so that swung times rolled is delta again; the product below keeps
            // that order.
            const Vector aboutAxis = axis * DotProduct(axis, delta.XYZ());
            const Quaternion rolled = Normalized({aboutAxis.x, aboutAxis.y, aboutAxis.z, delta.w});
            const Quaternion swung = QuaternionMultiply(delta, Conjugate(rolled));
            result = QuaternionMultiply(
                current, QuaternionMultiply(Normalized(Mix({}, swung, swing)), Normalized(Mix({}, rolled, roll))));
        }
    }
    out[node] = {Position(node), in[node].scale, Normalized(result)};
}

// --- Controls that follow several nodes -----------------------------------------------------------------

void Reconstruction::PlaceTiedControls() {
    // The order only matters for a control that is listed twice: the entry nearer the front is
    // written last and stays.
    for (auto offset = cloth.m_ReverseOffsets.rbegin(); offset != cloth.m_ReverseOffsets.rend(); ++offset) {
        const size_t control = offset->nBoneCtrl;
        if (!Exist(control, offset->nTargetNode)) continue;
        // Puts the control where its offset ends at the node: unturned, with scale 1 and offset
        // (2, 0, 0), a node at (10, 0, 0) gives (8, 0, 0).
        out[control].position = Position(offset->nTargetNode) -
                                QuaternionRotate(out[control].orientation, offset->vOffset * in[control].scale);
    }
    FitControls();
    // After the fit, so that these nodes get back their input position whatever it has put there;
    // the rotation stays.
    for (const uint16_t node : cloth.m_LockToGoal)
        if (Exist(node)) out[node].position = Position(node), out[node].scale = in[node].scale;
    // Parents are read from `out`, so in a chain the upper link must be listed first.
    for (const FeCtrlOffset_t& offset : cloth.m_LockToParent) {
        if (!Exist(offset.nCtrlParent, offset.nCtrlChild)) continue;
        out[offset.nCtrlChild].position = out[offset.nCtrlParent].TransformPoint(offset.vOffset);
        out[offset.nCtrlChild].scale = in[offset.nCtrlParent].scale;
    }
}

// The rotation that brings the nodes from the initial pose closest to where they are. The identity when they all are in
// one place.
CTransform Reconstruction::FitRotation(const FeFitMatrix_t& fit, std::span<const FeFitWeight_t> weights) const {
    Vector center;
    float sum = 0;
    for (const FeFitWeight_t& weight : weights) {
        if (!Exist(weight.nNode)) continue;
        center += Position(weight.nNode) * weight.flWeight;
        sum += weight.flWeight;
    }
    // Written so that a sum that is NaN leaves here too.
    if (!(sum > 0)) return {};
    center *= 1 / sum;

    // Sums the products of where each node is now and where it was at rest, each about its own
    // center. The weight goes in once, through `now`.
    Eigen::Matrix3f moved = Eigen::Matrix3f::Zero();
    for (const FeFitWeight_t& weight : weights) {
        if (!Exist(weight.nNode)) continue;
        const Vector now = (Position(weight.nNode) - center) * weight.flWeight;
        const Vector rest = cloth.m_InitPose[weight.nNode].position - fit.vCenter;
        moved += Eigen::Vector3f(now.x, now.y, now.z) * Eigen::RowVector3f(rest.x, rest.y, rest.z);
    }
    if (!moved.allFinite()) return {};
    const Eigen::JacobiSVD<Eigen::Matrix3f> svd(moved, Eigen::ComputeFullU | Eigen::ComputeFullV);
    // Singular values come in falling order, so a first one near zero means that there is nothing
    // to fit a rotation to.
    if (svd.singularValues()[0] < 1.1920929e-07f) return {};
    Eigen::Matrix3f u = svd.matrixU();
    // The last column belongs to the smallest singular value, so flipping it costs the fit least.
    if ((u * svd.matrixV().transpose()).determinant() < 0) u.col(2) *= -1; // never mirrored
    const Eigen::Matrix3f rotation = u * svd.matrixV().transpose();
    const auto column = [&](int i) { return Vector(rotation(0, i), rotation(1, i), rotation(2, i)); };
    return {center, 1, AxesToQuaternion(column(0), column(1), column(2))};
}

void Reconstruction::FitControls() {
    size_t begin = 0;
    for (const FeFitMatrix_t& fit : cloth.m_FitMatrices) {
        // Ends count through one shared list: with ends 3 and 7, the second fit has weights 3 to
        // 6.
        const size_t end = fit.nEnd;
        if (end < begin || end > cloth.m_FitWeights.size()) return;
        const std::span weights(cloth.m_FitWeights.data() + begin, end - begin);
        begin = end;
        if (!Exist(fit.nNode)) continue;
        const float scale = in[fit.nNode].scale;
        // The fit gives the frame of the nodes, and fit.bone places the control in it. The
        // control's own scale is put in afterwards.
        out[fit.nNode] =
            ConcatCTransforms(FitRotation(fit, weights), {fit.bone.position * scale, 1, fit.bone.orientation});
        out[fit.nNode].scale = scale;
    }
}

} // namespace

void ReconstructClothControls(const PhysFeModelDesc_t& cloth, float scale, std::span<CTransform> in,
                              std::span<CTransform> out) {
    Reconstruction controls{cloth, in, out};
    controls.ApplyOffsets(scale);
    controls.PlaceNodes();
    controls.TurnNodesOfSurfaces();
    controls.TurnRopes();
    // Free nodes get their whole input back, undoing surfaces and ropes; a twist may still turn
    // them.
    for (auto node = cloth.m_FreeNodes.rbegin(); node != cloth.m_FreeNodes.rend(); ++node)
        if (controls.Exist(*node)) out[*node] = in[*node];
    for (const FeTwist_t& twist : cloth.m_Twists) controls.Twist(twist);
    controls.PlaceTiedControls();
}
