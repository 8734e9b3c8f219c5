// Copies of elements with what they refer to.

#include "datamodel/change.h"

#include <unordered_map>

namespace {

// Copies are as read-only as their originals, but not before they are complete.
class WritableScope {
public:
    explicit WritableScope(CDmAttribute& attribute)
        : m_Attribute(attribute), m_nFlag(attribute.GetFlags() & DMATTRIBUTE_READ_ONLY) {
        // Only the read-only flag comes off, and m_nFlag remembers whether it was set, so the
        // destructor can't make a writable attribute read-only.
        attribute.RemoveFlag(m_nFlag);
    }
    WritableScope(const WritableScope&) = delete;
    ~WritableScope() { m_Attribute.AddFlag(m_nFlag); }

private:
    CDmAttribute& m_Attribute;
    const uint32_t m_nFlag; // 0 for an attribute that was writable
};

// Each element is copied once, whatever refers to it; those that are still to be copied wait in a list, however long
// the chain of references is.
class ElementCopier {
public:
    ElementCopier(DmTraversalDepth_t depth, bool sameFileOnly) : m_nDepth(depth), m_bSameFileOnly(sameFileOnly) {}

    void Copy(const CDmElement& source, CDmElement& target, bool externalOnly) {
        // The root is entered before its attributes are read, so a reference back to it, as in a
        // cycle, finds the target instead of making a second copy.
        m_Copies[source.GetHandle()] = target.GetHandle();
        m_Waiting.push_back({source.GetHandle(), target.GetHandle(), externalOnly});
        while (!m_Waiting.empty()) {
            const Pair pair = m_Waiting.back();
            m_Waiting.pop_back();
            CopyAttributes(pair);
        }
        Retarget();
    }

private:
    struct Pair {
        DmElementHandle_t source, target;
        bool externalOnly;
    };

    void CopyAttributes(const Pair& pair) {
        const CDmElement* source = g_pDataModel->GetElement(pair.source);
        CDmElement* target = g_pDataModel->GetElement(pair.target);
        if (!source || !target) return;
        std::vector<const CDmAttribute*> attributes; // the oldest first, so that the copy has the same order
        for (const CDmAttribute* a = source->FirstAttribute(); a; a = a->NextAttribute()) attributes.push_back(a);
        for (auto a = attributes.rbegin(); a != attributes.rend(); ++a) CopyAttribute(**a, *target, pair.externalOnly);
    }

    // With externalOnly, attributes without the external flag are left out. A missing attribute is
    // created with the source's element type and flags, except the external one; an attribute that
    // the target has already keeps its own.
    void CopyAttribute(const CDmAttribute& from, CDmElement& target, bool externalOnly) {
        if (externalOnly && !from.IsFlagSet(DMATTRIBUTE_EXTERNAL)) return;
        CDmAttribute* to = target.GetAttribute(from.GetNameSymbol());
        if (!to) {
            to = target.CreateAttribute(from.GetName(), from.GetType());
            to->AddFlag(from.GetFlags() & ~DMATTRIBUTE_EXTERNAL);
            to->SetElementTypeSymbol(from.GetElementTypeSymbol());
        }
        // A created attribute may just have got the read-only flag, which would refuse the value,
        // so the flag is off until the value is stored.
        const WritableScope writable(*to);
        // A single reference passes false on, so the element behind it is copied with all its
        // attributes, while elements of an array inherit externalOnly.
        if (from.GetType() == DmAttributeType_t::Element && to->GetType() == DmAttributeType_t::Element)
            to->SetValue(CopyReference(from, from.GetValue<DmElementHandle_t>(), target, to, false));
        else if (from.GetType() == DmAttributeType_t::ElementArray &&
                 to->GetType() == DmAttributeType_t::ElementArray) {
            CUtlVector<DmElementHandle_t> copies;
            // Each source entry gives one entry, even if it is an invalid handle, so positions
            // stay the same. When B is copied, {B, B} becomes the same copy twice, since the
            // second B is found in m_Copies.
            for (const DmElementHandle_t element : from.GetValue<CUtlVector<DmElementHandle_t>>())
                copies.push_back(CopyReference(from, element, target, nullptr, externalOnly));
            CDmArrayRef<DmElementHandle_t>(to).SwapArray(copies);
        } else
            to->SetValueFromAttribute(from);
    }

