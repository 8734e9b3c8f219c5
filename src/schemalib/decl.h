#pragma once
// Declares the members of a class once, for everything that works on them: documents, schema records, editors,
// elements, saved games.
//
//     // In the header: a member a line, with its default value and then its options.
//     struct CBreakPiece : CGameDataNode {
//         FIELDS(CBreakPiece)
//         FIELD(CUtlString, m_Name)
//         FIELD(float, m_flFadeTime, 2.5f, .label = "Fade Time", .min = 0, .max = 60)
//         FIELD(PieceShape_t, m_nShape, PieceShape_t::Box, .key = "shape")
//         FIELD(CUtlVector<std::unique_ptr<CBreakCommand>>, m_Commands)
//         END_FIELDS
//         int m_nTimesBroken = 0; // an ordinary member: nothing of the above sees it
//     };
//
//     // In one source file, which includes the headers of all classes that the members hold or point to.
//     CLASS(CBreakPiece, CGameDataNode, .label = "Break Piece")
//
// docs/declaring-classes.md shows a class of each family. Members of your own types: type.h.

#include "schemalib/member_types.h"

#include <concepts>
#include <iterator>
#include <span>

namespace Reflection {
class CTypeInfo;
}

// --- What a declaration says ----------------------------------------------------------------------------

// Anything that the schema system or an editor knows under a name: {"MKDataRoot"}, {"MPropertySortPriority", -1},
// {"MPropertyCustomEditor", "SmartPropAttributeEditor(bool)"}, {"MPropertyAttrExtraInfoFn", TEXT_OF(self.m_sGroup)}.
struct Metadata {
    const char* name = nullptr;
    const char* text = nullptr; // null for numbers and for names that stand alone
    CUtlString (*textOf)(const void* object) = nullptr;
    int64_t number = 0;
    bool isNumber = false;

    constexpr Metadata() = default;
    constexpr Metadata(const char* name, const char* text = nullptr) : name(name), text(text) {}
    constexpr Metadata(const char* name, CUtlString (*textOf)(const void* object)) : name(name), textOf(textOf) {}
    constexpr Metadata(const char* name, std::integral auto number) : name(name), number(number), isNumber(true) {}
};

// Whether an editor shows a member and lets the user change it.
enum class FieldState : int { Editable, ReadOnly, Hidden };

// The options of a member. Name the ones you need, in this order.
struct FieldOptions {
    const char* key = nullptr;   // its name in documents and elements, where that isn't the member's
    const char* label = nullptr; // its name for users
    const char* help = nullptr;
    const char* group = nullptr; // heading that editors show it under
    bool hidden = false;         // editors never show it
    bool notStored = false;      // copied and compared, but in no document
    bool notCopied = false;      // neither copied nor compared: it only shows what other members hold
    uint32_t flags = 0;          // what the class's family defines
    uint32_t elementFlags = 0;   // of its element attribute
    uint8_t editor = 0;          // how it is edited, and what that editor is told: a list's name, a file type
    const char* editorArgument = nullptr;
    const EnumInfo* names = nullptr;                           // other names for the values of its enumeration
    double min = 0, max = 0;                                   // both 0: any value
    uint32_t dirty = 0;                                        // what has to be built again after a change
    void (*accept)(const void* object, void* value) = nullptr; // ACCEPT(…) or LIMITED(0, 1): see toolattr/README.md
    void (*set)(void* object, const void* value) = nullptr;    // SETTER(SetName): changes go through this function
    FieldState (*state)(const void* object) = nullptr;         // STATE(self.m_bUseScale ? Editable : Hidden)
    int (*changed)(void* object) = nullptr;                    // CHANGED(self.OnNameChanged()): called after a change
    const char* published = nullptr;                           // its name in reflection, which has no other members
    const struct ToolAttrHooks* hooks = nullptr;               // for few members: toolattr/attributetable.h
    Metadata metadata[4] = {};
};

