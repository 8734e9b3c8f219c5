#pragma once
// Leads the child's motion along the character's path, and to a stop at its end.

#include "animgraph/updatenode.h"

class CPathHelperUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CPathHelperUpdateNode)
    FIELD(float, m_flStoppingRadius)     // this close to the goal, the character is at least so fast:
    FIELD(float, m_flStoppingSpeedScale) // units a second, for each unit that is left
    END_FIELDS
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
};
