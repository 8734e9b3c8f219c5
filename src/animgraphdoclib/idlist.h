#pragma once
// Objects with ids, in the order of a document, which are found by id at once.

#include "animgraphdoclib/documentobject.h"

#include <algorithm>
#include <unordered_map>

// The list itself is the declared member of the class that has the index beside it. Whoever changes the list by other
// means calls Rebuild.
template <class T, auto IdMember> class AnimDocIdIndex {
public:
    using List = CUtlVector<COwnedPtr<T>>;
    using ID = std::remove_cvref_t<decltype(std::declval<T>().*IdMember)>;

    int FindPlace(ID id) const { // of the first with that id; -1 when there is none
        auto found = m_Places.find(id);
        return found == m_Places.end() ? -1 : found->second;
    }
    T* Find(const List& list, ID id) const { // null when there is none
        const int place = FindPlace(id);
        return list.IsValidIndex(place) ? list[place].Get() : nullptr;
    }
    void Rebuild(const List& list) {
        m_Places.clear();
        for (int i = 0; i < list.Count(); ++i)
            if (list[i]) m_Places.try_emplace((*list[i]).*IdMember, i);
    }
    T* Add(List& list, T* object) {
        if (!object) return nullptr;
        m_Places.try_emplace(object->*IdMember, list.AddToTail(object));
        return object;
    }
    void Replace(List& list, int place, T* object) {
        if (!object) return;
        const bool isSameID = list[place] && (*list[place]).*IdMember == object->*IdMember;
        list[place] = object;
        if (!isSameID) Rebuild(list);
    }
    void Remove(List& list, const T* object) {
        const int removed = object ? list.Find(object) : -1;
        if (removed < 0) return;
        const ID id = object->*IdMember;
        list.Remove(removed);
        if (FindPlace(id) == removed) m_Places.erase(id);
        for (auto& [other, place] : m_Places) place -= place > removed;
        // Another one may have the same id.
        auto next = std::ranges::find_if(list, [id](const auto& other) { return other && (*other).*IdMember == id; });
        if (next != list.end()) m_Places.try_emplace(id, int(next - list.begin()));
    }
    ID NewID() const {
        return NewAnimID<ID>([this](ID id) { return FindPlace(id) >= 0; });
    }

private:
    std::unordered_map<ID, int, AnimGraphDocUsedIDs::Hash> m_Places;
};
