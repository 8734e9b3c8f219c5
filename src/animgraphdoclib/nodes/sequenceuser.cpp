/*
 * Counts how often animations are used: an empty name is skipped, others are counted under what
 * FindAnimName returns for them with m_AnimNameMap.
 */
#include "animgraphdoclib/nodes/sequenceuser.h"

#include "animgraphdoclib/graphwalk.h"

CLASS(IAnimGraphDoc_SequenceUser, void)
CLASS(IAnimGraphDoc_SequenceNode, IAnimGraphDoc_TagSpanContainer)
CLASS(IAnimGraphDoc_SequencePreviewSource, void)

void AnimGraphDocSequenceUses::Add(const CUtlString& name) {
    if (name.IsEmpty()) return;
    const CUtlString& used = FindAnimName(m_AnimNameMap, name);
    ++m_Counts.Value(m_Counts.FindOrInsert(used, HashString(used)));
}
