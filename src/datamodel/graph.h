#pragma once
// Walks over an element and all that it refers to.
//
//     DmWalk walk(root);
//     while (CDmElement* element = walk.Next()) …
//
// Each element comes once, whatever refers to it, and before what it refers to itself: in the order of its attributes,
// with all behind one reference before the next one. The walk goes on along the references that the element has when
// Next is called again, so elements may be changed, made and destroyed meanwhile, and other walks begun.

#include "datamodel/element.h"

#include <functional>
#include <vector>

// The part of an element's handle that no other element has meanwhile.
inline constexpr uint32_t kHandlePlace = (1 << 23) - 1;

struct DmWalkOptions_t {
    DmTraversalDepth_t depth = DmTraversalDepth_t::All;
    bool sameFileOnly = false;                            // leaves out references to elements of another file
    bool savedOnly = false;                               // leaves out references that documents don't keep
    bool childrenFirst = false;                           // each element comes after what it refers to
    std::function<bool(const CDmAttribute&)> follow = {}; // leaves out references that it refuses
};

class DmWalk {
public:
    explicit DmWalk(CDmElement* root = nullptr, const DmWalkOptions_t& options = {});
    void Add(const CDmElement* root);               // comes next, with what it refers to; null is nothing
    void AddReferences(const CDmElement& referrer); // what it refers to comes next

    CDmElement* Next();                 // null at the end
    std::vector<CDmElement*> Collect(); // all that is left

    bool HasVisited(const CDmElement& element) const;

private:
    struct Step {
        DmElementHandle_t element;
        bool isLast; // what it refers to has come already
    };
    bool Visit(DmElementHandle_t element); // false when it was visited before

    const DmWalkOptions_t m_Options;
    std::vector<Step> m_Steps;       // the next one is at the end
    std::vector<bool> m_Visited;     // by the handles' places
    DmElementHandle_t m_hReferences; // whose references come next
};
