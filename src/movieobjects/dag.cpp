/*
 * Converts the places of scene nodes between parent space and world space. A world matrix is found
 * recursively: GetAbsTransform takes the local transform through GetParentFrames, which asks
 * GetWorldMatrix for the position parent and the rotation parent, and these ask their own parents.
 * The setters go the other way, through WorldToLocal, and store the result in the transform.
 * During the recursion m_bIsInTurn ends cycles, and KnownPlaces holds matrices that were already
 * found.
 */
#include "movieobjects/dag.h"

#include "morv0/logging.h"
#include "movieobjects/elementlinks.h"
#include "movieobjects/mesh.h"
#include "movieobjects/rotations.h"

#include <unordered_map>

ELEMENT_CLASS(CDmeTransform, CDmElement)
ELEMENT_CLASS(CDmeDag, CDmElement)

// --- CDmeTransform --------------------------------------------------------------------------------------

matrix3x4_t CDmeTransform::GetTransform() const {
    const Quaternion rotation = m_Orientation.Get();
    if (HasAttribute("vscale", DmAttributeType_t::Vector3))
        return QuaternionMatrixScale(rotation, m_Position, GetValue<Vector>("vscale"));
    const float scale = HasAttribute("scale", DmAttributeType_t::Float) ? GetValue<float>("scale") : 1;
    return QuaternionMatrixUniformScale(rotation, m_Position, scale);
}

