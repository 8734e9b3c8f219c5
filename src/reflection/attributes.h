#pragma once
// The attributes of types, published members and values of enumerations.
//
//     type.AddAttribute(Attribute::Icon({"game:tools/images/animgraph_editor/node_icon_group.png"}));
//     if (auto* icon = type.FindAttribute<Attribute::Icon>()) Show(icon->m_Value.path);
//
// An attribute class is one line: its name, what its attributes hold in m_Value, and the attribute class that it
// derives from.

#include "mathlib/color.h"
#include "reflection/typeinfo.h"

#include <array>
#include <functional>

namespace Reflection {

template <size_t N> struct AttributeName {
    char text[N];
    consteval AttributeName(const char (&name)[N]) { std::copy_n(name, N, text); }
};
struct NoValue {};

template <AttributeName Name, class Value = NoValue, class Base = CAttribute> class AttributeClass : public Base {
public:
    using Self = AttributeClass;

    AttributeClass() = default;
    explicit AttributeClass(Value value) : m_Value(std::move(value)) {}

    static const ClassInfo s_classInfo;
    const ClassInfo& GetClassInfo() const override { return s_classInfo; }

    Value m_Value{};
};
template <AttributeName Name, class Value, class Base>
constinit const ClassInfo AttributeClass<Name, Value, Base>::s_classInfo = [] {
    ClassInfo info = MakeClassInfo<AttributeClass, Base>(Name.text, {}, {});
    if constexpr (std::is_copy_constructible_v<Value>) info.options.copy = &CopyWhole<AttributeClass>;
    return info;
}();

} // namespace Reflection

namespace Attribute {

using Reflection::AttributeClass;
using Reflection::CValueRef;

// --- What attributes hold -------------------------------------------------------------------------------

// Asks an object. Made of a member function without arguments, whose class the object must be or derive from. An
// attribute that holds one can't be copied.
template <class T> class Getter {
public:
    Getter() = default;
    template <class C, class Result>
    Getter(Result (C::*function)() const)
        : m_Get([function](const CValueRef& owner, T& value) {
              auto* object = owner.Read<C>();
              if (object) value = (object->*function)();
              return object != nullptr;
          }) {}
    Getter(Getter&&) = default;
    Getter& operator=(Getter&&) = default;

    explicit operator bool() const { return bool(m_Get); }
    // The fallback when there is no function or the owner is no such object.
    T Get(const CValueRef& owner, T fallback = {}) const {
        if (m_Get) m_Get(owner, fallback);
        return fallback;
    }

private:
    std::function<bool(const CValueRef&, T&)> m_Get;
};

// A text that may be changed.
struct TextAccess {
    TextAccess() = default;
    template <class C, class Result>
    TextAccess(Result (C::*getter)() const, void (C::*setter)(const CUtlString&) = nullptr) : get(getter) {
        if (setter)
            set = [setter](const CValueRef& owner, const CUtlString& text) {
                auto* object = owner.Write<C>();
                if (object) (object->*setter)(text);
                return object != nullptr;
            };
    }

    Getter<CUtlString> get;
    std::function<bool(const CValueRef& owner, const CUtlString& text)> set; // may be empty
};

// Whether an object is switched on, which may be changed.
struct SwitchAccess {
    SwitchAccess() = default;
    template <class C, class Argument>
    SwitchAccess(bool (C::*getter)() const, void (C::*setter)(Argument))
        : get(getter), set([setter](const CValueRef& owner, bool value) {
              auto* object = owner.Write<C>();
              if (object) (object->*setter)(value);
              return object != nullptr;
          }) {}

    Getter<bool> get;
    std::function<bool(const CValueRef& owner, bool value)> set;
};

// How people read and type the values of a class.
struct TextForm {
    std::string (*toText)(const void* value) = nullptr;
    bool (*fromText)(void* value, TextView text) = nullptr; // false for a text that is no such value
};

struct IconFile {
    const char* path = "";
    bool flag = false;
};
struct Range {
    double minimum = 0, maximum = 1;
};
struct BinaryChoiceLabels {
    CUtlString first, second;
};
struct FontStyle {
    bool first = false, second = false;
    Getter<::Color> color = {};
};

// Called after the editor added an element to an array.
struct ElementHandler {
    ElementHandler() = default;
    template <class C>
    ElementHandler(void (C::*function)(int index))
        : call([function](const CValueRef& owner, int index) {
              if (auto* object = owner.Write<C>()) (object->*function)(index);
          }) {}
    ElementHandler(ElementHandler&&) = default;
    std::function<void(const CValueRef& owner, int index)> call;
};

// How elements of an array come and go, where that is more than changing the array: the types that can be added, a new
// element of the type with that name, and the removal of one.
struct ElementOperations {
    using Types = std::vector<const Reflection::CTypeInfo*>;

