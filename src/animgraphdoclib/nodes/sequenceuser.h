#pragma once
// What editors ask nodes that play or show animations of the model.

#include "animgraphdoclib/tagmanager.h"

// Which animations are used, and how often.
struct AnimGraphDocSequenceUses {
    using NameMap = CUtlHashtable<CUtlString, CUtlString>;

    CUtlHashtable<CUtlString, int> m_Counts; // by name, whose letter case counts
    NameMap m_AnimNameMap;                   // what a sub-graph's animations are called here

    void Add(const CUtlString& name); // an empty name is none
};

class IAnimGraphDoc_SequenceUser {
public:
    FIELDS(IAnimGraphDoc_SequenceUser)
    END_ROOT

    virtual void CollectSequences(AnimGraphDocSequenceUses& uses) const = 0;

protected:
    ~IAnimGraphDoc_SequenceUser() = default;
};

// Plays one animation, with tags on its timeline.
class IAnimGraphDoc_SequenceNode : public IAnimGraphDoc_TagSpanContainer {
public:
    FIELDS(IAnimGraphDoc_SequenceNode)
    END_FIELDS

    virtual const CUtlString& GetSequenceName() const = 0;
    virtual void SetSequenceName(const CUtlString& name) = 0;
    virtual bool GetLoop() const = 0;
    virtual void SetLoop(bool loop) = 0;

protected:
    ~IAnimGraphDoc_SequenceNode() = default;
};

// What an editor shows while the node is selected.
class IAnimGraphDoc_SequencePreviewSource {
public:
    FIELDS(IAnimGraphDoc_SequencePreviewSource)
    END_ROOT

    virtual const CUtlString& GetPreviewSequenceName() const = 0;
    virtual bool IsSingleFramePreview() const { return false; }
    virtual int GetPreviewFrameIndex() const { return 0; }

protected:
    ~IAnimGraphDoc_SequencePreviewSource() = default;
};
