#include "shiftwell/runs/report.h"

namespace {

struct LineForm {
    const char* begin;      // up to the message
    const char* fromIndent; // before "From:"
};
constexpr LineForm kForms[] = {
    {"<font color = green>&nbsp;&nbsp;SUCCESS: ", "&nbsp;&nbsp;"},
    {"<font color = orange>&nbsp;&nbsp;PREVIEW: ", "&nbsp;&nbsp;"},
    {"<font color = yellow>&nbsp;&nbsp;WARNING: ", "&nbsp;&nbsp;"},
    {"<font color = red>&nbsp;&nbsp;ERROR: ", "&nbsp;&nbsp"}, // without the last ';' in every report so far
};

} // namespace

void AddReportLine(CBufferString& report, ReportLine kind, TextView message, TextView path) {
    for (std::string_view part : {std::string_view(kForms[int(kind)].begin),
                                  std::string_view(message),
                                  std::string_view(":<br>&nbsp;&nbsp;"),
                                  std::string_view(path),
                                  std::string_view("<br></font>\n")})
        report.Append(part);
}

void AddReportLine(CBufferString& report, ReportLine kind, TextView message, TextView from, TextView to) {
    const LineForm& form = kForms[int(kind)];
    report.AppendFormat("%s%s:<br>%sFrom: %s<br>&nbsp;&nbsp;&nbsp;&nbsp;To: %s<br></font>\n",
                        form.begin,
                        std::string(message).c_str(),
                        form.fromIndent,
                        std::string(from).c_str(),
                        std::string(to).c_str());
}

std::string EscapeHtml(TextView text) {
    std::string html;
    for (char c : text) {
        if (c == '<')
            html += "&lt;";
        else if (c == '>')
            html += "&gt;";
        else if (c == '&')
            html += "&amp;";
        else
            html += c;
    }
    return html;
}
