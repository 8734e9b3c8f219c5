/*
 * Works out how a node shapes its path's curve, and carries that shape through type changes, turns
 * and mirroring. A handle comes from the node's own tangent type, or from the path's interpolation
 * when the path chooses, and from where the neighbours stand; segment lengths and exported
 * tangents are then computed from the handles. Changes of tangent types and keys go out through
 * OnNodeChanged. A node without a path still works: it counts as having its own tangents, has no
 * neighbours and exports no path keys.
 */
#include "mapdoc/helperfactory.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/transformoperation.h"
#include "mathlib/bezier.h"
#include "mathlib/kmatrix.h"
#include "morv0/parse.h"

ENUM_ROWS(BezierPathTangentType_t, PATH_TANGENTS)
CLASS(CMapPathNode, CMapEntity, .label = "Path Node")

CMapPath* CMapPathNode::GetPath() const { return ElementCast<CMapPath>(GetParent()); }

// --- Tangents -------------------------------------------------------------------------------------------

bool CMapPathNode::HasOwnTangents() const {
    const CMapPath* path = GetPath();
    return !path || path->m_InterpolationType == PathInterpolationType_t::Bezier;
}

Vector CMapPathNode::GetTangentHandle(Side side) const {
    const CMapPath* path = GetPath();
    const auto place = [this](const CMapPathNode* neighbor) { return (neighbor ? neighbor : this)->GetOrigin(); };
    Vector neighbor = place(path ? path->GetPreviousPathNode(this) : nullptr);
    Vector other = place(path ? path->GetNextPathNode(this) : nullptr);
    // From here `neighbor` is the node on the side of the handle and `other` the one across. Where
    // there is none the node itself stands in, so a linear handle at an open end is zero.
    if (side == OUTGOING) std::swap(neighbor, other);
    // The second branch can rely on a path, as a node without one has its own tangents.
    const auto type = HasOwnTangents() ? BezierTangent_t(side == INCOMING ? m_nInTangentType : m_nOutTangentType)
                                       : BezierTangent_t(path->m_InterpolationType);
    return ComputePathTangent(type, other, GetOrigin(), neighbor, side == INCOMING ? m_vInTangent : m_vOutTangent);
}

void CMapPathNode::SetTangentType(Side side, BezierPathTangentType_t type) {
    BezierPathTangentType_t& current = side == INCOMING ? m_nInTangentType : m_nOutTangentType;
    if (current == type) return;
    MarkModified();
    // Has to come before the type changes, since the handle depends on the current type.
    const Vector handle = GetTangentHandle(side);
    // Weighted keeps the handle whole, Unweighted only its direction: (3, 0, 4) is stored as it is
    // or as (0.6, 0, 0.8). For the other types the vector is cleared.
    const bool isStored = type == BezierPathTangentType_t::Weighted || type == BezierPathTangentType_t::Unweighted;
    (side == INCOMING ? m_vInTangent : m_vOutTangent) = !isStored ? Vector()
                                                        : type == BezierPathTangentType_t::Weighted
                                                            ? handle
                                                            : VectorNormalized(handle);
    current = type;
    OnNodeChanged(MAPNODE_CHANGED);
}

float CMapPathNode::GetSegmentLength() const {
    const CMapPath* path = GetPath();
    const CMapPathNode* next = path ? path->GetNextPathNode(this) : nullptr;
    if (!next) return 0;
    const Vector start = GetOrigin(), end = next->GetOrigin();
    if (path->m_InterpolationType == PathInterpolationType_t::Linear) return (end - start).Length();
    const Vector control[] = {start, start + GetTangentHandle(OUTGOING), end + next->GetTangentHandle(INCOMING), end};
    return MeasureCubicBezierLength(control, 1);
}

void CMapPathNode::DoTransform(const KMatrix& matrix, bool withChildren) {
    CMapEntity::DoTransform(matrix, withChildren); // which marks it
    // Tangents are offsets, so they take the rotation but not the move.
    for (Vector* tangent : {&m_vInTangent, &m_vOutTangent}) KMatrixRotateVector(matrix, *tangent, *tangent);
}

void CMapPathNode::Mirror(const Vector& normal, float distance) {
    const matrix3x4_t mirror = GetMirrorMatrix(normal, distance);
    // Mirrored from the old values and stored after the base call, so whatever that does to the
    // tangents is overwritten and they end up mirrored just once.
    const Vector in = mirror.RotateVector(m_vInTangent), out = mirror.RotateVector(m_vOutTangent);
    CMapEntity::Mirror(normal, distance); // which marks it
    m_vInTangent = in;
    m_vOutTangent = out;
    OnNodeChanged(MAPNODE_TRANSFORMED);
}

