/*
 * Converts points, frames and angles to what they become once the model is scaled and mirrored.
 * Positions are multiplied by the signed scale, while orientations are rebuilt from mirrored axes,
 * since a quaternion can't hold a mirroring. The methods relative to a parent go up into model
 * space, convert there and come back down into the converted parent.
 */
#include "meshprocessing/scaleandmirror.h"

bool CScaleAndMirrorSettings::IsIdentity() const {
    return !m_bMirrorX && !m_bMirrorY && !m_bMirrorZ && !m_bFlipBoneForward && m_flScale == 1;
}

// Mirroring along two axes amounts to half a turn and keeps the winding, so it takes one or three
// mirrored axes to flip it.
bool CScaleAndMirrorSettings::FlipsWinding() const { return m_bMirrorX ^ m_bMirrorY ^ m_bMirrorZ; }

Vector CScaleAndMirrorSettings::GetScaleVector() const {
    return {
        m_bMirrorX ? -m_flScale : m_flScale, m_bMirrorY ? -m_flScale : m_flScale, m_bMirrorZ ? -m_flScale : m_flScale};
}

matrix3x4_t CScaleAndMirrorSettings::GetScaleMatrix() const {
    const Vector scale = GetScaleVector();
    matrix3x4_t matrix;
    SetScaleMatrix(scale.x, scale.y, scale.z, matrix);
    return matrix;
}

CTransform CScaleAndMirrorSettings::TransformCTransform(const CTransform& frame, bool flipForward) const {
    // The signs leave out m_flScale so that the axes keep their length. With X mirrored, the
    // identity frame gets x (-1, 0, 0) and z (0, 0, 1), hence y (0, -1, 0): half a turn around Z.
    const Vector signs{m_bMirrorX ? -1.0f : 1.0f, m_bMirrorY ? -1.0f : 1.0f, m_bMirrorZ ? -1.0f : 1.0f};
    Vector x = signs * QuaternionForward(frame.orientation), z = signs * QuaternionUp(frame.orientation);
    const Vector y = CrossProduct(z, x);
    // Negating both axes leaves their cross product as it was, so y fits the turned frame too.
    if (flipForward && m_bFlipBoneForward) x = -x, z = -z;
    return {TransformPoint(frame.position), frame.scale, AxesToQuaternion(x, y, z)};
}

QAngle CScaleAndMirrorSettings::TransformQAngle(const QAngle& angles) const {
    return QuaternionAngles(TransformCTransform({{}, 1, AngleQuaternion(angles)}, false).orientation);
}

void CScaleAndMirrorSettings::TransformAngles(Vector& origin, QAngle& angles) const {
    origin = TransformPoint(origin);
    angles = TransformQAngle(angles);
}

CTransform CScaleAndMirrorSettings::TransformCTransformRelativeToParent(const CTransform& parent,
                                                                        const CTransform& frame,
                                                                        bool flipForward) const {
    // The child itself isn't turned; the inverse of a turned parent makes up for the turn. Under
    // an identity parent that turns, without scale or mirroring, a child at (1, 2, 3) goes to (-1,
    // 2, -3) and stays where it was in the model.
    const CTransform inModel = TransformCTransform(ConcatCTransforms(parent, frame), false);
    return ConcatCTransforms(InvertCTransform(TransformCTransform(parent, flipForward)), inModel);
}

Vector CScaleAndMirrorSettings::TransformPointRelativeToParent(const CTransform& parent, const Vector& point,
                                                               bool flipForward) const {
    return TransformCTransformRelativeToParent(parent, {point, 1, {}}, flipForward).position;
}

QAngle CScaleAndMirrorSettings::TransformQAngleRelativeToParent(const CTransform& parent, const QAngle& angles,
                                                                bool flipForward) const {
    const CTransform frame{{}, 1, AngleQuaternion(angles)};
    return QuaternionAngles(TransformCTransformRelativeToParent(parent, frame, flipForward).orientation);
}

void CScaleAndMirrorSettings::TransformRelativeToParent(const CTransform& parent, Vector& origin, QAngle& angles,
                                                        bool flipForward) const {
    // Origin and angles are both input and output, so they are read here before either is written.
    const CTransform frame{origin, 1, AngleQuaternion(angles)};
    const CTransform converted = TransformCTransformRelativeToParent(parent, frame, flipForward);
    origin = converted.position;
    angles = QuaternionAngles(converted.orientation);
}
