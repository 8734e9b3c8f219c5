/*
 * Holds a camera's settings for view, focus, exposure, ambient occlusion and sampling as stored
 * fields, each with a default. Its place in the scene comes from CDmeDag. The class neither checks
 * the values nor relates them to each other.
 */
#pragma once
// The camera of a film clip: a node with a lens.

#include "common/dmetime.h"
#include "movieobjects/dag.h"

class CDmeCamera : public CDmeDag {
    // The shutter speed is a length of time in units of 1/10000 s: 10000 / 48 is 208.3, stored as
    // 208.
    FIELDS(CDmeCamera)
    FIELD(CDmMemberVar<float>, m_flFieldOfView, 30, .key = "fieldOfView")
    FIELD(CDmMemberVar<float>, m_flZNear, 12, .key = "znear")
    FIELD(CDmMemberVar<float>, m_flZFar, 24000, .key = "zfar")
    FIELD(CDmMemberVar<float>, m_flMicDistance, 0, .key = "micDistance")
    FIELD(CDmMemberVar<float>, m_flEyeOffset, 0, .key = "eyeOffset")
    FIELD(CDmMemberVar<float>, m_flFocalDistance, 72, .key = "focalDistance")
    FIELD(CDmMemberVar<float>, m_flAperture, 0.2f, .key = "aperture")
    FIELD(CDmMemberVar<DmeTime_t>, m_ShutterSpeed, DmeTime_t{208}, .key = "shutterSpeed") // 1/48 s
    FIELD(CDmMemberVar<float>, m_flToneMapScale, 1, .key = "toneMapScale")
    FIELD(CDmMemberVar<float>, m_flSSAOBias, 0.5f, .key = "SSAOBias")
    FIELD(CDmMemberVar<float>, m_flSSAOStrength, 2, .key = "SSAOStrength")
    FIELD(CDmMemberVar<float>, m_flSSAORadius, 30, .key = "SSAORadius")
    FIELD(CDmMemberVar<int32_t>, m_nDepthOfFieldSamples, 64, .key = "depthOfFieldSamples")
    FIELD(CDmMemberVar<int32_t>, m_nMotionBlurSamples, 8, .key = "motionBlurSamples")
    END_FIELDS
};
