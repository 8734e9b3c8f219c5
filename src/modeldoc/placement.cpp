#include "modeldoc/placement.h"

#include "modeldoc/utilities.h"

ModelDocPlacement ModelDocPlacement::OfBone(const CModelDocNode& node, const char* boneName) {
    ModelDocPlacement placement;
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

void SortCorners(Vector& mins, Vector& maxs) {
    const Vector corner = mins;
    mins = VectorMin(corner, maxs);
    maxs = VectorMax(corner, maxs);
}
