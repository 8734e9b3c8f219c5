/*
 * Sets and moves the poses of map nodes and builds their matrices anew from origin, angles and
 * scales at each call. The setters share SetTransformMember, which tells helpers and listeners
 * only of real changes; the edit functions refuse locked nodes and values that are not finite
 * before they call them. Larger moves go down the tree through DoTransform, which reports the
 * children's changes but leaves the node's own to its caller.
 */
#include "datamodel/values.h"
#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/transformoperation.h"

// --- The node's own -------------------------------------------------------------------------------------

template <class Member, class Value> void CMapNode::SetTransformMember(Member CMapNode::*member, const Value& value) {
    if (this->*member == value) return;
    MarkModified();
    this->*member = value;
    for (const auto& helper : m_Helpers) helper->OnTransformChanged();
    OnNodeChanged(MAPNODE_CHANGED);
}

void CMapNode::SetOrigin(const Vector& origin) { SetTransformMember(&CMapNode::m_vecOrigin, origin); }
void CMapNode::SetScales(const Vector& scales) { SetTransformMember(&CMapNode::m_vecScales, scales); }

void CMapNode::SetAngles(const QAngle& angles) {
    QAngle normalized;
    for (int i = 0; i < 3; ++i)
        if (std::abs(angles[i]) >= 0.001f) normalized[i] = angles[i]; // also no numbers become 0
    // Only a negative yaw is wrapped: -450 becomes -90 and then 270, while 370 stays. Minus
    // infinity is left alone, as fmod would turn it into no number.
    if (normalized.y < 0 && std::isfinite(normalized.y)) {
        normalized.y = std::fmod(normalized.y, 360.0f);
        if (normalized.y < 0) normalized.y += 360;
    }
    SetTransformMember(&CMapNode::m_angAngles, normalized);
}

void CMapNode::SetOriginAndAngles(const Vector& origin, const QAngle& angles) {
    // When both differ, listeners are told twice, the first time with the old angles.
    SetOrigin(origin);
    SetAngles(angles);
}

void CMapNode::SetUniformScale(float scale) { SetScales({scale, scale, scale}); }

template <class Setter, class Value> void CMapNode::EditTransform(Setter setter, const Value& value) {
    if (m_bTransformLocked || !IsDmValueFinite(value)) return; // people type "nan", too
    (this->*setter)(value);
    if (const CMapDoc* document = IsLoading() ? nullptr : GetMapDoc()) document->FireEvent(kCoreAttributeChange);
}
void CMapNode::EditOrigin(const Vector& origin) { EditTransform(&CMapNode::SetOrigin, origin); }
void CMapNode::EditAngles(const QAngle& angles) { EditTransform(&CMapNode::SetAngles, angles); }
void CMapNode::EditScales(const Vector& scales) { EditTransform(&CMapNode::SetScales, scales); }
void CMapNode::EditUniformScale(const float& scale) { EditTransform(&CMapNode::SetUniformScale, scale); }

// --- Matrices -------------------------------------------------------------------------------------------

matrix3x4_t CMapNode::GetTransformMatrix() const {
    matrix3x4_t matrix;
    AngleMatrixWithPosition(m_angAngles, m_vecOrigin, matrix);
    return matrix;
}

matrix3x4_t CMapNode::GetInverseTransformMatrix() const {
    matrix3x4_t inverse;
    MatrixInvertRigid(GetTransformMatrix(), inverse);
    return inverse;
}

matrix3x4_t CMapNode::GetScaledTransformMatrix() const {
    matrix3x4_t matrix = GetTransformMatrix();
    if (UsesScale()) MatrixScaleByVector(m_vecScales, matrix);
    return matrix;
}

matrix3x4_t CMapNode::GetInverseScaledTransformMatrix() const {
    // Scaling breaks the rigid shape that the quick inverse counts on.
    if (!UsesScale()) return GetInverseTransformMatrix();
    matrix3x4_t inverse;
    MatrixInverseGeneral(GetScaledTransformMatrix(), inverse);
    return inverse;
}

QAngle CMapNode::GetTransformedAngles(const KMatrix& matrix, bool aroundOwnAxes) const {
    const matrix3x4_t turn = ExtractRotation(AffinePart(matrix));
    // The diagonal sums to 1 + 2 cos of the turn: 3 for none, 1 for 90 degrees. Near 3 the angles
    // are returned as they are, because the way through a matrix may give other numbers for the
    // same pose.
    if (turn.Column(0).x + turn.Column(1).y + turn.Column(2).z > 3 - 1e-6f) return m_angAngles;
    matrix3x4_t own, result;
    AngleMatrix(m_angAngles, own);
    // Multiplied on the right, the turn is about the node's own axes, on the left about those
    // outside it.
    aroundOwnAxes ? ConcatTransforms(own, turn, result) : ConcatTransforms(turn, own, result);
    return MatrixAngles(result);
}

