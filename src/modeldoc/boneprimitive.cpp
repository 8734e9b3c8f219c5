/*
 * Changes the listed places and sizes through pointers to the node's own members, which is why
 * methods that are const still move the primitive.
 */
#include "modeldoc/boneprimitive.h"

void ModelDocPrimitive_t::Translate(const ModelDocPlacement& bone, const Vector& delta) const {
    if (!bone.IsInModelSpace()) return;
    for (Vector* point : m_Points) *point += delta;
}

// With angles, the first point is converted together with them and further points are left alone,
// so the point list must not be empty then.
void ModelDocPrimitive_t::ApplyScaleAndMirror(const ModelDocPlacement& bone,
                                              const CScaleAndMirrorSettings& settings) const {
    if (m_pAngles)
        bone.Convert(settings, *m_Points[0], *m_pAngles);
    else
        for (Vector* point : m_Points) bone.Convert(settings, *point);
    for (float* size : m_Sizes) *size *= settings.m_flScale;
}

void ModelDocPrimitive_t::Move(const CTransform& change) const {
    for (Vector* point : m_Points) *point = change.TransformPoint(*point);
    // The change stands on the left, so it turns the frame after its present rotation.
    if (m_pAngles) *m_pAngles = QuaternionAngles(QuaternionMultiply(change.orientation, AngleQuaternion(*m_pAngles)));
}

CUtlString DescribeOnBone(const char* kind, const CUtlString& boneName) {
    return boneName.empty() ? CUtlString(kind) : CUtlString::CreateFormatted("%s: %s", kind, boneName.Get());
}
