#pragma once
// Shared objects with ids, in the order of a document, which are found by id at once.

#include "animgraphdoclib/documentobject.h"

#include <unordered_map>

// The list itself is the declared member of the class that has the index beside it. Whoever changes the list by other
// means calls Rebuild.
template <class T, auto IdMember> class AnimDocIdIndex {
public:
    using List = CUtlVector<CSmartPtr<T>>;
    using ID = std::remove_cvref_t<decltype(std::declval<T>().*IdMember)>;

    T* Find(ID id) const { // the first of that id; null when there is none
        auto found = m_ById.find(id);
        return found == m_ById.end() ? nullptr : found->second;
    }
    void Rebuild(const List& list) {
        m_ById.clear();
        for (const CSmartPtr<T>& object : list)
            if (object) m_ById.try_emplace((*object).*IdMember, object.Get());
    }
    T* Add(List& list, T* object) {
        if (!object) return nullptr;
        list.AddToTail(object);
        m_ById.try_emplace(object->*IdMember, object);
        return object;
    }
    void Replace(List& list, int index, T* object) {
        if (!object) return;
        list[index] = object;
        Rebuild(list);
    }
    void Remove(List& list, const T* object) {
        if (list.FindAndRemove(object)) Rebuild(list);
    }
    ID NewID() const {
        return NewAnimID<ID>([this](ID id) { return Find(id); });
    }

private:
    std::unordered_map<ID, T*, AnimGraphDocUsedIDs::Hash> m_ById;
};
