/*
 * Goes through a list of extensions word by word, without regard to letter case; an empty
 * extension matches only "*".
 */
#include "common/fileextensions.h"

#include <algorithm>

bool HasExtension(std::string_view list, TextView extension) {
    if (list == "*") return true;
    while (!list.empty() && !extension.empty()) {
        const std::string_view word = list.substr(0, list.find(' '));
        if (word.size() == extension.size() && K_stricmp_fast(word, extension) == 0) return true;
        // The last word has no blank to skip.
        list.remove_prefix(std::min(list.size(), word.size() + 1));
    }
    return false;
}
