/*
 * Turns ordinary functions into constant records that a graph can call through one pointer type.
 * Bind picks a PulseSignature by the function's type, which takes the types of arguments and
 * result from PulseNativeType. Its CallBound is compiled once for each function and set of names,
 * and that instance's address goes into the record. At a call it reads each parameter from the
 * argument table by name, runs the function, and stores a result that isn't void under "retval".
 * To support another C++ type, specialise PulseNativeType for it.
 */
#pragma once
// Functions that Pulse graphs call: methods of cells, and functions of libraries.
//
// They are ordinary functions. Bind makes a record of one, with the names of its parameters; their types are those of
// the function:
//
//     void CWaitCell::Wait(PulseCall_t& call, float seconds) const;
//     Bind<&CWaitCell::Wait, "flDurationSec">("Wait", "Pause the cursor at this point.")
//
//     static void Open(PulseCall_t& call, std::vector<PulseEntityOf_t<"prop_door">> doors);
//     Bind<&CDoorLib::Open, PulseParameter("hDoors", "All that open at once")>("CDoorLib!Open")
//
// An argument that the graph doesn't give is 0, "", the origin or an empty array. Every value is converted as
// KeyValues3 does.

#include "mathlib/vector.h"
#include "morv0/keyvalues3.h"
#include "pulse/valuetype.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

class CBasePulseGraphInstance;
class CPulseCell_Base;
class CPulseExecCursor;

// Owns nothing: the tables, the cursor and the instance must outlive the call.
struct PulseCall_t {
    CBasePulseGraphInstance& instance;
    CPulseExecCursor& cursor;    // that executes the call
    const CPulseCell_Base* cell; // null for functions of libraries
    const KeyValues3& arguments; // a table
    KeyValues3& results;         // becomes a table with "retval"
};

struct PulseBoundType_t { // a CPulseValueFullType that is constant
    // Not explicit, so that a bare PulseValueType_t converts to a bound type that is no array and
    // has no subtype. Specialisations of PulseNativeType rely on this when their type is just an
    // enumerator.
    constexpr PulseBoundType_t(PulseValueType_t type = PulseValueType_t::PVAL_INVALID, const char* subtype = "",
                               bool isArray = false)
        : type(type), subtype(subtype), isArray(isArray) {}

    PulseValueType_t type;
    const char* subtype;
    bool isArray;
};

struct PulseBoundArg_t {
    const char* name = "";
    const char* description = "";
    PulseBoundType_t type = {};
};

struct PulseBoundFunction_t {
    const char* name;
    const char* displayName;
    const char* description;
    // A view, not a copy. Bind points it at a static array of the signature, so records can be
    // copied freely.
    std::span<const PulseBoundArg_t> arguments;
    PulseBoundType_t returnType;
    std::array<bool, 5> flags; // for the host; the third marks the default method of a cell
    void (*call)(PulseCall_t& call);
};

// --- The types of parameters and results ----------------------------------------------------------------

struct PulseEntityHandle_t {
    int32_t value;
};

// A literal can't be a template argument itself, but an object that holds its characters can. N
// counts the terminating null: "prop_door" gives 10.
template <size_t N> struct PulseText {
    consteval PulseText(const char (&characters)[N]) { std::copy_n(characters, N, text); }
    char text[N];
};
// The class name is part of the C++ type, so that it can reach the subtype. The value is the same
// handle number as in the base.
template <PulseText EntityClass> struct PulseEntityOf_t : PulseEntityHandle_t {};

// Left undefined, so a function with an unsupported type doesn't compile. Parameters need Read and
// results need Write; a type with only one of them, such as float, can be used only on that side.
template <class T> struct PulseNativeType;
template <> struct PulseNativeType<void> { static constexpr auto type = PulseValueType_t::PVAL_INVALID; };
template <> struct PulseNativeType<int32_t> {
    static constexpr auto type = PulseValueType_t::PVAL_INT;
    static int32_t Read(const KeyValues3& value) { return value.GetInt(); }
    static void Write(KeyValues3& value, int32_t number) { value.SetInt(number, KV3SpecificType::Int32); }
};
template <> struct PulseNativeType<PulseEntityHandle_t> {
    static constexpr auto type = PulseValueType_t::PVAL_EHANDLE;
    static PulseEntityHandle_t Read(const KeyValues3& value) { return {value.GetInt()}; }
    static void Write(KeyValues3& value, PulseEntityHandle_t handle) {
        value.SetInt(handle.value, KV3SpecificType::Int32);
    }
};
template <PulseText EntityClass> struct PulseNativeType<PulseEntityOf_t<EntityClass>> {
    static constexpr PulseBoundType_t type{PulseValueType_t::PVAL_EHANDLE, EntityClass.text};
    static PulseEntityOf_t<EntityClass> Read(const KeyValues3& value) { return {value.GetInt()}; }
    // Takes the base type, to which a handle of any entity class converts; the class isn't stored
    // with the value.
    static void Write(KeyValues3& value, PulseEntityHandle_t handle) {
        PulseNativeType<PulseEntityHandle_t>::Write(value, handle);
    }
};
template <> struct PulseNativeType<float> {
    static constexpr auto type = PulseValueType_t::PVAL_FLOAT;
    static float Read(const KeyValues3& value) { return value.GetFloat(); }
};
template <> struct PulseNativeType<const char*> {
    static constexpr auto type = PulseValueType_t::PVAL_STRING;
    // The characters aren't copied here, so a function that keeps the text must copy it.
    static const char* Read(const KeyValues3& value) { return value.GetString(); }
};
template <> struct PulseNativeType<CUtlString> {
    static constexpr auto type = PulseValueType_t::PVAL_STRING;
    // Results are strings that own their text, since a pointer to a local buffer would dangle once
    // the function returned.
    static void Write(KeyValues3& value, const CUtlString& text) { value.SetString(text); }
};
template <> struct PulseNativeType<Vector> {
    static constexpr auto type = PulseValueType_t::PVAL_VEC3;
    static Vector Read(const KeyValues3& value) { return value.GetVector(Vector(0, 0, 0)); }
};
template <> struct PulseNativeType<KeyValues3> {
    static constexpr auto type = PulseValueType_t::PVAL_ANY;
    static void Write(KeyValues3& value, const KeyValues3& result) { value = result; }
};

