#pragma once
// Functions that game data refers to by name: "choice_name", "invisible_func" and the like. Whoever defines one
// registers it here.

#include "toolattr/toolattr.h"

#include <functional>
#include <map>
#include <string>

class CToolAttrHost {
public:
    using ChoiceProvider =
        std::function<void(IBaseToolAttr*, const ToolAttrPath&, CUtlVector<ToolAttrStringChoice_t>& choices)>;
    using Predicate = std::function<bool(const ToolAttrPath&, IBaseToolAttr*)>;
    using Comparator = std::function<bool(const KeyValues3& value, const KeyValues3& defaultValue)>;
    template <class Function> using Table = std::map<std::string, Function, NoCaseLess>;

    Table<ChoiceProvider> m_ChoiceProviders;
    Table<Predicate> m_Predicates;
    Table<Comparator> m_Comparators; // whether a document is the default, by the name of its class

    static CToolAttrHost& Get();

    // Null when nobody registered the name.
    template <class Function> static const Function* Find(const Table<Function>& table, std::string_view name) {
        auto found = table.find(name);
        return found == table.end() ? nullptr : &found->second;
    }
};
