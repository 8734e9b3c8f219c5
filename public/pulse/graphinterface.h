/*
 * Describes what a graph exposes as plain records, one for each item, and keeps the value types in
 * a single macro list from which the enumeration is made. An entry's `kind` tells which of its
 * later members count: the value members for variables, the text arrays for bindings and handlers.
 * Readers look at `kind` first, since the other members just keep their defaults.
 */
#pragma once
// What a Pulse graph offers to the entities and tools around it.

#include "morv0/keyvalues3.h"
#include "schemalib/decl.h"

// ROW must accept two, three or five arguments, as PVAL_ANY, PVAL_BOOL and PVAL_COUNT show. A new
// type goes before PVAL_COUNT, whose 11 covers the numbers 0 to 10 and leaves out PVAL_INVALID.
#define PULSE_VALUE_TYPES(ROW)                                                                                         \
    ROW(PVAL_INVALID, -1)                                                                                              \
    ROW(PVAL_BOOL, 0, "Boolean")                                                                                       \
    ROW(PVAL_INT, 1, "Int")                                                                                            \
    ROW(PVAL_FLOAT, 2, "Float")                                                                                        \
    ROW(PVAL_STRING, 3, "String")                                                                                      \
    ROW(PVAL_VEC3, 4, "Vec3")                                                                                          \
    ROW(PVAL_TRANSFORM, 5, "Transform")                                                                                \
    ROW(PVAL_EHANDLE, 6, "Entity")                                                                                     \
    ROW(PVAL_RESOURCE, 7, "Resource")                                                                                  \
    ROW(PVAL_SNDEVT_GUID, 8, "SoundEvent GUID")                                                                        \
    ROW(PVAL_CURSOR_FLOW, 9)                                                                                           \
    ROW(PVAL_ANY, 10)                                                                                                  \
    ROW(PVAL_COUNT, 11, nullptr, nullptr, true)
// The underlying type has to be signed, because PVAL_INVALID is -1.
ENUM(PulseValueType_t, int32_t, PULSE_VALUE_TYPES)

struct PulseGraphInterfaceEntry_t {
    enum Kind : int32_t { INPUT, OUTPUT, VARIABLE, BINDING, OUTPUT_HANDLER };

    CUtlString name = {}, description = {};
    // No kind stands for "unset": an entry that nobody fills in reads as an input.
    Kind kind = INPUT;
    bool isPublished = false;
    // Of variables.
    bool isArray = false;
    // Not zero, which would already mean PVAL_BOOL.
    PulseValueType_t valueType = PulseValueType_t::PVAL_INVALID;
    CUtlString resourceType = {}; // "kmdl"
    KeyValues3 defaultValue{KV3BasicType::Null};
    // What a binding or a handler refers to; the third text is for both.
    CUtlString handlerTexts[2] = {}, bindingTexts[3] = {};
};
