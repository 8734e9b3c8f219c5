/*
 * Walks the references between elements in both directions. DmWalk goes down from its roots with a
 * stack of steps instead of recursion: Next pops a step, Visit marks the element so that it comes
 * once, and AddReferences pushes what it refers to. SetFileId and DestroyElementRecursive apply an
 * operation to what such a walk yields. FindReferencePath goes up instead, along the attributes
 * that refer to an element, until it meets the target.
 */
#include "datamodel/graph.h"

#include "datamodel/encodings.h"

#include <algorithm>

DmWalk::DmWalk(CDmElement* root, const DmWalkOptions_t& options) : m_Options(options) { Add(root); }

void DmWalk::Add(const CDmElement* root) {
    if (root) m_Steps.push_back({root->GetHandle(), false});
}

void DmWalk::AddReferences(const CDmElement& referrer) {
    const size_t first = m_Steps.size();
    for (const CDmAttribute* attribute = referrer.FirstAttribute(); attribute; attribute = attribute->NextAttribute()) {
        if (!attribute->IsFollowed(m_Options.depth) || (m_Options.savedOnly && !IsInDocument(*attribute)) ||
            (m_Options.follow && !m_Options.follow(*attribute)))
            continue;
        for (const DmElementHandle_t handle : attribute->GetReferences()) {
            const CDmElement* element = g_pDataModel->GetElement(handle);
            if (element && (!m_Options.sameFileOnly || element->GetFileId() == referrer.GetFileId())) Add(element);
        }
    }
    // The end of m_Steps comes next, so references A, B, C are turned round to C, B, A, and A is
    // popped first.
    std::reverse(m_Steps.begin() + first, m_Steps.end());
}

bool DmWalk::Visit(DmElementHandle_t element) {
    const uint32_t place = element.value & kHandlePlace;
    // With 4 places so far, place 4 gives max(5, 8) = 8 and place 10 gives max(11, 8) = 11.
    if (place >= m_Visited.size()) m_Visited.resize(std::max<size_t>(place + 1, m_Visited.size() * 2));
    if (m_Visited[place]) return false;
    return m_Visited[place] = true;
}

bool DmWalk::HasVisited(const CDmElement& element) const {
    const uint32_t place = element.GetHandle().value & kHandlePlace;
    return place < m_Visited.size() && m_Visited[place];
}

CDmElement* DmWalk::Next() {
    // The references of the element returned last are read only now, so changes that the caller
    // made to them count. If it was destroyed meanwhile, GetElement gives null and nothing behind
    // it is added.
    if (const CDmElement* referrer = g_pDataModel->GetElement(std::exchange(m_hReferences, {})))
        AddReferences(*referrer);
    while (!m_Steps.empty()) {
        const Step step = m_Steps.back();
        m_Steps.pop_back();
        CDmElement* element = g_pDataModel->GetElement(step.element);
        if (!element) continue;
        if (step.isLast) return element;
        if (!Visit(step.element)) continue;
        if (!m_Options.childrenFirst) {
            m_hReferences = step.element;
            return element;
        }
        // Puts the element back beneath its references. It is marked as visited already, so a
        // cycle that leads back to it ends there.
        m_Steps.push_back({step.element, true});
        AddReferences(*element);
    }
    return nullptr;
}

std::vector<CDmElement*> DmWalk::Collect() {
    std::vector<CDmElement*> elements;
    while (CDmElement* element = Next()) elements.push_back(element);
    return elements;
}

// --- Operations on an element and all that it refers to -------------------------------------------------

void DestroyElementRecursive(CDmElement* element, DmTraversalDepth_t depth) {
    // Children first, because the walk then has read an element's references before the element is
    // returned and destroyed.
    DmWalk walk(element, {.depth = depth, .childrenFirst = true});
    while (CDmElement* next = walk.Next()) g_pDataModel->DestroyElement(next->GetHandle());
}

void CDmElement::SetFileId(DmFileId_t file, DmTraversalDepth_t depth, bool sameFileOnly) {
    // Collected first: with sameFileOnly the walk compares file ids, and an element already moved
    // to the new file would no longer match what it refers to.
    for (CDmElement* element : DmWalk(this, {.depth = depth, .sameFileOnly = sameFileOnly}).Collect()) {
        g_pDataModel->CountFileElement(element->m_FileId, -1);
        g_pDataModel->CountFileElement(element->m_FileId = file, 1);
        g_pDataModel->NoteWithReferences(*element);
    }
}

bool CDmElement::FindReferencePath(DmElementHandle_t target, CUtlVector<DmReferencePathEntry_t>& path,
                                   DmTraversalDepth_t depth) const {
    // Depth first along the referrers. `from` is the entry that led to an element, so that the way back is known.
    struct Visit {
        DmReferencePathEntry_t entry;
        int from;
    };
    std::vector<Visit> visits;
    std::vector<int> open{-1};
    // Holds the start from the beginning, so a cycle back to it isn't followed, and the result is
    // false when the target is this element itself.
    std::unordered_map<DmElementHandle_t, bool> visited{{GetHandle(), true}};
    while (!open.empty()) {
        const int from = open.back();
        open.pop_back();
        const DmElementHandle_t handle = from < 0 ? GetHandle() : visits[from].entry.referrer;
        const size_t first = open.size();
        for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(handle)) {
            const DmElementHandle_t referrer = attribute.GetOwner()->GetHandle();
            if (!attribute.IsFollowed(depth) || !visited.emplace(referrer, true).second) continue;
            const int index = CDmArrayRef<DmElementHandle_t>(&attribute).Find(handle);
            open.push_back(int(visits.size()));
            visits.push_back({{referrer, attribute.GetHandle(), index}, from});
            if (referrer != target) continue;
            const int start = path.Count();
            // Goes from the target back to the start. If B refers to this element and the target T
            // to B, the entries go in as T, B and are reversed to B, T, behind what path held
            // before.
            for (int i = int(visits.size()) - 1; i >= 0; i = visits[i].from) path.push_back(visits[i].entry);
            std::reverse(path.begin() + start, path.end());
            return true;
        }
        std::reverse(open.begin() + first, open.end());
    }
    return false;
}