    // What the copy refers to instead. An element that it has already, in a member, takes the values over.
    DmElementHandle_t CopyReference(const CDmAttribute& from, DmElementHandle_t handle, const CDmElement& target,
                                    const CDmAttribute* existing, bool externalOnly) {
        const CDmElement* element = g_pDataModel->GetElement(handle);
        if (!element) return {};
        const CDmElement& fileOwner = existing ? *from.GetOwner() : target;
        // This comes before the next checks, so a reference that leaves the file becomes invalid
        // even if its element is shared or copied already.
        if (m_bSameFileOnly && element->GetFileId() != fileOwner.GetFileId()) return {};
        if (element->GetValue<bool>("shared")) return handle;
        if (const auto copy = m_Copies.find(handle); copy != m_Copies.end()) return copy->second;
        // The original stays for now; if another attribute leads to a copy of it later, Retarget
        // puts that copy here.
        if (!from.IsFollowed(m_nDepth)) return handle;

        DmElementHandle_t copy = existing ? existing->GetValue<DmElementHandle_t>() : DmElementHandle_t();
        // An element that the member holds already is filled; a new one is made only where there
        // is none, in the file of the original.
        if (!g_pDataModel->GetElement(copy))
            copy = g_pDataModel->CreateElement(element->GetType(), element->GetName(), element->GetFileId());
        m_Copies[handle] = copy;
        if (copy != handle) m_Waiting.push_back({handle, copy, externalOnly}); // else both refer to it already
        return copy;
    }

    // References that were kept although their element was copied later, along another way.
    void Retarget() {
        const auto copyOf = [&](DmElementHandle_t handle) {
            const auto copy = m_Copies.find(handle);
            return copy == m_Copies.end() ? handle : copy->second;
        };
        // This has to wait until the list is empty, as only then m_Copies is complete. Say the
        // root refers to B through x, which isn't followed, and then through y, which is: x keeps
        // B, y gets the copy B2, and this loop sets x to B2 too.
        for (const auto& [source, target] : m_Copies) {
            // An element that stands for itself is an original, whose references must stay as they
            // are.
            CDmElement* element = source == target ? nullptr : g_pDataModel->GetElement(target);
            for (CDmAttribute* a = element ? element->FirstAttribute() : nullptr; a; a = a->NextAttribute()) {
                const WritableScope writable(*a);
                if (a->GetType() == DmAttributeType_t::Element) a->SetValue(copyOf(a->GetValue<DmElementHandle_t>()));
                CDmArrayRef<DmElementHandle_t> array(a);
                for (int i = 0; i < array.Count(); ++i) array.Set(i, copyOf(array[i]));
            }
        }
    }

    const DmTraversalDepth_t m_nDepth;
    const bool m_bSameFileOnly;
    std::unordered_map<DmElementHandle_t, DmElementHandle_t> m_Copies;
    std::vector<Pair> m_Waiting;
};

} // namespace

// The result is null when no element could be made, for instance because the class is abstract. No
// id is handed on to the copy.
CDmElement* CDmElement::Copy(DmTraversalDepth_t depth, bool externalOnly, bool sameFileOnly) const {
    CDmElement* copy = g_pDataModel->GetElement(g_pDataModel->CreateElement(m_Type, GetName(), m_FileId));
    if (copy) CopyAttributesTo(copy, depth, externalOnly, sameFileOnly);
    return copy;
}

void CDmElement::CopyAttributesTo(CDmElement* target, DmTraversalDepth_t depth, bool externalOnly,
                                  bool sameFileOnly) const {
    // Both scopes last through the whole copy, Retarget included: changes aren't recorded, and
    // AcceptsElement takes elements of every class.
    const CDisableUndo disableUndo;
    const DmCopyScope copies;
    ElementCopier(depth, sameFileOnly).Copy(*this, *target, externalOnly);
}