void CMapPathNode::CreateHelpers() {
    if (HasOwnTangents()) AttachEditorHelper(*this, "pathTangents");
    CMapEntity::CreateHelpers();
}

// --- What it says ---------------------------------------------------------------------------------------

void CMapPathNode::OnMemberChanged(const void* member) {
    CMapEntity::OnMemberChanged(member);
    const CMapDoc* document = member == &m_PathNodeName ? GetMapDoc() : nullptr;
    if (document) document->FireEvent(kMapNodeDescriptionChanged, this);
}

void CMapPathNode::OnKeyValueChanged(const char* key, const char* value) {
    CMapEntity::OnKeyValueChanged(key, value);
    if (GetPath()) OnNodeChanged(MAPNODE_CHANGED);
}

CUtlString CMapPathNode::GetDisplayName() const {
    const std::string name = *GetGameClassName() ? GetGameClassName() : "Path Node";
    return m_PathNodeName.IsEmpty() ? name : name + " <" + m_PathNodeName.Get() + ">";
}

Color CMapPathNode::GetRenderColor() const {
    int channels[3];
    const char* text = GetKeyValue("color_tint");
    // White stands for a missing tint and for one without three numbers.
    if (!text || ScanInts(text, channels) != 3) return {255, 255, 255, 255};
    return {uint8_t(channels[0]), uint8_t(channels[1]), uint8_t(channels[2]), 255};
}

Vector CMapPathNode::GetColorVector() const {
    const Color color = GetRenderColor();
    return Vector(color.r, color.g, color.b) * (1 / 255.0f);
}

ParticleSnapshot_t CMapPathNode::GetParticleSnapshot() const {
    const CMapPath* path = GetPath();
    return path ? path->GetParticleSnapshot() : ParticleSnapshot_t();
}

bool CMapPathNode::WriteEntityKeyValues(KeyValues& keys) const {
    if (!CMapEntity::WriteEntityKeyValues(keys)) return false;
    const CMapPath* path = GetPath();
    if (!path) return true;
    std::string id;
    // Joins the parts with colons: 3 and 7 become 3:7.
    for (const int part : path->GetNodeIDPath()) id += (id.empty() ? "" : ":") + std::to_string(part);
    keys.SetString("path_uniqueid", id);
    keys.SetInt("path_Index", path->GetPathNodeIndex(this));
    const matrix3x4_t toLocal = GetInverseTransformMatrix();
    for (const Side side : {INCOMING, OUTGOING}) {
        // Turned into the node's own axes; being an offset, it isn't moved. For an unrotated node
        // 3 units along x from the previous one, a linear incoming handle is -1 0 0, a third of
        // the way back.
        const Vector handle = toLocal.RotateVector(GetTangentHandle(side));
        keys.SetString(side == INCOMING ? "in_tangent_local" : "out_tangent_local",
                       CUtlString::CreateFormatted("%f %f %f", handle.x, handle.y, handle.z));
    }
    return true;
}

void CMapPathNode::InvalidateRenderables() {
    CMapEntity::InvalidateRenderables();
    if (CMapPath* path = GetPath()) path->InvalidateRenderables();
}

// A copy that is dragged towards the previous node belongs between the two, so that the path doesn't turn back.
void CMapPathNode::PrePlacementCloneFixup(CMapNode& clone, const Vector& displacement) const {
    auto* copy = ElementCast<CMapPathNode>(&clone);
    const CMapPath* path = GetPath();
    if (!copy || !path) return;
    // Gives 1 when the copy moves straight away from the neighbour, -1 when straight towards it, 0
    // without one.
    const auto awayFrom = [&](const CMapPathNode* neighbor) {
        if (!neighbor) return 0.0f;
        return DotProduct(VectorNormalized(displacement), VectorNormalized(GetOrigin() - neighbor->GetOrigin()));
    };
    copy->m_hSource = GetHandle();
    // For nodes at 0, 100 and 200, a copy of the middle one dragged by -50 scores -1 against 1 and
    // goes before it. A tie puts the copy after its source.
    copy->m_bBeforeSource = awayFrom(path->GetPreviousPathNode(this)) < awayFrom(path->GetNextPathNode(this));
}
