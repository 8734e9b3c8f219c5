#include "animgraphdoclib/nodes/sequenceuser.h"

CLASS(IAnimGraphDoc_SequenceUser, void)
CLASS(IAnimGraphDoc_SequenceNode, IAnimGraphDoc_TagSpanContainer)
CLASS(IAnimGraphDoc_SequencePreviewSource, void)

void AnimGraphDocSequenceUses::Add(const CUtlString& name) {
    if (name.IsEmpty()) return;
    const int slot = m_AnimNameMap.Find(name, HashString(name));
    const CUtlString& used = slot < 0 ? name : m_AnimNameMap.Value(slot);
    ++m_Counts.Value(m_Counts.FindOrInsert(used, HashString(used)));
}
