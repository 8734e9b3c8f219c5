#pragma once
// What a report says, without its markup and paths.

#include "morv0/strings.h"

#include <string>

// "SUCCESS Non-P4 file copy successful; ERROR Failed to p4 edit"
inline std::string ReportMessages(const CBufferString& report) {
    std::string messages;
    for (size_t end = 0; (end = report.find(":<br>", end)) != report.npos; ++end) {
        const size_t line = report.rfind('\n', end) + 1; // 0 when there is none
        for (const char* kind : {"SUCCESS", "PREVIEW", "WARNING", "ERROR"})
            if (const size_t begin = report.find(kind, line); begin < end) {
                const size_t message = report.find(' ', begin) + 1;
                messages +=
                    (messages.empty() ? "" : "; ") + std::string(kind) + ' ' + report.substr(message, end - message);
            }
    }
    return messages;
}
