#pragma once
// Numbers of every type to and from documents.

#include "morv0/keyvalues3.h"
#include "morv0/parse.h"

// What is lost on the way is reported as a warning.
template <class T>
T NumberFromValue(const KeyValues3& value, IErrorListener& listener, uint32_t options = PARSE_NUMBER);

template <class T> void NumberToValue(T number, KeyValues3& value);
