/*
 * Appends entries to a report as HTML: a coloured label and the message, then one path or a pair
 * of them. The label's text opens a font tag, which the functions close after the last path.
 */
#include "shiftwell/runs/report.h"

#include "common/html.h"

namespace {

struct LineForm {
    const char* begin;      // up to the message
    const char* fromIndent; // before "From:"
};
// ReportLine is the index, so the rows have to keep the order of that enum: Warning is 2 and finds
// the yellow one.
constexpr LineForm kForms[] = {
    {"<font color = green>&nbsp;&nbsp;SUCCESS: ", "&nbsp;&nbsp;"},
    {"<font color = orange>&nbsp;&nbsp;PREVIEW: ", "&nbsp;&nbsp;"},
    {"<font color = yellow>&nbsp;&nbsp;WARNING: ", "&nbsp;&nbsp;"},
    {"<font color = red>&nbsp;&nbsp;ERROR: ", "&nbsp;&nbsp"}, // without the last ';' in every report so far
};

} // namespace

void AddReportLine(CBufferString& report, ReportLine kind, TextView message, TextView path) {
    report.Append(kForms[int(kind)].begin);
    report.Append(message);
    report.Append(FormatHtml(":<br>&nbsp;&nbsp;%s<br></font>\n", path));
}

void AddReportLine(CBufferString& report, ReportLine kind, TextView message, TextView from, TextView to) {
    const LineForm& form = kForms[int(kind)];
    report.Append(form.begin);
    report.Append(message);
    report.Append(":<br>");
    report.Append(form.fromIndent);
    report.Append(FormatHtml("From: %s<br>&nbsp;&nbsp;&nbsp;&nbsp;To: %s<br></font>\n", from, to));
}
