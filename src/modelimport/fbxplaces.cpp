/*
 * Turns an object's properties into the matrix that places it below its parent, and key curves
 * into values at a time. ReadProperties fills a table that starts out neutral; GetMatrix joins
 * this table with a pose, the object's own or one taken from curves. GetNearestBone reduces a
 * matrix to one turn, one scale and a position. Vectors are rows here, so the left factor of a
 * product acts first and the last row holds the position.
 */
#include "modelimport/fbxplaces.h"

#include "morv0/text.h"

#include <algorithm>
#include <cmath>

using Imath::M33d;
using Imath::M44d;
using Imath::V3d;

// Objects are hidden by a scale of 0.
constexpr double kLeastScale = 1e-5;

// --- Properties -----------------------------------------------------------------------------------------

const std::array<const char*, FbxPlace::PROPERTY_COUNT> FbxPlace::s_Names{
    "Lcl Translation",
    "Lcl Rotation",
    "Lcl Scaling",
    "GeometricTranslation",
    "GeometricRotation",
    "GeometricScaling",
    "RotationOffset",
    "RotationPivot",
    "ScalingOffset",
    "ScalingPivot",
    "PreRotation",
    "PostRotation",
    "RotationOrder",
    "RotationActive",
};

FbxPlace::FbxPlace() {
    m_Values.fill(V3d(0));
    m_Values[SCALING] = m_Values[MESH_SCALING] = V3d(1);
}

// May be called again on the same place: a record replaces just the numbers that it brings, so one
// with a single number changes X and keeps Y and Z.
void FbxPlace::ReadProperties(const FbxFile& file, const CFbxParseNode& owner) {
    for (const CFbxParseNode& list : owner.children) {
        if (!IsFbxPropertyList(list)) continue;
        for (const CFbxParseNode& record : list.children) {
            if (record.values.empty()) continue;
            const auto name = std::ranges::find(s_Names, record.values[0].text);
            if (name == s_Names.end()) continue;
            const std::vector<double> numbers = ReadFbxNumbers(file, record);
            std::copy_n(numbers.begin(), std::min(numbers.size(), size_t(3)), &m_Values[name - s_Names.begin()].x);
        }
    }
}

// --- Matrices -------------------------------------------------------------------------------------------

// By the format's number of the order, from 0 to 5.
static M33d GetRotation(const V3d& degrees, int order = 0) {
    constexpr int kAxes[][3] = {
        {0, 1, 2}, {0, 2, 1}, {1, 2, 0}, {1, 0, 2}, {2, 0, 1}, {2, 1, 0}}; // the first turns first
    M33d result;
    if (degrees == V3d(0)) return result;
    for (const int axis : kAxes[order]) {
        const double radians = degrees[axis] * (M_PI / 180), sine = std::sin(radians), cosine = std::cos(radians);
        // Rows are the images of the axes: 90 degrees about Z (axis 2) give next 0 and last 1, so
        // row 0 becomes (0, 1, 0) and X turns to Y.
        const int next = (axis + 1) % 3, last = (axis + 2) % 3;
        M33d turn;
        turn[next][next] = turn[last][last] = cosine;
        turn[next][last] = sine;
        turn[last][next] = -sine;
        result = result * turn;
    }
    return result;
}

// Keeps the sign and lifts 0 to 0.00001, so that the scaling can still be inverted.
static V3d GetScaling(const V3d& scaling) {
    V3d result = scaling;
    for (int axis = 0; axis < 3; ++axis)
        if (std::abs(result[axis]) < kLeastScale) result[axis] = std::copysign(kLeastScale, result[axis]);
    return result;
}

// Scales, turns and moves.
static M44d Compose(const V3d& scaling, const M33d& rotation, const V3d& position) {
    M44d result;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) result[row][column] = scaling[row] * rotation[row][column];
    for (int column = 0; column < 3; ++column) result[3][column] = position[column];
    return result;
}

M44d FbxPlace::GetMatrix(const FbxPose& pose) const {
    const V3d scaling = GetScaling(pose.scaling);
    M33d rotation;
    if (m_Values[ROTATION_ACTIVE].x != 0) {
        rotation = GetRotation(pose.rotation, int(std::clamp(m_Values[ROTATION_ORDER].x, 0.0, 5.0)));
        // The transpose of a turn is its inverse: the post-rotation is undone first, then the pose
        // turns, then the pre-rotation.
        if (m_Values[POST_ROTATION] != V3d(0)) rotation = GetRotation(m_Values[POST_ROTATION]).transposed() * rotation;
        if (m_Values[PRE_ROTATION] != V3d(0)) rotation = rotation * GetRotation(m_Values[PRE_ROTATION]);
    } else {
        rotation = GetRotation(pose.rotation);
    }
    // Where the object's origin goes: it is scaled about one pivot, then turned about the other.
    const V3d scaled = m_Values[SCALING_PIVOT] - m_Values[SCALING_PIVOT] * scaling + m_Values[SCALING_OFFSET];
    // With a scaling pivot of 10 on X, a scale of 2 and no offset, the origin has gone to 10 - 20
    // = -10 before it turns.
    const V3d turned =
        (scaled - m_Values[ROTATION_PIVOT]) * rotation + m_Values[ROTATION_PIVOT] + m_Values[ROTATION_OFFSET];
    return Compose(scaling, rotation, turned + pose.translation);
}

