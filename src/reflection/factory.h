#pragma once
// Makes objects of one family by the names of their classes, for editors that offer a list of them.
//
//     // nodes.inc holds a ROW for each class in the order in which it is offered: see schemalib/class_list.h
//     constexpr Reflection::CTypeFactory<CGraphNode> g_NodeFactory{g_GraphNodes};
//     CGraphNode* node = g_NodeFactory.Create("CAddNode");

#include "reflection/typeinfo.h"
#include "schemalib/class_list.h"

namespace Reflection {

// Null when the list has no such class that objects can be made of. No name may be in the list twice.
const ClassInfo* FindCreatableClass(const ClassList& classes, std::string_view name, bool exactCase = false);
// In the list's order; without deprecated ones unless they are wanted.
std::vector<const CTypeInfo*> GetRegisteredTypes(const ClassList& classes, bool includeDeprecated);

template <class Base> struct CTypeFactory {
    const ClassList& classes;
    bool exactCase = false; // of the names

    // A new object that the caller owns; null for a name that isn't in the list.
    Base* Create(std::string_view className) const {
        const ClassInfo* info = FindCreatableClass(classes, className, exactCase);
        if (!info) return nullptr;
        void* object = info->operate(ClassOperation::Allocate, nullptr);
        return static_cast<Base*>(GetTypeInfo(*info).CastTo(object, GetTypeID<Base>()));
    }
    std::vector<const CTypeInfo*> GetRegisteredTypes(bool includeDeprecated) const {
        return Reflection::GetRegisteredTypes(classes, includeDeprecated);
    }
};

} // namespace Reflection
