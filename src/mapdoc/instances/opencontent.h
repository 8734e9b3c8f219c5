#pragma once
// What is open for editing stands where its instance shows it, so that it is edited in place. That is no edit of the
// map: nothing of it is recorded, files and copies have the content where it stood before, and the steps of undo are
// taken back where they were made.

#include "datamodel/undo.h"
#include "mapdoc/instances/instance.h"

// All content of open instances that is in this map goes back where it stood before. Then it is placed again.
void ReturnOpenContent(const CMapRootElement& root);
void PlaceOpenContent(const CMapRootElement& root);
// For good, where the open instance has left its document.
void ReturnLostContent();

// Belongs to each step that changes something in the map, and again where open content is moved, opened or
// closed between its changes.
std::unique_ptr<IUndoElement> RecordOpenContent(const CMapRootElement& root);
// For CallAfterUndo, when the step has changed a map. What was put into a closed prefab concerns all who show its map,
// as when it is closed after an edit.
void TellUndoneEdit(CDmElement& root);