M44d FbxPlace::GetMeshMatrix() const {
    return Compose(
        GetScaling(m_Values[MESH_SCALING]), GetRotation(m_Values[MESH_ROTATION]), m_Values[MESH_TRANSLATION]);
}

M44d GetNearestBone(const M44d& matrix) {
    M33d rotation;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) rotation[row][column] = matrix[row][column];
    const V3d position(matrix[3][0], matrix[3][1], matrix[3][2]);
    double volume = rotation.determinant();
    // A negative determinant means mirroring; flipping one row takes it out.
    if (volume < 0) {
        for (int column = 0; column < 3; ++column) rotation[0][column] *= -1;
        volume = -volume;
    }
    // The cube root evens out stretching: scales of 1, 2 and 4 have a volume of 8 and become 2.
    // The negated test below also catches NaN, and objects hidden on all axes, which get no turn.
    const double scale = std::cbrt(volume);
    if (!(scale > kLeastScale * 1.001)) return Compose(V3d(kLeastScale), M33d(), position);
    rotation *= 1 / scale;
    constexpr int kMaxSteps = 50; // flat objects need some twenty
    for (int i = 0; i < kMaxSteps; ++i) {
        // The mean with the inverse transpose leaves a turn alone and pulls a stretch s to (s +
        // 1/s) / 2, as 2 to 1.25 and then 1.025, so the steps close in on the nearest turn.
        const M33d mean = (rotation + rotation.inverse().transposed()) * 0.5;
        const bool isRotation = mean.equalWithAbsError(rotation, 1e-12);
        rotation = mean;
        if (isRotation) break;
    }
    return Compose(V3d(scale), rotation, position);
}

// --- Curves ---------------------------------------------------------------------------------------------

FbxCurve ReadFbxCurve(const FbxFile& file, const CFbxParseNode& record) {
    const auto read = [&](const char* name) {
        const CFbxParseNode* const child = record.FindChild(name);
        return child ? ReadFbxNumbers(file, *child) : std::vector<double>();
    };
    const std::vector<double> times = read("KeyTime"), values = read("KeyValueFloat"), flags = read("KeyAttrFlags"),
                              flagCounts = read("KeyAttrRefCount"); // for how many keys each flag counts
    FbxCurve curve;
    // Flags come in runs: counts of 3 and 2 give keys 0 to 2 the first flag, 3 and 4 the second.
    // Keys beyond the counts keep the last one.
    size_t flag = 0;
    double flagEnd = flagCounts.empty() ? 0 : flagCounts[0];
    for (size_t i = 0; i < std::min(times.size(), values.size()); ++i) {
        while (double(i) >= flagEnd && flag + 1 < flagCounts.size()) flagEnd += flagCounts[++flag];
        const bool isHeld = flag < flags.size() && std::fmod(flags[flag], 4) >= 2; // the bit of value 2
        curve.keys.push_back({times[i], values[i], isHeld});
    }
    if (!std::ranges::is_sorted(curve.keys, {}, &FbxCurve::Key::time))
        std::ranges::stable_sort(curve.keys, {}, &FbxCurve::Key::time);
    return curve;
}

// Goes in straight lines between keys and holds the outer values beyond them; without keys it is
// 0. Of keys at the same time, the last counts.
double FbxCurve::GetValue(double time) const {
    // Files round their times, and a key that falls on a frame counts in it.
    constexpr double kRounding = 10'000;
    const auto next = std::ranges::upper_bound(keys, time + kRounding, {}, &Key::time);
    if (next == keys.begin()) return keys.empty() ? 0 : next->value;
    const Key& last = next[-1];
    if (next == keys.end() || last.isHeld) return last.value;
    // Thanks to the rounding, last may lie just after the time; the maximum then gives its own
    // value. The divisor is above 0, since next lies beyond the rounded time and last doesn't.
    return last.value + (next->value - last.value) * std::max(0.0, (time - last.time) / (next->time - last.time));
}
