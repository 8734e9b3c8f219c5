#pragma once
// Places that are given relative to a bone, or an attachment, which a node names.

#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/node.h"

// Without a name, or when the document has nothing of that name, places are in model space.
class ModelDocPlacement {
public:
    static ModelDocPlacement OfBone(const CModelDocNode& node, const char* boneName);
    static ModelDocPlacement OfAttachment(const CModelDocNode& node, const char* attachmentName);

    bool IsInModelSpace() const { return !m_bHasFrame; }
    // What becomes of a place when the whole model is scaled and mirrored.
    void Convert(const CScaleAndMirrorSettings& settings, Vector& point) const;
    void Convert(const CScaleAndMirrorSettings& settings, QAngle& angles) const;
    void Convert(const CScaleAndMirrorSettings& settings, Vector& origin, QAngle& angles) const;

private:
    CTransform m_Frame;
    bool m_bHasFrame = false;
    bool m_bIsBone = false;
};

// After its corners were converted: a mirrored box has them the wrong way round.
void SortCorners(Vector& mins, Vector& maxs);
