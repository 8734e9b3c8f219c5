#pragma once
// Names in Pulse graphs: of methods, variables, domains and clocks.
//
// Letter case makes no difference: equal names are equal pointers, to the spelling that came first. They live as long
// as the table of the host's Pulse system.

#include "morv0/symbols.h"
#include "schemalib/type.h"

struct PulseSymbol_t : CUtlSymbolLarge {};

// The null symbol for an empty text.
PulseSymbol_t MakePulseSymbol(TextView text);

// Documents hold the text. It is read with the load context's "SYML" service, a CUtlSymbolTableLarge; without one, the
// name stays empty.
void SaveValue(const PulseSymbol_t& symbol, KeyValues3& stored, CKV3TransferSaveContext& context);
void LoadValue(PulseSymbol_t& symbol, const KeyValues3& stored, CKV3TransferLoadContext& context);
template <> struct TypeOf<PulseSymbol_t> : CustomType<PulseSymbol_t> {
    static constexpr TypeInfo type = CustomType<PulseSymbol_t>::Named("CUtlSymbolLarge");
};
