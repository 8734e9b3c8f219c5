#pragma once
// What an animator grabs to move a node: a position and a rotation, which two channels carry to it.

#include "datamodel/element.h"

class CDmeChannel;
class CDmeDag;

class CDmeTransformControl : public CDmElement {
    FIELDS(CDmeTransformControl)
    FIELD(CDmMemberVar<Vector>, m_ValuePosition, {}, .key = "valuePosition")
    FIELD(CDmMemberVar<QuaternionStorage>, m_ValueOrientation, {}, .key = "valueOrientation")
    FIELD(CDmMemberElement<CDmeChannel>, m_PositionChannel, {}, .key = "positionChannel")
    FIELD(CDmMemberElement<CDmeChannel>, m_OrientationChannel, {}, .key = "orientationChannel")
    END_FIELDS

    // Of the control at rest, from its attribute "defaultPosition". Zero without one.
    Vector GetDefaultPosition() const { return GetValue<Vector>("defaultPosition"); }
    CDmeDag* GetControlledDag() const; // also through a constraint; null when there is none
};
