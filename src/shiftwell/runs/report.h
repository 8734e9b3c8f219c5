#pragma once
// The lines of a report. A report is HTML, which a window shows at the end of every asset operation.

#include "morv0/text.h"

enum class ReportLine { Success, Preview, Warning, Error };

//     SUCCESS: Non-P4 file copy successful:
//     c:/content/village/materials/plaster.kmat
void AddReportLine(CBufferString& report, ReportLine kind, TextView message, TextView path);
void AddReportLine(CBufferString& report, ReportLine kind, TextView message, TextView from, TextView to);
