/*
 * Declares the entry points that write and read whole binary documents.
 */
#pragma once

#include "datamodel/encodings.h"

bool WriteBinaryDocument(CUtlBuffer& buffer, CDmElement* root, bool sequentialIds);
bool ReadBinaryDocument(CUtlBuffer& buffer, int version, const DmReadOptions_t& options, CDmElement** root);
