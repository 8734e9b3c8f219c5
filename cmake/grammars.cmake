# Recognizers that ANTLR makes from the grammars of a folder: NAME.tokens with the numbers of the words, NAMELexer.g and
# NAMEParser.g. Sets `out` to the sources, which are C++ so that a grammar's actions may be.
function(shiftwell_grammar out name)
    set(folder ${CMAKE_CURRENT_BINARY_DIR}/grammar)
    set(sources)
    foreach(half ${ARGN})
        set(grammar ${CMAKE_CURRENT_SOURCE_DIR}/${name}${half}.g)
        # The tool's template for C prints harmless warnings about every rule; errors still end the build.
        add_custom_command(OUTPUT ${folder}/${name}${half}.c ${folder}/${name}${half}.h
            COMMAND sh -c "cd '${CMAKE_CURRENT_SOURCE_DIR}' && { antlr3 -o '${folder}' '${name}${half}.g' 2>&1 && echo done || echo 'error: failed' ; } | { ! grep -v -e 'warning(24)' -e '^done$' ; }"
            DEPENDS ${grammar} ${CMAKE_CURRENT_SOURCE_DIR}/${name}.tokens VERBATIM)
        list(APPEND sources ${folder}/${name}${half}.c)
    endforeach()
    # Other modules of the host run them, too: exports.map.
    set_source_files_properties(${sources} PROPERTIES LANGUAGE CXX SKIP_PRECOMPILE_HEADERS ON
        COMPILE_OPTIONS "-x;c++;-w;-I${folder};-fvisibility=default")
    set(${out} ${sources} PARENT_SCOPE)
endfunction()
