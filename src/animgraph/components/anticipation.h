#pragma once
// Motors tell the graph where the character is going to be.

#include "animgraph/headings.h"
#include "animgraph/updatecontext.h"

// A place in the world, as the character sees it.
inline void PublishAnticipation(CAnimUpdateContext& context, const Vector& place, CAnimParamHandle position,
                                CAnimParamHandle heading) {
    const Vector local = InvertCTransform(context.GetSettings().m_startingLocalToWorld).TransformPoint(place);
    context.SetParameterValue(position, local);
    context.SetParameterValue(heading, GetHeading(local));
}