    ElementOperations() = default;
    template <class Owner, class Element>
    ElementOperations(Types (Owner::*list)(bool includeDeprecated) const, Element* (Owner::*add)(const char* className),
                      void (Owner::*removeElement)(Element*))
        : getTypes([list](const CValueRef& owner, bool includeDeprecated) {
              auto* object = owner.Read<Owner>();
              return object ? (object->*list)(includeDeprecated) : Types();
          }),
          create([add](const CValueRef& owner, const char* className) -> Reflection::Object* {
              auto* object = owner.Write<Owner>();
              return object ? (object->*add)(className) : nullptr;
          }),
          remove([removeElement](const CValueRef& owner, const CValueRef& element) {
              auto* object = owner.Write<Owner>();
              auto* part = element.Write<Element>();
              if (object && part) (object->*removeElement)(part);
          }) {}
    ElementOperations(ElementOperations&&) = default;

    std::function<Types(const CValueRef& owner, bool includeDeprecated)> getTypes;
    std::function<Reflection::Object*(const CValueRef& owner, const char* className)> create; // null when it can't
    std::function<void(const CValueRef& owner, const CValueRef& element)> remove;
};

// --- The attributes -------------------------------------------------------------------------------------

using ArrayOperator = AttributeClass<"Attribute::ArrayOperator", ElementOperations>;
using Color = AttributeClass<"Attribute::Color", ::Color>;
using Deprecated = AttributeClass<"Attribute::Deprecated">; // not offered where new objects are made
using Description = AttributeClass<"Attribute::Description", const char*>;
using FriendlyName = AttributeClass<"Attribute::FriendlyName", const char*>;
using Group = AttributeClass<"Attribute::Group", const char*>;
using Icon = AttributeClass<"Attribute::Icon", IconFile>;
using IsEnabled = AttributeClass<"Attribute::IsEnabled", SwitchAccess>;
using ObjectColor = AttributeClass<"Attribute::ObjectColor", Getter<::Color>>;
using ObjectGroup = AttributeClass<"Attribute::ObjectGroup", TextAccess>;
using ObjectIcon = AttributeClass<"Attribute::ObjectIcon", Getter<const char*>>;
using ObjectName = AttributeClass<"Attribute::ObjectName", TextAccess>;
using ValueText = AttributeClass<"Attribute::ValueText", TextForm>;
using TypeFactory = AttributeClass<"Attribute::TypeFactory", std::array<uint64_t, 3>>;

namespace Array {
using BeforeElementRemoved = AttributeClass<"Attribute::Array::BeforeElementRemoved", ElementHandler>;
using OnElementAdded = AttributeClass<"Attribute::Array::OnElementAdded", ElementHandler>;
} // namespace Array

namespace UI {

struct Choice_t {
    CUtlString value, label;
};

using Edit = AttributeClass<"Attribute::UI::Edit">; // shown with the usual editor of its type
using EditBinaryChoice = AttributeClass<"Attribute::UI::EditBinaryChoice", BinaryChoiceLabels, Edit>;
using EditCheckBox = AttributeClass<"Attribute::UI::EditCheckBox", Reflection::NoValue, Edit>;
using EditComboBox = AttributeClass<"Attribute::UI::EditComboBox", Getter<CUtlVector<Choice_t>>, Edit>;
using EditEnum = AttributeClass<"Attribute::UI::EditEnum", Reflection::NoValue, Edit>;
using EditLabel = AttributeClass<"Attribute::UI::EditLabel", Reflection::NoValue, Edit>;
using EditSlider = AttributeClass<"Attribute::UI::EditSlider", Range, Edit>;
using EditTextBox = AttributeClass<"Attribute::UI::EditTextBox", Reflection::NoValue, Edit>;

using AutoExpand = AttributeClass<"Attribute::UI::AutoExpand">;
using AutoRefresh = AttributeClass<"Attribute::UI::AutoRefresh">;
using Embed = AttributeClass<"Attribute::UI::Embed">;
using Font = AttributeClass<"Attribute::UI::Font", FontStyle>;
using Hidden = AttributeClass<"Attribute::UI::Hidden", Getter<bool>>; // always, without a function
using HideAddRemoveButtons = AttributeClass<"Attribute::UI::HideAddRemoveButtons">;
using ReadOnly = AttributeClass<"Attribute::UI::ReadOnly", Getter<bool>>;
using RefreshObjectOnChange = AttributeClass<"Attribute::UI::RefreshObjectOnChange">;
using SortPriority = AttributeClass<"Attribute::UI::SortPriority", int>;

} // namespace UI
} // namespace Attribute

namespace Reflection {

// What the attributes of a value's type say about the value.
::Color GetColorAttribute(const CValueRef& value, ::Color fallback);
::Color GetObjectColor(const CValueRef& value, ::Color fallback);
const char* GetObjectIcon(const CValueRef& value); // null when there is none
const char* GetFriendlyName(const CValueRef& value);
const char* GetIconAttribute(const CValueRef& value, const char* fallback);

} // namespace Reflection
