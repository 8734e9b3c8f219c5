#pragma once
// Objects from the list of their classes, by names whose letter case doesn't count.

#include "morv0/text.h"
#include "reflection/factory.h"

template <class Base> Base* CreateByName(const ClassList& classes, std::string_view name) {
    for (const ClassListRow& row : classes.classes)
        if (row.Get() && NoCaseEqual()(row.Get()->Name(), name))
            return Reflection::CTypeFactory<Base>{classes}.Create(row.Get()->Name());
    return nullptr;
}

template <class T> T* CloneAs(const T& object) { return static_cast<T*>(object.Clone(Reflection::GetTypeID<T>())); }
