#pragma once
// How a whole model is scaled and mirrored, and what becomes of the places and frames in it.
//
// A mirrored frame stays right-handed: its Y axis follows from the other two. `flipForward` says whether
// m_bFlipBoneForward counts for the frame, or for the parent's frame; only those of bones turn.

#include "mathlib/transform.h"

struct CScaleAndMirrorSettings {
    float m_flScale = 1;
    bool m_bMirrorX = false, m_bMirrorY = false, m_bMirrorZ = false;
    bool m_bFlipBoneForward = false; // turns bones halfway around their Y axis

    bool IsIdentity() const;
    bool FlipsWinding() const; // the faces of meshes are to be flipped
    Vector GetScaleVector() const;
    matrix3x4_t GetScaleMatrix() const;

    // --- In model space ---
    Vector TransformPoint(const Vector& point) const { return GetScaleVector() * point; }
    CTransform TransformCTransform(const CTransform& frame, bool flipForward = true) const;
    QAngle TransformQAngle(const QAngle& angles) const;
    void TransformAngles(Vector& origin, QAngle& angles) const;

    // --- Relative to a parent whose frame is in model space. The results fit the converted parent. ---
    CTransform TransformCTransformRelativeToParent(const CTransform& parent, const CTransform& frame,
                                                   bool flipForward = true) const;
    Vector TransformPointRelativeToParent(const CTransform& parent, const Vector& point, bool flipForward = true) const;
    QAngle TransformQAngleRelativeToParent(const CTransform& parent, const QAngle& angles,
                                           bool flipForward = true) const;
    void TransformRelativeToParent(const CTransform& parent, Vector& origin, QAngle& angles,
                                   bool flipForward = true) const;
};
