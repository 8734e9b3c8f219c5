/*
 * Saves, loads and alters documents, blocks of bytes and symbols as members of declared classes.
 * Saving and loading mirror each other, and ChangeValue adds something at the end, so a symbol "a"
 * becomes "a+".
 */
#include "schemalib/platform_types.h"

void ChangeValue(KeyValues3& tree) { tree.ArrayAddToTail()->SetBool(true); }
void SaveValue(const KeyValues3& tree, KeyValues3& stored, CKV3TransferSaveContext&) { stored = tree; }
void LoadValue(KeyValues3& tree, const KeyValues3& stored, CKV3TransferLoadContext&) { tree = stored; }

void ChangeValue(CUtlBinaryBlock& bytes) { bytes.push_back(200); }
void SaveValue(const CUtlBinaryBlock& bytes, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetBinaryBlob(bytes.data(), bytes.size());
}
void LoadValue(CUtlBinaryBlock& bytes, const KeyValues3& stored, CKV3TransferLoadContext&) {
    bytes.Set(stored.GetBinaryBlob(), stored.GetBinaryBlobSize());
}

void ChangeValue(CGlobalSymbol& symbol) { symbol = MakeGlobalSymbol(std::string(symbol.String()) + "+"); }
// Only the text is stored, and loading makes a symbol from it again.
void SaveValue(const CGlobalSymbol& symbol, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetString(symbol.String());
}
void LoadValue(CGlobalSymbol& symbol, const KeyValues3& stored, CKV3TransferLoadContext&) {
    symbol = MakeGlobalSymbol(stored.GetString());
}
