/*
 * Escapes in a single pass over the input, so the '&' of an entity just added isn't escaped again.
 */
#include "common/html.h"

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
