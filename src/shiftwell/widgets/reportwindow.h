#pragma once

#include "morv0/strings.h"

// Shows a report in a window of its own, which stays when the dialog closes.
void ShowReportWindow(const char* title, const CBufferString& html);
