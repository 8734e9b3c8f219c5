/*
 * Interns names in the Pulse system's symbol table; loading uses the table that the context offers
 * instead, so a loaded name is pointer-equal only to names from that same table.
 */
#include "pulse/symbols.h"

#include "iface/globals.h"
#include "iface/pulsesystem.h"
#include "schemalib/transfer.h"

PulseSymbol_t MakePulseSymbol(TextView text) { return {g_pPulseSystem->GetSymbolTable()->AddString(text)}; }

void SaveValue(const PulseSymbol_t& symbol, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetString(symbol.String());
}
void LoadValue(PulseSymbol_t& symbol, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    auto* table = static_cast<CUtlSymbolTableLarge*>(context.FindInterface(TransferInterfaceID("SYML")));
    symbol = {table ? table->AddString(stored.GetString()) : CUtlSymbolLarge()};
}
