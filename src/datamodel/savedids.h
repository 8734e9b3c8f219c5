#pragma once
// The ids of elements in their files. They are the elements' own, unless another element had an id when the file was
// read: a map may be open by itself and be shown in others as well, and all of its copies are saved as the same file.

#include "datamodel/handles.h"

// An element that comes to another file has its own id there, and so has one whose saved id is another element's own in
// the same file. No two elements of a file have the same.
const DmElementId_t& GetSavedId(const CDmElement& element);
const DmElementId_t* GetSavedId(DmElementHandle_t element); // also of one that isn't loaded; null when nobody knows it

// Unless another element of its file has that one.
void SetSavedId(const CDmElement& element, const DmElementId_t& id);
DmElementHandle_t FindElementBySavedId(const DmElementId_t& id); // among those that have another one of their own

// --- For the data model ---

void ForgetSavedId(const CDmElement& element);
void ForgetSavedIds(DmFileId_t file);
void KeepSavedIdOfUnloaded(DmElementHandle_t element, const DmElementId_t& id);
void ForgetSavedIdOfUnloaded(DmElementHandle_t element);
