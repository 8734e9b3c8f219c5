#pragma once
// Markup: nodes below an animation that change how it is compiled, or mark some of its frames. This is what all kinds
// have in common; the other headers here have the kinds.

#include "modeldoc/node.h"

class CModelDocAnimMarkupBase : public CModelDocNode {
public:
    FIELDS(CModelDocAnimMarkupBase)
    END_FIELDS

    // The frames of the animation that it covers: fully from the peak to the tail, and less towards start and end.
    // Returns how many of the four it has: none, the first or all. Others stay as they are, and any may be null.
    virtual int GetMarkupFrames(int* start, int* peak, int* tail, int* end);
    virtual void SetMarkupFrames(int start, int peak, int tail, int end); // those that it has
    virtual float GetMarkupScalar() const { return 1; }
    virtual bool GetMarkupFlag() const { return true; }

    // That of the animation it belongs to, which not all of them know.
    float GetFrameRate(float fallback) const;

    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override; // asks for the frames
    void Validate(CModelDocErrorList& errors, int pass) const override;

protected:
    bool HasMarkupFrames(int start, int peak, int tail, int end); // those that it has are these
    // The members that hold its frames, in the order above.
    virtual CUtlVector<int32_t*> GetFrameMembers() { return {}; }
};