// The options of a class.
struct ClassOptions {
    const char* name = nullptr;  // in documents and schema records, where that isn't the C++ name
    const char* label = nullptr; // its name for users
    const char* help = nullptr;
    const char* icon = nullptr;
    const char* parents = nullptr; // kinds of nodes that may hold it
    bool storesClassName = false;  // "_class" is written even where no pointer needs it; derived classes inherit this
    bool missingMembersAreNull = false;          // members that a document lacks become 0 and empty, not their defaults
    uint32_t flags = 0;                          // what the class's family defines
    const struct ReflectedBase* bases = nullptr; // BASES(…), where reflection has others than C++
    // CALL(CBreakPiece::SaveMore) and so on: member functions that save and load what is no plain member, after the
    // declared ones, and that name the object in an editor's list.
    void (*save)(const void* object, CKV3TransferSaveContext& context) = nullptr;
    void (*load)(void* object, CKV3TransferLoadContext& context) = nullptr;
    void (*elementLabel)(const void* object, CUtlString& label) = nullptr;
    Metadata metadata[6] = {};
    // For reflection/typeinfo.h: adds what only reflection knows, and copies the whole object, into `to` or a new one.
    void (*reflect)(Reflection::CTypeInfo& type) = nullptr;
    void* (*copy)(const void* from, void* to) = nullptr;
};

struct EnumRow {
    int64_t value;
    const char* name;
    const char* label = nullptr;
    const char* help = nullptr;
    bool suppressed = false; // editors don't offer it
};

struct EnumOptions {
    const char* name = nullptr; // where that isn't the C++ name, as for an enumeration of a class
    bool anyCase = false;       // documents may spell the names in any case, and an unknown one is no error but
    int64_t fallback = 0;       // reads as this
    std::span<const EnumRow> published{}; // what reflection has instead of the rows, where it differs from them
};

// --- The tables -----------------------------------------------------------------------------------------

struct EnumInfo {
    const char* cppName;
    uint8_t size;
    std::span<const EnumRow> rows;
    EnumOptions options;

    constexpr const char* Name() const { return options.name ? options.name : cppName; }
};

// A value that functions get and set, where there is no member to point to.
struct PropertyFunctions {
    void (*get)(const void* object, void* value);
    WithValue withValue;
};

struct FieldInfo {
    const char* name = nullptr;
    uint32_t offset = 0; // from the start of its own class, which isn't always that of the object
    const TypeInfo* type = nullptr;
    FieldOptions options;
    const PropertyFunctions* property = nullptr; // then there is no offset

    constexpr const char* Key() const { return options.key ? options.key : name; }
};

// Numbered as the schema system does. All return null for what the class can't do.
enum class ClassOperation : int {
    Allocate = 3,    // a new object
    Delete = 4,      // returns 1
    Construct = 5,   // an object in the memory given
    Destruct = 6,    // returns 1
    Deduce = 7,      // the ClassInfo of what the object really is
    ToBase = 8,      // the address of the object's base part
    WholeObject = 9, // the address of what the object really is
};

struct ClassInfo {
    const char* cppName;
    const ClassInfo* base;
    uint32_t size;
    uint32_t alignment;
    bool isPolymorphic;
    bool isAbstract;
    std::span<const FieldInfo> fields; // without those of the base
    void* (*operate)(ClassOperation operation, void* object);
    ClassOptions options;
    mutable const struct ClassState* state = nullptr; // made at first use

    constexpr const char* Name() const { return options.name ? options.name : cppName; }
    constexpr bool DerivesFrom(const ClassInfo& other) const {
        return this == &other || (base && base->DerivesFrom(other));
    }
};

struct ReflectedBase {
    const ClassInfo* info = nullptr; // null ends the list
    void* (*cast)(void* object) = nullptr;
};

// --- In the header --------------------------------------------------------------------------------------

// The lines between FIELDS and END_FIELDS hold one FIELD or PROP each; comments and ordinary members may stand in
// between. Everything from FIELDS on is public.
#define FIELDS(Class)                                                                                                  \
public:                                                                                                                \
    using Self = Class;                                                                                                \
    enum : int { FIRST_FIELD_LINE = __LINE__ };                                                                        \
    static void DescribeField(Self*); /* hides the base's */