// --- Changes of many nodes ------------------------------------------------------------------------------

void CMapNode::DoTransform(const KMatrix& matrix, bool withChildren) {
    MarkModified();
    const auto row = [&](int i) {
        return matrix[i][0] * m_vecOrigin.x + matrix[i][1] * m_vecOrigin.y + matrix[i][2] * m_vecOrigin.z +
               matrix[i][3];
    };
    const float w = row(3);
    // All rows are computed before the origin is written, since they read it. Without perspective
    // w is 1, so a move by 10 along x takes (1, 2, 3) to (11, 2, 3).
    m_vecOrigin = Vector(row(0) / w, row(1) / w, row(2) / w);
    if (withChildren)
        ForEachChildNode([&](CMapNode& child) {
            child.DoTransform(matrix);
            child.OnNodeChanged(MAPNODE_TRANSFORMED);
        });
    for (const auto& helper : m_Helpers) helper->OnTransformChanged();
    InvalidateBounds();
}

void CMapNode::Mirror(const Vector& normal, float distance) {
    const matrix3x4_t mirror = GetMirrorMatrix(normal, distance);
    matrix3x4_t matrix = GetTransformMatrix();
    const Vector x = mirror.RotateVector(matrix.Column(0)), z = mirror.RotateVector(matrix.Column(2));
    // For an unturned node mirrored along x, x becomes (-1, 0, 0), z stays (0, 0, 1), and y is z
    // cross x, (0, -1, 0): a half turn about z instead of a reflection.
    MatrixInitialize(matrix, {}, x, CrossProduct(z, x), z); // stays right-handed, and upright
    const matrix3x4_t move =
        ComputePoseDelta(m_vecOrigin, m_angAngles, mirror.TransformVector(m_vecOrigin), MatrixAngles(matrix));
    // Places in the keys of entities are mirrored as they are, while the node can only turn.
    auto* entity = ElementCast<CMapGameDataNode>(this);
    // Read before the move and written back after it, so that the mirror starts from the old
    // places whatever the move did to them.
    const auto places = entity ? entity->GetPositionKeys() : std::vector<std::pair<CUtlString, CUtlString>>();
    DoTransform(KMatrixFrom3x4(move), false);
    for (const auto& [key, value] : places) SetOwnKey(*entity, key.c_str(), value.c_str());
    if (!places.empty()) entity->TransformPositionKeys(mirror);
    OnNodeChanged(MAPNODE_TRANSFORMED);
}

void CMapNode::TransformChildrenByDelta(const Vector& oldOrigin, const QAngle& oldAngles) {
    // The node already has its new pose here. If it went unturned from (0, 0, 0) to (64, 0, 0), a
    // child moves by 64 along x.
    if (oldOrigin == m_vecOrigin && oldAngles == m_angAngles) return;
    const KMatrix matrix = KMatrixFrom3x4(ComputePoseDelta(oldOrigin, oldAngles, m_vecOrigin, m_angAngles));
    ForEachChildNode([&](CMapNode& child) {
        if (child.IsInstanceTarget()) return;
        // A child that is already in a transform keeps its state; the others get a begin and an
        // end of their own.
        const bool isInTransform = child.m_nTransformState != 0;
        if (!isInTransform) child.BeginTransform(1);
        child.DoTransform(matrix);
        child.OnNodeChanged(MAPNODE_TRANSFORMED);
        if (!isInTransform) child.EndTransform();
    });
}

void CMapNode::BeginTransform(int state) {
    m_nTransformState = state;
    if (CMapWorld* world = GetOwningWorld()) world->OnNodeChangedInWorld(*this); // rays may leave out what is dragged
    ForEachChildNode([state](CMapNode& child) { child.BeginTransform(state); });
}

void CMapNode::EndTransform() {
    // Children go first, so that everything below the node is back at state 0 when it reports its
    // own change.
    ForEachChildNode([](CMapNode& child) { child.EndTransform(); });
    m_nTransformState = 0;
    OnNodeChanged(MAPNODE_TRANSFORMED);
}
