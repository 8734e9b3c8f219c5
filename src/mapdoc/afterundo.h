#pragma once
// What follows from undo and redo when the whole step is done.

#include "datamodel/element.h"

// Calls it once, however often the step changes the element. Does nothing while nobody undoes.
void CallAfterUndo(const CDmElement& element, void (*call)(CDmElement& element));