void CDmeTransform::SetTransform(const matrix3x4_t& transform) {
    m_Orientation = RotationOf(transform);
    m_Position = transform.Position();

    const Vector scale = MatrixColumnLengths(transform);
    const auto [low, high] = std::minmax({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
    const bool isUniform = high - low <= 0.0001f;
    // Columns of length 1.0005 each count as unscaled and leave the attributes alone. Lengths of
    // 1, 1 and 1.0005 differ by more than 0.0001, so they don't stop here and are written to
    // "vscale".
    if (isUniform && std::abs(high - 1) <= 0.001f) return;
    // A scale for each axis that is there already would hide the one for all.
    if (!isUniform || HasAttribute("vscale", DmAttributeType_t::Vector3))
        SetValue("vscale", scale);
    else
        SetValue("scale", high);
}

CDmeDag* CDmeTransform::GetDag() const {
    return FindReferrer<CDmeDag>(*this, {.attribute = "transform", .sameFileOnly = true});
}

void CDmeTransform::OnAttributeChanged(CDmAttribute* attribute) { NotifyReferringElements(GetHandle(), attribute); }

// --- Parents --------------------------------------------------------------------------------------------

// Copies of the node, and walks from it, leave the other parent alone.
void CDmeDag::Resolve() {
    if (CDmAttribute* overrideParent = GetAttribute("overrideParent"))
        overrideParent->AddFlag(DMATTRIBUTE_NEVER_FOLLOW);
}

CDmeDag* CDmeDag::GetParent() const { return FindReferrer<CDmeDag>(*this, {.attribute = "children"}); }

CUtlVector<CDmeDag*> CDmeDag::GetAncestors() const {
    CUtlVector<CDmeDag*> ancestors;
    // The check for known nodes ends the walk in a cycle. If A and B are children of each other,
    // the ancestors of A are B and A itself.
    for (CDmeDag* next = GetParent(); next && !ancestors.HasElement(next); next = next->GetParent())
        ancestors.push_back(next);
    return ancestors;
}

CDmeDag* CDmeDag::GetOverrideParent() const {
    return m_bDisableOverride ? nullptr : GetValueElement<CDmeDag>("overrideParent");
}

CDmeDag* CDmeDag::GetPositionParent() const {
    CDmeDag* parent = GetOverrideParent();
    return parent && GetValue<bool>("overridePos") ? parent : GetParent();
}

CDmeDag* CDmeDag::GetRotationParent() const {
    CDmeDag* parent = GetOverrideParent();
    return parent && GetValue<bool>("overrideRot") ? parent : GetParent();
}

// World matrices found so far, by node. Where nodes have two different parents, the walks up can
// double at each level, and ten such levels could take 1024 of them. Entries aren't refreshed, so
// no node may move while they are in use.
struct KnownPlaces {
    std::unordered_map<const CDmeDag*, matrix3x4_t> matrices;
};

static matrix3x4_t GetWorldMatrix(const CDmeDag* node) {
    if (!node) return {};
    KnownPlaces* known = CSharedInCall<KnownPlaces>::Get();
    if (!known) return node->GetAbsTransform();
    if (const auto found = known->matrices.find(node); found != known->matrices.end()) return found->second;
    const matrix3x4_t matrix = node->GetAbsTransform();
    known->matrices.emplace(node, matrix);
    return matrix;
}

matrix3x4_t CDmeDag::GetRotationParentWorldMatrix() const { return GetWorldMatrix(GetRotationParent()); }

CDmeDag::Frames CDmeDag::GetParentFrames() const {
    // The flag stays set while the parents are asked. If the recursion comes back to this node, it
    // gets default frames instead of running on without end.
    const CTurn turn(m_bIsInTurn);
    if (!turn) return {}; // it is its own ancestor
    const CDmeDag *forPosition = GetPositionParent(), *forRotation = GetRotationParent();
    if (forPosition == forRotation) {
        const matrix3x4_t both = GetWorldMatrix(forPosition);
        return {both, both};
    }
    // This has to exist before the two calls below, so that ancestors common to both parents are
    // computed once.
    const CSharedInCall<KnownPlaces> places;
    return {GetWorldMatrix(forPosition), GetWorldMatrix(forRotation)};
}

Vector CDmeDag::PlaceInRotationParent(const Vector& local) const {
    if (GetPositionParent() == GetRotationParent()) return local;
    const Frames frames = GetParentFrames();
    // The way leads through the world. With the position parent at (10, 0, 0) and the rotation
    // parent at (4, 0, 0), neither turned nor scaled, (1, 0, 0) becomes (11, 0, 0) and then (7, 0,
    // 0).
    return Inverse(frames.rotation).TransformVector(frames.position.TransformVector(local));
}

matrix3x4_t CDmeDag::GetParentWorldMatrix() const {
    const CDmeDag* other = GetOverrideParent();
    const bool forPosition = other && GetValue<bool>("overridePos"),
               forRotation = other && GetValue<bool>("overrideRot");
    if (forPosition == forRotation) return GetWorldMatrix(forPosition ? other : GetParent());

    Warning("CDmeDag::GetParentWorldMatrix called on a dag that has different rotation and translation override "
            "parents - result will be incorrect!\n");
    // The override parent can't be null here: the two flags differ, and either is true only when
    // there is one.
    const matrix3x4_t parent = GetWorldMatrix(GetParent()), otherWorld = other->GetAbsTransform();
    if (forRotation) return QuaternionMatrix(RotationOf(otherWorld), parent.Position());
    const CDmeTransform* transform = m_Transform;
    if (!transform) return parent;
    const Quaternion local = transform->m_Orientation.Get();
    // This is the world matrix the node is meant to get. Multiplying it by the inverse of the
    // local matrix, taken without scale, gives the parent matrix that leads back to it.
    const matrix3x4_t world =
        QuaternionMatrix(MultiplyAligned(RotationOf(parent), local), otherWorld.Position() + transform->m_Position);
    return Concat(world, Inverse(QuaternionMatrix(local, transform->m_Position)));
}

// --- Places ---------------------------------------------------------------------------------------------

matrix3x4_t CDmeDag::GetLocalTransform() const {
    const CDmeTransform* transform = m_Transform;
    return transform ? transform->GetTransform() : matrix3x4_t();
}

// The position goes through one matrix and all else through the other. They may be the same.
static matrix3x4_t ConcatInFrames(const matrix3x4_t& forPosition, const matrix3x4_t& forRotation,
                                  const matrix3x4_t& matrix) {
    matrix3x4_t result = Concat(forRotation, matrix);
    // Concat has put the position through the rotation's matrix, so column 3, the translation, is
    // replaced.
    result.SetColumn(3, forPosition.TransformVector(matrix.Position()));
    return result;
}

matrix3x4_t CDmeDag::ComputeAbsTransform(const matrix3x4_t& local) const {
    const Frames frames = GetParentFrames();
    return ConcatInFrames(frames.position, frames.rotation, local);
}

matrix3x4_t CDmeDag::WorldToLocal(const matrix3x4_t& world) const {
    const Frames frames = GetParentFrames();
    // Position and the rest went through separate matrices, so inverting each one separately
    // undoes ComputeAbsTransform.
    return ConcatInFrames(Inverse(frames.position), Inverse(frames.rotation), world);
}

Quaternion CDmeDag::GetAbsOrientation() const { return RotationOf(GetAbsTransform()); }

void CDmeDag::SetAbsTransform(const matrix3x4_t& world) {
    if (CDmeTransform* transform = m_Transform) transform->SetTransform(WorldToLocal(world));
}

void CDmeDag::SetAbsPosition(const Vector& position) {
    CDmeTransform* transform = m_Transform;
    if (!transform) return;
    matrix3x4_t world = GetAbsTransform();
    world.SetColumn(3, position);
    // WorldToLocal needs a whole matrix, but just the position is stored. Going through
    // SetTransform would also rewrite the orientation, and perhaps the scale, with recomputed
    // values.
    transform->m_Position = WorldToLocal(world).Position();
}

void CDmeDag::SetAbsOrientation(const Quaternion& orientation) {
    if (CDmeTransform* transform = m_Transform)
        transform->m_Orientation = RotationOf(WorldToLocal(QuaternionMatrix(orientation, GetAbsPosition())));
}
