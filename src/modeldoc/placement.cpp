/*
 * Looks up the frames of bones and attachments and uses them to scale, mirror and move the places
 * that a node stores. A node's GetPlaces returns pointers to its own members, so what
 * ModelDocPlaces_t writes lands in the node itself. ModelDocPlacement carries the parent's frame
 * and picks the conversion that goes with it. The node's own Translate and ApplyScaleAndMirror
 * wrap this work, with MarkModified before the values change and OnMembersChanged after.
 */
#include "modeldoc/placement.h"

#include "modeldoc/bone.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/members.h"
#include "modeldoc/modeldoc.h"

#include <cmath>

bool FindBoneTransform(const CModelDoc* document, const char* boneName, CTransform* out) {
    if (out) *out = {};
    const auto* bone =
        dynamic_cast<CModelDocBone*>(document ? document->FindNodeByName(NAMES_BONE, boneName) : nullptr);
    if (bone && out) *out = bone->GetWorldTransform();
    return bone;
}

bool FindAttachmentTransform(const CModelDoc* document, const char* attachmentName, CTransform* out) {
    if (out) *out = {};
    const CModelDocAttachment* attachment = FindAttachment(document, attachmentName);
    if (!attachment || !out) return attachment;
    CTransform parent;
    // The answer is ignored on purpose of the result: without that bone, parent is the identity
    // and the origin counts as model space. On an unrotated bone at (0, 0, 40) with scale 1, an
    // origin of (0, 0, 5) gives (0, 0, 45).
    FindBoneTransform(document, attachment->GetTargetName(), &parent);
    *out =
        ConcatCTransforms(parent, {attachment->m_vRelativeOrigin, 1, AngleQuaternion(attachment->m_aRelativeAngles)});
    return true;
}

ModelDocPlacement ModelDocPlacement::OfBone(const CModelDocNode& node, const char* boneName) {
    ModelDocPlacement placement;
    // A bone sets both flags, an attachment only m_bHasFrame; Convert hands m_bIsBone on to the
    // settings.
    placement.m_bHasFrame = placement.m_bIsBone = FindBoneTransform(node.GetDocument(), boneName, &placement.m_Frame);
    return placement;
}

ModelDocPlacement ModelDocPlacement::OfAttachment(const CModelDocNode& node, const char* attachmentName) {
    ModelDocPlacement placement;
    placement.m_bHasFrame = FindAttachmentTransform(node.GetDocument(), attachmentName, &placement.m_Frame);
    return placement;
}

void ModelDocPlacement::Convert(const CScaleAndMirrorSettings& settings, Vector& point) const {
    point = m_bHasFrame ? settings.TransformPointRelativeToParent(m_Frame, point, m_bIsBone)
                        : settings.TransformPoint(point);
}

void ModelDocPlacement::Convert(const CScaleAndMirrorSettings& settings, QAngle& angles) const {
    angles = m_bHasFrame ? settings.TransformQAngleRelativeToParent(m_Frame, angles, m_bIsBone)
                         : settings.TransformQAngle(angles);
}

void ModelDocPlacement::Convert(const CScaleAndMirrorSettings& settings, Vector& origin, QAngle& angles) const {
    if (m_bHasFrame)
        settings.TransformRelativeToParent(m_Frame, origin, angles, m_bIsBone);
    else
        settings.TransformAngles(origin, angles);
}

// --- What follows the model -----------------------------------------------------------------------------

void ModelDocPlaces_t::Translate(const Vector& delta) const {
    if (!m_Parent.IsInModelSpace()) return;
    for (Vector* point : m_Points) *point += delta;
}

void ModelDocPlaces_t::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) const {
    // Angles are converted together with the first point, which must exist then; further points
    // would stay as they are.
    if (m_pAngles)
        m_Parent.Convert(settings, *m_Points[0], *m_pAngles);
    else
        for (Vector* point : m_Points) m_Parent.Convert(settings, *point);
    // Multiplying on the right makes this a half turn about one of the frame's own axes. m_bIsBone
    // requires m_pAngles.
    if (m_bIsBone && settings.m_bFlipBoneForward)
        *m_pAngles = QuaternionAngles(QuaternionMultiply(AngleQuaternion(*m_pAngles), {0, 1, 0, 0}));
    // A scale of -2 turns a radius of 3 into 6, not -6.
    for (float* size : m_Sizes) *size *= std::abs(settings.m_flScale);
    if (!m_bIsBox) return;
    // Both corners are copied first, since writing the lowest would spoil the input for the
    // highest. Corners at x = 1 and 4 that became -1 and -4 end as -4 and -1.
    const Vector a = *m_Points[0], b = *m_Points[1]; // a mirrored box has them the wrong way round
    *m_Points[0] = VectorMin(a, b);
    *m_Points[1] = VectorMax(a, b);
}

void ModelDocPlaces_t::Move(const CTransform& change) const {
    for (Vector* point : m_Points) *point = change.TransformPoint(*point);
    if (m_pAngles) *m_pAngles = QuaternionAngles(QuaternionMultiply(change.orientation, AngleQuaternion(*m_pAngles)));
}

ModelDocPlaces_t CModelDocNode::GetPlaces() { return {}; }

void CModelDocNode::Translate(const Vector& delta) {
    const ModelDocPlaces_t places = GetPlaces();
    // Checked before MarkModified, so that a node that stays put isn't marked.
    if (places.m_Points.empty() || !places.m_Parent.IsInModelSpace()) return;
    MarkModified();
    places.Translate(delta);
    OnMembersChanged(false);
}

void CModelDocNode::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    const ModelDocPlaces_t places = GetPlaces();
    if (places.m_Points.empty() && places.m_Sizes.empty()) return;
    MarkModified();
    places.ApplyScaleAndMirror(settings);
    LimitModelNodeMembers(*this);
    OnMembersChanged(false);
}

CUtlString DescribeOnBone(const char* kind, const CUtlString& boneName) {
    return boneName.empty() ? CUtlString(kind) : CUtlString::CreateFormatted("%s: %s", kind, boneName.Get());
}