// FIELD(type, member), FIELD(type, member, default) or FIELD(type, member, default, .option = value, …).
// A default with commas needs its type and round brackets: Vector(0, 0, 1). A type with commas needs an alias.
#define FIELD(Type, member, ...)                                                                                       \
    DeclaredType<Type> member DECL_FIRST(__VA_OPT__(= DECL_FIRST(__VA_ARGS__), ){});                                   \
    template <class Class = Self> static constexpr FieldInfo DescribeField(LineNumber<__LINE__>) {                     \
        using Value [[maybe_unused]] = DeclaredType<Type>;                                                             \
        return {#member,                                                                                               \
                offsetof(Class, member),                                                                               \
                &TypeOf<decltype(Class::member)>::type,                                                                \
                {__VA_OPT__(DECL_REST(__VA_ARGS__))}};                                                                 \
    }

// A value behind two functions: `Type GetFadeTime() const` and `void SetFadeTime(Type)`.
#define PROP(Type, key, Getter, Setter, ...)                                                                           \
    template <class Class = Self> static constexpr FieldInfo DescribeField(LineNumber<__LINE__>) {                     \
        using Value = DeclaredType<Type>;                                                                              \
        FieldInfo field{key, 0, &TypeOf<Value>::type, {__VA_ARGS__}, &PropertyOf<Class, Value, &Class::Getter>};       \
        field.options.set = SETTER(Setter);                                                                            \
        return field;                                                                                                  \
    }
// One that nobody sets, and no document has.
#define READ_ONLY_PROP(Type, key, Getter, ...)                                                                         \
    template <class Class = Self> static constexpr FieldInfo DescribeField(LineNumber<__LINE__>) {                     \
        using Value = DeclaredType<Type>;                                                                              \
        FieldInfo field{key, 0, &TypeOf<Value>::type, {__VA_ARGS__}, &PropertyOf<Class, Value, &Class::Getter>};       \
        field.options.notStored = true;                                                                                \
        return field;                                                                                                  \
    }

// END_ROOT instead of END_FIELDS in the first class of a family with virtual functions, so that an object behind a
// pointer to it knows what it is.
#define END_FIELDS DECL_END_FIELDS(const ClassInfo& GetClassInfo() const)
#define END_ROOT                                                                                                       \
    DECL_END_FIELDS(virtual const ClassInfo& GetClassInfo() const)                                                     \
    enum : int { HAS_DECLARED_ROOT };
#define DECL_END_FIELDS(getter)                                                                                        \
    enum : int { LAST_FIELD_LINE = __LINE__ };                                                                         \
    static const ClassInfo s_classInfo;                                                                                \
    getter;

// In options. `self` is the object.
#define SETTER(Function) (&SetThrough<Self, Value, &Self::Function>)
// Corrects `value`, which somebody wants the member to have: ACCEPT(value = CleanPath(value)). One that is refused
// becomes the present value: ACCEPT(if (!IsKind(value)) value = self.m_nKind).
#define ACCEPT(correction)                                                                                             \
    [](const void* object, void* wanted) {                                                                             \
        [[maybe_unused]] auto& self = *static_cast<const Self*>(object);                                               \
        auto& value = *static_cast<Value*>(wanted);                                                                    \
        correction;                                                                                                    \
    }
#define LIMITED(lowest, highest) ACCEPT(value = LimitNumber(value, lowest, highest))
#define STATE(expression)                                                                                              \
    [](const void* object) {                                                                                           \
        using enum FieldState;                                                                                         \
        [[maybe_unused]] auto& self = *static_cast<const Self*>(object);                                               \
        return expression;                                                                                             \
    }
#define TEXT_OF(expression)                                                                                            \
    [](const void* object) -> CUtlString {                                                                             \
        [[maybe_unused]] auto& self = *static_cast<const Self*>(object);                                               \
        return expression;                                                                                             \
    }
