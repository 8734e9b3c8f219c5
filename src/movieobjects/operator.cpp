/*
 * Collects operators in an order in which they can run, by walking depth first from an operator to
 * those that write its inputs. The whole walk shares one list, which also keeps an operator from
 * being added twice.
 */
#include "movieobjects/operator.h"

#include "movieobjects/attributereference.h"
#include "movieobjects/elementlinks.h"

#include <algorithm>

ELEMENT_CLASS(CDmeOperator, CDmElement)

void CDmeOperator::GatherWithInputs(CUtlVector<CDmeOperator*>& operators) {
    const CTurn turn(m_bIsInTurn); // two operators may need each other
    if (!turn || operators.HasElement(this)) return;
    GatherInputOperators(operators);
    // Appended after its inputs: if C reads from B and B from A, asking C gives A, B, C.
    operators.push_back(this);
}

// Those that may write attributes of the element: operators that refer to it, or to what refers to it.
static void AddPossibleWriters(const CDmElement& element, CUtlVector<CDmeOperator*>& writers) {
    for (CDmElement* referrer : FindReferrers<CDmElement>(element)) {
        auto* writer = ElementCast<CDmeOperator>(referrer);
        if (!writer) writer = FindReferrer<CDmeOperator>(*referrer);
        if (writer && !writers.HasElement(writer)) writers.push_back(writer);
    }
}

void CDmeOperator::GatherInputOperators(CUtlVector<CDmeOperator*>& operators) {
    CUtlVector<CDmAttribute*> inputs, outputs;
    GetInputAttributes(inputs);
    CUtlVector<CDmeOperator*> candidates;
    CUtlVector<CDmElement*> owners;
    for (const CDmAttribute* input : inputs) {
        CDmElement* owner = input->GetOwner();
        // Several inputs often belong to one element, whose referrers need to be searched only
        // once.
        if (owners.HasElement(owner)) continue;
        owners.push_back(owner);
        if (auto* writer = ElementCast<CDmeOperator>(owner); writer && writer != this)
            candidates.push_back(writer);
        else
            AddPossibleWriters(*owner, candidates);
    }
    // Candidates are only near the inputs; one counts when an attribute it writes is itself among
    // the inputs.
    for (CDmeOperator* candidate : candidates) {
        outputs.clear();
        candidate->GetOutputAttributes(outputs);
        if (std::ranges::find_first_of(outputs, inputs) != outputs.end()) candidate->GatherWithInputs(operators);
    }
}

void CDmeOperator::GatherOperatorsReferencing(const CDmElement& element, CUtlVector<CDmeOperator*>& operators) {
    for (CDmElement* referrer : FindReferrers<CDmElement>(element)) {
        auto* found = ElementCast<CDmeOperator>(referrer);
        // Other referrers that aren't operators are passed over.
        if (!found && ElementCast<CDmeAttributeReference>(referrer)) found = FindReferrer<CDmeOperator>(*referrer);
        if (found) found->GatherWithInputs(operators);
    }
}
