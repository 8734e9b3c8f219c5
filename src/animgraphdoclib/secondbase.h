#pragma once
// A declaration knows the members of a class's first base. Those that come from a second one are named again, in the
// place where documents have them:
//
//     class CStateMachineComponent final : public CAnimGraphDoc_Component, public CAnimGraphDoc_StateMachine {
//     public:
//         FIELDS(CStateMachineComponent)
//         FIELD_OF_SECOND_BASE(m_states)
//         FIELD(CUtlString, m_sName, "Unnamed")
//         END_FIELDS

#include "schemalib/decl.h"

#define FIELD_OF_SECOND_BASE(member, ...)                                                                              \
    template <class Class = Self> static constexpr FieldInfo DescribeField(LineNumber<__LINE__>) {                     \
        return {#member, offsetof(Class, member), &TypeOf<decltype(Class::member)>::type, {__VA_ARGS__}};              \
    }
