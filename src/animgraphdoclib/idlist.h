#pragma once
// Objects with ids, in the order of a document, which are found by id at once.

#include "animgraphdoclib/documentobject.h"

#include <algorithm>
#include <unordered_map>

// The list itself is the declared member of the class that has the index beside it. Editors also change the list alone,
// so that the index only says where to look first.
template <class T, auto IdMember> class AnimDocIdIndex {
public:
    using List = CUtlVector<COwnedPtr<T>>;
    using ID = std::remove_cvref_t<decltype(std::declval<T>().*IdMember)>;

    T* Find(const List& list, ID id) const { // null when there is none
        auto hasID = [id](const COwnedPtr<T>& object) { return object && (*object).*IdMember == id; };
        const auto known = m_Places.find(id);
        if (known != m_Places.end() && list.IsValidIndex(known->second) && hasID(list[known->second]))
            return list[known->second].Get();
        const auto found = std::ranges::find_if(list, hasID);
        return found == list.end() ? nullptr : found->Get();
    }
    void Rebuild(const List& list) {
        m_Places.clear();
        for (int i = 0; i < list.Count(); ++i)
            if (list[i]) m_Places.try_emplace((*list[i]).*IdMember, i);
    }
    T* Add(List& list, T* object) {
        if (!object) return nullptr;
        const bool isFirst = !Find(list, object->*IdMember);
        const int place = list.AddToTail(object);
        if (isFirst) m_Places[object->*IdMember] = place;
        return object;
    }
    void Replace(List& list, int place, T* object) {
        if (!object) return;
        const bool isSameID = list[place] && (*list[place]).*IdMember == object->*IdMember;
        list[place] = object;
        if (!isSameID) Rebuild(list);
    }
    void Remove(List& list, const T* object) {
        if (object && list.FindAndRemove(object)) Rebuild(list);
    }
    ID NewID(const List& list) const {
        return NewAnimID<ID>([&](ID id) { return Find(list, id); });
    }

private:
    std::unordered_map<ID, int, AnimGraphDocUsedIDs::Hash> m_Places;
};
