/*
 * Builds nested text from the inside out: Value, Values, Child and Children make attributes,
 * Element wraps them in braces, and ElementDocument adds the header and indents the whole. The
 * pieces carry line breaks but no indentation, because their depth isn't known until they are put
 * together.
 */
#include "content/element_text.h"

#include <sstream>

namespace {

std::string Join(const std::vector<std::string>& parts, std::string_view separator) {
    std::string text;
    for (const std::string& part : parts) {
        if (!text.empty()) text += separator;
        text += part;
    }
    return text;
}

// Nothing is escaped, so the text must not contain a quote itself.
std::string Quoted(std::string_view text) { return '"' + std::string(text) + '"'; }

std::string Indented(const std::string& text) {
    std::istringstream lines(text);
    std::string result;
    size_t level = 0;
    for (std::string line; std::getline(lines, line);) {
        // A closing line may go on with a comma, as in "},", so its first character decides, and
        // the level drops before the line is written. An opening bracket counts only when alone on
        // its line, as the functions below write it.
        if (line.front() == '}' || line.front() == ']') --level;
        result += std::string(level, '\t') + line + '\n';
        if (line == "{" || line == "[") ++level;
    }
    return result;
}

} // namespace

std::string Element(std::string_view type, const std::vector<std::string>& attributes) {
    return Quoted(type) + "\n{\n" + Join(attributes, "\n") + "\n}";
}

std::string Value(std::string_view name, std::string_view type, std::string_view value) {
    return Quoted(name) + ' ' + Quoted(type) + ' ' + Quoted(value);
}

std::string Child(std::string_view name, const std::string& element) { return Quoted(name) + ' ' + element; }

std::string Children(std::string_view name, const std::vector<std::string>& elements) {
    if (elements.empty()) return Quoted(name) + " \"element_array\"\n[\n]";
    return Quoted(name) + " \"element_array\"\n[\n" + Join(elements, ",\n") + "\n]";
}

std::string Values(std::string_view name, std::string_view type, const std::vector<std::string>& values) {
    // The separator closes one quote and opens the next: 1 and 2 give "1", "2".
    return Quoted(name) + ' ' + Quoted(std::string(type) + "_array") + "\n[\n\"" + Join(values, "\", \"") + "\"\n]";
}

std::string ElementDocument(std::string_view format, int version, const std::string& root) {
    return "<!-- dmx encoding keyvalues2_noids 4 format " + std::string(format) + ' ' + std::to_string(version) +
           " -->\n" + Indented(root);
}
