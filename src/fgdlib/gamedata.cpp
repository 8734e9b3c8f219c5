#include "fgdlib/gamedata.h"

#include <algorithm>

// --- Types ----------------------------------------------------------------------------------------------

namespace {

enum class Form { Alone, WithParameter, OfElements };
struct TypeRow {
    FGDType type;
    std::string_view name;
    Form form;
};
constexpr TypeRow kTypes[] = {
#define FGD_ROW(constant, name, form) {FGD_##constant, name, Form::form},
    FGD_TYPES(FGD_ROW)
#undef FGD_ROW
    // Other names.
    {FGD_INTEGER, "int", Form::Alone},
    {FGD_BOOLEAN, "bool", Form::Alone},
};

} // namespace

const char* GetFGDTypeName(FGDType type) { return type < 0 || type >= FGD_TYPE_COUNT ? "" : kTypes[type].name.data(); }

bool CFGDVariableType::Parse(TextView text) {
    *this = {};
    CFGDVariableType parsed;
    Form expected = Form::OfElements; // a type's name
    for (const CUtlString& word : K_SplitString(text, ": \t\r\n")) {
        if (expected == Form::WithParameter) {
            parsed.parameter = word;
            expected = Form::Alone;
            continue;
        }
        const auto* row = std::ranges::find_if(kTypes, [&](const TypeRow& r) { return !K_stricmp_fast(r.name, word); });
        if (expected == Form::Alone || row == std::end(kTypes)) return false;
        if (parsed.type == FGD_NONE)
            parsed.type = row->type;
        else
            parsed.elements.push_back(row->type);
        expected = row->form;
    }
    if (expected != Form::Alone) return false;
    *this = parsed;
    return true;
}

// --- Keys -----------------------------------------------------------------------------------------------

// These lists add up when a class and its base both have them.
static bool IsMergeable(FGDType type) {
    return type == FGD_CHOICES || type == FGD_FLAGS || type == FGD_TAG_LIST || type == FGD_TAG_LIST_DYNAMIC ||
           type == FGD_SUGGESTIONS || type == FGD_FLAGCHOICES;
}

void CFGDChoiceList::MergeMissingFrom(const CFGDChoiceList& other) {
    if (type != other.type) return;
    const bool byText = type == FGD_TAG_LIST || type == FGD_TAG_LIST_DYNAMIC || type == FGD_SUGGESTIONS;
    for (const CFGDChoice& choice : other.choices) {
        const bool present = std::ranges::any_of(choices, [&](const CFGDChoice& own) {
            return byText ? !K_stricmp_fast(own.text, choice.text) : own.value == choice.value;
        });
        if (!present) choices.push_back(choice);
    }
}

void CFGDVariable::CopyFrom(const CFGDVariable& other) {
    m_Name = other.m_Name;
    m_LongName = other.m_LongName;
    m_Description = other.m_Description;
    m_Type = other.m_Type;
    m_pChoices = other.m_pChoices ? std::make_unique<CFGDChoiceList>(*other.m_pChoices) : nullptr;
    m_bHasDefaultText = other.m_bHasDefaultText;
    m_DefaultText = other.m_DefaultText;
    m_KV3Default = other.m_KV3Default;
    m_Metadata = other.m_Metadata;
}

// --- Classes --------------------------------------------------------------------------------------------

static auto FindByName(auto& variables, TextView name) {
    return std::ranges::find_if(variables, [&](const CFGDVariable* v) { return !K_stricmp_fast(v->m_Name, name); });
}

CFGDVariable* CFGDClass::FindVariable(TextView name) const {
    auto found = FindByName(m_Variables, name);
    return found == m_Variables.end() ? nullptr : *found;
}

const CFGDClass* CFGDClass::FindVariableOwner(TextView name) const {
    for (const CFGDClass* base : m_Bases)
        if (const CFGDClass* owner = base->FindVariableOwner(name)) return owner;
    return FindVariable(name) ? this : nullptr;
}

bool CFGDClass::AddVariable(CFGDVariable& variable) {
    auto found = FindByName(m_Variables, variable.m_Name);
    if (found == m_Variables.end()) {
        m_Variables.push_back(&variable);
        return true;
    }
    if (variable.m_Type.type == FGD_REMOVE_KEY) {
        m_Variables.erase(found);
        return false;
    }
    const CFGDVariable& present = **found;
    if (present.m_Type.type != variable.m_Type.type || !IsMergeable(variable.m_Type.type)) {
        *found = &variable;
        return true;
    }
    CFGDVariable& merged = m_Owner.CreateVariable(); // other classes may share both
    merged.CopyFrom(variable);
    if (merged.m_pChoices && present.m_pChoices) merged.m_pChoices->MergeMissingFrom(*present.m_pChoices);
    *found = &merged;
    return false;
}

void CFGDClass::Clear() {
    m_Variables.clear();
    m_Inputs.clear();
    m_Outputs.clear();
    m_OutputHandlers.clear();
    m_Bindings.clear();
}

CFGDClass& CFGDGameData::CreateClass(TextView name) {
    m_Classes.push_back(std::make_unique<CFGDClass>(*this));
    m_Classes.back()->m_Name = std::string_view(name);
    return *m_Classes.back();
}

CFGDVariable& CFGDGameData::CreateVariable() { return *m_Variables.emplace_back(std::make_unique<CFGDVariable>()); }

CFGDClass* CFGDGameData::FindClass(TextView name) const {
    for (const auto& fgdClass : m_Classes)
        if (fgdClass->m_Name == name) return fgdClass.get();
    return nullptr;
}