template <class T> struct PulseNativeType<std::vector<T>> {
    static constexpr PulseBoundType_t elementType = PulseNativeType<T>::type;
    // Keeps the element's subtype: a vector of PulseEntityOf_t<"prop_door"> becomes {PVAL_EHANDLE,
    // "prop_door", true}.
    static constexpr PulseBoundType_t type{elementType.type, elementType.subtype, true};
    static std::vector<T> Read(const KeyValues3& value) {
        std::vector<T> elements;
        for (int i = 0; i < value.GetArrayElementCount(); ++i)
            elements.push_back(PulseNativeType<T>::Read(*value.GetArrayElement(i)));
        return elements;
    }
    static void Write(KeyValues3& value, const std::vector<T>& elements) {
        // Clears the value first, so that elements are never added to what it held before. An
        // empty vector still gives an array.
        value.SetToEmptyArray();
        for (const T& element : elements) PulseNativeType<T>::Write(*value.ArrayAddToTail(), element);
    }
};

// --- Records from functions -----------------------------------------------------------------------------

template <size_t N, size_t M = 1> struct PulseParameter {
    // Lets a bare literal serve as a template argument of Bind. M stays 1, which is the null of
    // the empty description.
    consteval PulseParameter(const char (&characters)[N]) : name(characters), description("") {}
    consteval PulseParameter(const char (&characters)[N], const char (&help)[M])
        : name(characters), description(help) {}
    PulseText<N> name;
    PulseText<M> description;
};

template <class Function> struct PulseSignature;
template <class Result, class... Args> struct PulseSignature<Result (*)(PulseCall_t&, Args...)> {
    // Names and Args expand in step, so Bind compiles only with exactly one name for each
    // parameter after PulseCall_t&.
    template <PulseParameter... Names>
    static constexpr std::array<PulseBoundArg_t, sizeof...(Args)> arguments{
        {{Names.name.text, Names.description.text, PulseNativeType<Args>::type}...}};
    static constexpr PulseBoundType_t returnType = PulseNativeType<Result>::type;

    template <PulseParameter... Names> static void Call(PulseCall_t& call, auto&& function) {
        // Stands in for arguments that the table lacks, so that Read gets a value to convert in
        // either case.
        static const KeyValues3 missing;
        // The type_identity object carries no data; it only tells the lambda which type to read.
        auto read = [&]<class Arg>(const CKV3MemberName& name, std::type_identity<Arg>) {
            return PulseNativeType<Arg>::Read(*call.arguments.FindMember(name, nullptr, &missing));
        };
        // A void call has no value to pass to Write, so it must be a separate branch; it leaves
        // the results untouched.
        if constexpr (std::is_void_v<Result>)
            function(read(Names.name.text, std::type_identity<Args>())...);
        else
            PulseNativeType<Result>::Write(*call.results.FindOrCreateMember("retval"),
                                           function(read(Names.name.text, std::type_identity<Args>())...));
    }
    // The function is a template argument and not a captured value, so the address of this method
    // fits the plain pointer in the record.
    template <auto Function, PulseParameter... Names> static void CallBound(PulseCall_t& call) {
        Call<Names...>(call, [&](auto... args) { return Function(call, args...); });
    }
};
// Arguments and return type are inherited from the signature of a free function; only CallBound is
// replaced. Only const methods match, in keeping with cells that all instances share.
template <class Result, class Cell, class... Args>
struct PulseSignature<Result (Cell::*)(PulseCall_t&, Args...) const>
    : PulseSignature<Result (*)(PulseCall_t&, Args...)> {
    template <auto Function, PulseParameter... Names> static void CallBound(PulseCall_t& call) {
        // The cast isn't checked: call.cell must be a Cell, or of a class derived from it.
        PulseSignature<Result (*)(PulseCall_t&, Args...)>::template Call<Names...>(
            call, [&](auto... args) { return (static_cast<const Cell*>(call.cell)->*Function)(call, args...); });
    }
};

// The strings are kept as pointers, so pass literals or other text that lasts as long as the
// record.
template <auto Function, PulseParameter... Names>
constexpr PulseBoundFunction_t Bind(const char* name, const char* description = "", std::array<bool, 5> flags = {},
                                    const char* displayName = nullptr) {
    using Signature = PulseSignature<decltype(Function)>;
    return {name,
            displayName ? displayName : name,
            description,
            Signature::template arguments<Names...>,
            Signature::returnType,
            flags,
            &Signature::template CallBound<Function, Names...>};
}
