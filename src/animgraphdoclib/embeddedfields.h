#pragma once
// What several classes say about all of their published members.

#include "reflection/attributes.h"

// Editors show them in one line.
inline void EmbedFields(Reflection::CTypeInfo& type) {
    for (const auto& field : type.GetFields()) field->AddAttribute(Attribute::UI::Embed());
}
// Editors show them below the headings of their declarations.
inline void GroupFields(Reflection::CTypeInfo& type) {
    for (const auto& field : type.GetFields())
        if (const char* group = field->m_Declaration.options.group) field->AddAttribute(Attribute::Group(group));
}
