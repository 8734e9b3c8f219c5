# Refuses an include of a module that NEEDS doesn't name, and modules that need each other.
#
#   awk -f check_needs.awk modules.txt FILE…      modules.txt: folder, module and what it needs, a line a folder;
#                                                 "-" for a folder with tests or a program, which may use anything

# Headers that stand alone: values that everybody hands on, and what library and host offer each other. Who includes only
# these needs nothing of their modules.
BEGIN {
    split("mathlib/color.h mathlib/quaternion.h mathlib/transform.h mathlib/vector.h " \
          "common/recognizer.h modelload/modelinterface.h pulse/cursor.h pulse/graphinterface.h schemalib/classinfo.h", headers)
    for (i in headers) plain[headers[i]]
}

function module_of(path) {
    while (sub(/\/[^\/]*$/, "", path)) if (path in module) return module[path]
    return "-"
}

FILENAME ~ /modules\.txt$/ {
    module[$1] = $2
    for (i = 3; i <= NF; ++i) needs[$2, $i]
    if ($2 != "-") left[$2]
    next
}
FNR == 1 { user = module_of(FILENAME) }
/^ *# *include "\.\.\// {
    print FILENAME ":" FNR ": error: an include begins with the module's folder, and not with \"..\""
    failed = 1
    next
}
user != "-" && /^ *# *include "/ {
    split($0, parts, "\"")
    include = parts[2]
    if (include in plain || (getline line < ("public/" include)) >= 0) next # anybody may
    used = module_of("src/" include)
    if (used == "-") used = module_of("platform/" include)
    if (used == "-") used = module_of("host/" include)
    if (used == "-" || used == user || (user, used) in needs) next
    print FILENAME ":" FNR ": error: it includes " include ", but " user " doesn't have " used " among its NEEDS"
    failed = 1
}

END {
    # Whoever needs nothing that is left, or isn't needed by it, goes until only circles are.
    do {
        removed = 0
        for (one in left) {
            needing = needed = 0
            for (other in left) {
                needing += (one, other) in needs
                needed += (other, one) in needs
            }
            if (!needing || !needed) { delete left[one]; removed = 1 }
        }
    } while (removed)
    for (one in left) circle = circle " " one
    if (circle) print "error: modules need each other. What they share belongs into one of them:" circle
    exit failed || circle != ""
}
