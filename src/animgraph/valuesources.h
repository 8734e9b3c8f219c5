/*
 * Declares two enums, one for single numbers and one for vectors, each made from a macro table
 * whose rows give an enumerator, its number and a label. Components take such a value in calls
 * like GetFloatValue and answer with the quantity it names. Nodes hold the enums as plain fields,
 * and the compile step for movement finds those fields by their declared type, then asks the
 * movement component which parameter lies behind the value. Both tables count from 0, so a bare
 * number doesn't tell which enum it came from; the type has to travel with it.
 */
#pragma once
// Where nodes take the numbers and directions from that steer them. The graph's components answer most of them:
// CAnimUpdateContext::GetFloatValue and GetVectorValue ask.

#include "schemalib/decl.h"

// Rows carry their numbers explicitly, so moving a row leaves its value alone, while changing a
// number changes what an already held number means. The finger rows follow the numbering of
// IVRInputSource: curl is 28 plus the finger, so the ring finger, 3, is 31, and splay is 33 plus
// the gap, so gap 2, middle to ring, is 35. Keep both runs unbroken and in that order. Every row
// but the last needs its trailing backslash, and a line comment between rows would swallow the
// rows after it, because lines are joined before comments are removed.
#define ANIM_VALUE_SOURCES(ROW)                                                                                        \
    ROW(MoveHeading, 0, "Move Heading")                                                                                \
    ROW(MoveSpeed, 1, "Move Speed")                                                                                    \
    ROW(ForwardSpeed, 2, "Forward Speed")                                                                              \
    ROW(StrafeSpeed, 3, "Strafe Speed")                                                                                \
    ROW(FacingHeading, 4, "Facing Heading")                                                                            \
    ROW(ManualFacingHeading, 5, "Manual Facing Heading")                                                               \
    ROW(LookHeading, 6, "Look Heading")                                                                                \
    ROW(LookPitch, 7, "Look Pitch")                                                                                    \
    ROW(LookDistance, 8, "Look Distance")                                                                              \
    ROW(Parameter, 9, "Parameter")                                                                                     \
    ROW(WayPointHeading, 10, "Waypoint Heading")                                                                       \
    ROW(WayPointDistance, 11, "Waypoint Distance")                                                                     \
    ROW(BoundaryRadius, 12, "Boundary Radius")                                                                         \
    ROW(TargetMoveHeading, 13, "Target Move Heading")                                                                  \
    ROW(TargetMoveSpeed, 14, "Target Move Speed")                                                                      \
    ROW(AccelerationHeading, 15, "Acceleration Heading")                                                               \
    ROW(AccelerationSpeed, 16, "Acceleration Speed")                                                                   \
    ROW(SlopeHeading, 17, "Slope Heading")                                                                             \
    ROW(SlopeAngle, 18, "Slope Angle")                                                                                 \
    ROW(SlopePitch, 19, "Slope Pitch")                                                                                 \
    ROW(SlopeYaw, 20, "Slope Yaw")                                                                                     \
    ROW(GoalDistance, 21, "Goal Distance")                                                                             \
    ROW(AccelerationLeftRight, 22, "Acceleration Left-Right")                                                          \
    ROW(AccelerationFrontBack, 23, "Acceleration Forward-Back")                                                        \
    ROW(RootMotionSpeed, 24, "Root Motion Speed")                                                                      \
    ROW(RootMotionTurnSpeed, 25, "Root Motion Turn Speed")                                                             \
    ROW(MoveHeadingRelativeToLookHeading, 26, "Move Heading Relative to Look Heading")                                 \
    ROW(MaxMoveSpeed, 27, "Max Move Speed")                                                                            \
    ROW(FingerCurl_Thumb, 28, "Finger Curl - Thumb")                                                                   \
    ROW(FingerCurl_Index, 29, "Finger Curl - Index")                                                                   \
    ROW(FingerCurl_Middle, 30, "Finger Curl - Middle")                                                                 \
    ROW(FingerCurl_Ring, 31, "Finger Curl - Ring")                                                                     \
    ROW(FingerCurl_Pinky, 32, "Finger Curl - Pinky")                                                                   \
    ROW(FingerSplay_Thumb_Index, 33, "Finger Splay - Thumb:Index")                                                     \
    ROW(FingerSplay_Index_Middle, 34, "Finger Splay - Index:Middle")                                                   \
    ROW(FingerSplay_Middle_Ring, 35, "Finger Splay - Middle:Ring")                                                     \
    ROW(FingerSplay_Ring_Pinky, 36, "Finger Splay - Ring:Pinky")
// ENUM receives the table by name and supplies the ROW that the table is expanded with, so the
// enumerators and their numbers are written only once. The table stays defined afterwards, and
// another macro can walk the same rows. The vector enum further down is built the same way from
// its own table and is a separate type: 3 is StrafeSpeed here but VectorParameter there, and the
// label "Parameter" occurs in both, at 9 here and at 3 there. Code that reads a field through an
// untyped pointer must therefore check the field's type before it casts.
ENUM(AnimValueSource, int32_t, ANIM_VALUE_SOURCES)

#define ANIM_VECTOR_SOURCES(ROW)                                                                                       \
    ROW(MoveDirection, 0, "Move Direction")                                                                            \
    ROW(FacingDirection, 1, "Facing Direction")                                                                        \
    ROW(LookDirection, 2, "Look Direction")                                                                            \
    ROW(VectorParameter, 3, "Parameter")                                                                               \
    ROW(WayPointDirection, 4, "Waypoint Direction")                                                                    \
    ROW(Acceleration, 5, "Acceleration")                                                                               \
    ROW(SlopeNormal, 6, "Slope Normal")                                                                                \
    ROW(SlopeNormal_WorldSpace, 7, "Slope Normal World Space")                                                         \
    ROW(LookTarget, 8, "Look Target")                                                                                  \
    ROW(LookTarget_WorldSpace, 9, "Look Target World Space")                                                           \
    ROW(WayPointPosition, 10, "Waypoint Position")                                                                     \
    ROW(GoalPosition, 11, "Goal Position")                                                                             \
    ROW(RootMotionVelocity, 12, "Root Motion Velocity")
ENUM(AnimVectorSource, int32_t, ANIM_VECTOR_SOURCES)