#define CHANGED(expression)                                                                                            \
    [](void* object) -> int {                                                                                          \
        [[maybe_unused]] auto& self = *static_cast<Self*>(object);                                                     \
        return expression;                                                                                             \
    }

// An enumeration from a list of its values:
//     #define PIECE_SHAPES(ROW) ROW(Box, 0) ROW(Ball, 1, "Round Ball") ROW(Mesh, 2, "Mesh", "Slow with many pieces")
//     ENUM(PieceShape_t, int32_t, PIECE_SHAPES)
// A row is ROW(name, value, label, help, suppressed). An enumeration that belongs to a class is declared before it,
// with a `using` inside.
#define ENUM(Enum, Number, LIST)                                                                                       \
    enum class Enum : Number { LIST(DECL_ENUMERATOR) };                                                                \
    ENUM_INFO(Enum)

// This alone for an enumeration that was defined elsewhere.
#define ENUM_INFO(Enum)                                                                                                \
    extern const EnumInfo enumInfo_##Enum;                                                                             \
    constexpr const EnumInfo* GetEnumInfo(const Enum*) { return &enumInfo_##Enum; }

// --- In the source file ---------------------------------------------------------------------------------

// CLASS(class, base, .option = value, …); the base is void when there is none, or none that is declared.
#define CLASS(Class, Base, ...)                                                                                        \
    static constexpr auto fields_##Class = MakeFieldTable<Class>();                                                    \
    constinit const ClassInfo Class::s_classInfo = MakeClassInfo<Class, Base>(#Class, fields_##Class, {__VA_ARGS__});  \
    const ClassInfo& Class::GetClassInfo() const { return s_classInfo; }                                               \
    extern const ClassInfo* const classInfo_##Class;                                                                   \
    constinit const ClassInfo* const classInfo_##Class = &Class::s_classInfo;

// In options of a class: a member function with one argument.
#define CALL(Function) (&MemberCall<&Function>::Call)

// For .bases: what reflection calls the class's bases.
#define BASES(Class, ...) ReflectedBases<Class, __VA_ARGS__>

// ENUM_ROWS(enumeration, list, .option = value, …)
#define ENUM_ROWS(Enum, LIST, ...)                                                                                     \
    static constexpr EnumRow enumRows_##Enum[] = {LIST(DECL_ENUM_ROW)};                                                \
    constinit const EnumInfo enumInfo_##Enum{#Enum, sizeof(Enum), enumRows_##Enum, {__VA_ARGS__}};

// --- How it works ---------------------------------------------------------------------------------------

#define DECL_FIRST(first, ...) first
#define DECL_REST(first, ...) __VA_ARGS__
#define DECL_ENUMERATOR(name, value, ...) name = value,
#define DECL_ENUM_ROW(name, value, ...) {value, #name __VA_OPT__(, ) __VA_ARGS__},

// The nearest one within the limits; what isn't a number becomes the lowest.
template <class T> constexpr T LimitNumber(T number, std::type_identity_t<T> lowest, std::type_identity_t<T> highest) {
    return number > lowest ? (number < highest ? number : highest) : lowest;
}

template <class T> using DeclaredType = T; // lets a member be declared as `DeclaredType<float[3]> m_x`

// FIELD gives each member a function that describes it. They are told apart by their line, so that the table is
// made by calling the functions of all lines of the class in turn.
template <int Line> using LineNumber = std::integral_constant<int, Line>;
template <class Class, int Line>
concept HasFieldInLine = requires {
    Class::DescribeField(LineNumber<Line>());
};

template <class Class, int Line> constexpr void AddField(FieldInfo*& next) {
    if constexpr (HasFieldInLine<Class, Line>) *next++ = Class::DescribeField(LineNumber<Line>());
}

template <class Class> constexpr auto MakeFieldTable() {
    constexpr int first = Class::FIRST_FIELD_LINE;
    return []<int... Line>(std::integer_sequence<int, Line...>) {
        std::array<FieldInfo, (0 + ... + int(HasFieldInLine<Class, first + Line>))> fields;
        [[maybe_unused]] FieldInfo* next = fields.data();
        (AddField<Class, first + Line>(next), ...);
        return fields;
    }
    (std::make_integer_sequence<int, Class::LAST_FIELD_LINE - first + 1>());
}

template <class Class, class Base> [[gnu::cold]] void* OperateOnClass(ClassOperation operation, void* object) {
    auto* self = static_cast<Class*>(object);
    switch (operation) {
    case ClassOperation::Deduce: return const_cast<ClassInfo*>(&self->GetClassInfo());
    case ClassOperation::ToBase:
        if constexpr (!std::is_void_v<Base>) return static_cast<Base*>(self);
        break;
    case ClassOperation::WholeObject:
        if constexpr (std::is_polymorphic_v<Class>) return dynamic_cast<void*>(self);
        return object;
    default:
        if constexpr (std::is_default_constructible_v<Class>) switch (operation) {
            case ClassOperation::Allocate: return new Class();
            case ClassOperation::Delete: return delete self, reinterpret_cast<void*>(1);
            case ClassOperation::Construct: return new (object) Class();
            case ClassOperation::Destruct: return self->~Class(), reinterpret_cast<void*>(1);
            default: break;
            }
    }
    return nullptr;
}

template <class Class, class Base>
constexpr ClassInfo MakeClassInfo(const char* name, std::span<const FieldInfo> fields, const ClassOptions& options) {
    static_assert(
        !std::is_polymorphic_v<Class> || std::is_polymorphic_v<Base> || requires { Class::HAS_DECLARED_ROOT; },
        "The first declared class of a family with virtual functions ends with END_ROOT");
    const ClassInfo* base = nullptr;
    if constexpr (!std::is_void_v<Base>) base = &Base::s_classInfo;
    return {.cppName = name,
            .base = base,
            .size = sizeof(Class),
            .alignment = alignof(Class),
            .isPolymorphic = std::is_polymorphic_v<Class>,
            .isAbstract = !std::is_default_constructible_v<Class>,
            .fields = fields,
            .operate = &OperateOnClass<Class, Base>,
            .options = options};
}

template <auto Function> struct MemberCall;
template <class Class, class Argument, void (Class::*Function)(Argument&)> struct MemberCall<Function> {
    static void Call(void* object, Argument& argument) { (static_cast<Class*>(object)->*Function)(argument); }
};
template <class Class, class Argument, void (Class::*Function)(Argument&) const> struct MemberCall<Function> {
    static void Call(const void* object, Argument& argument) {
        (static_cast<const Class*>(object)->*Function)(argument);
    }
};

template <class Class, class... Base>
inline constexpr ReflectedBase ReflectedBases[] = {
    {&Base::s_classInfo, [](void* object) -> void* { return static_cast<Base*>(static_cast<Class*>(object)); }}..., {}};

template <class Enum>
requires std::is_enum_v<Enum>
struct TypeOf<Enum> {
    static constexpr TypeInfo type{.kind = TypeKind::Enum,
                                   .size = sizeof(Enum),
                                   .alignment = alignof(Enum),
                                   .isSigned = std::is_signed_v<std::underlying_type_t<Enum>>,
                                   .enumInfo = GetEnumInfo(static_cast<const Enum*>(nullptr))};
};

template <class Class>
requires std::is_same_v<typename Class::Self, Class>
struct TypeOf<Class> {
    static constexpr TypeInfo type{
        .kind = TypeKind::Class, .size = sizeof(Class), .alignment = alignof(Class), .classInfo = &Class::s_classInfo};
};

template <class Class, class Value, auto Function> void SetThrough(void* object, const void* value) {
    (static_cast<Class*>(object)->*Function)(*static_cast<const Value*>(value));
}

template <class Class, class Value, auto Getter>
inline constexpr PropertyFunctions PropertyOf{
    .get = [](const void* object,
              void* value) { *static_cast<Value*>(value) = (static_cast<const Class*>(object)->*Getter)(); },
    .withValue =
        [](void* context, void (*use)(void*, void*)) {
            Value value{};
            use(context, &value);
        }};
