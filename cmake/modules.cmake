# Each folder says in a line or two what it builds:
#
#   shiftwell_module(NAME …)     a part of the system, or of the host: all sources of the folder
#   shiftwell_test(NAME …)       a GoogleTest program, which ctest runs in that folder
#   shiftwell_bench(NAME …)      a Google Benchmark program
#   shiftwell_program(NAME …)    a program, at the top of the build folder
#
# All take the same words:
#   NEEDS module…       the modules that it uses; what these need follows by itself. The build stops at an include of
#                       a module that a module doesn't name here, and at modules that need each other
#   PACKAGES target…    libraries, as cmake/packages.cmake lists them; whoever needs the module gets them too
#   SOURCES file…       these instead of all *.cpp of the folder and below
#   WITH file…          these too, named as in an include: "polygonmesh/tests/testmesh.cpp"
#   QT                  it uses Qt's widgets; the meta-object compiler runs on its headers
#
# A module may need one in a folder that comes later. Modules are object libraries, since a linker drops objects that
# nothing names from an archive. Objects do not pass through one another, so shiftwell_link() gives each program all
# modules that it needs directly.

function(shiftwell_module name)
    shiftwell_add(module ${name} ${ARGN})
endfunction()

function(shiftwell_test name)
    shiftwell_add(test ${name} ${ARGN})
    target_link_libraries(${name} PRIVATE GTest::gmock GTest::gtest_main)
endfunction()

function(shiftwell_bench name)
    shiftwell_add(bench ${name} ${ARGN})
    target_link_libraries(${name} PRIVATE benchmark::benchmark_main)
endfunction()

function(shiftwell_program name)
    shiftwell_add(program ${name} ${ARGN})
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
endfunction()

# The files of this folder and those below that have no CMakeLists.txt of their own.
function(shiftwell_own_files out pattern)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS ${pattern})
    file(GLOB_RECURSE inner_folders CONFIGURE_DEPENDS */CMakeLists.txt)
    list(REMOVE_ITEM inner_folders ${CMAKE_CURRENT_SOURCE_DIR}/CMakeLists.txt)
    foreach(file IN LISTS inner_folders)
        cmake_path(GET file PARENT_PATH folder)
        list(FILTER files EXCLUDE REGEX "^${folder}/")
    endforeach()
    set(${out} ${files} PARENT_SCOPE)
endfunction()

function(shiftwell_add kind name)
    cmake_parse_arguments(PARSE_ARGV 2 arg QT "" "NEEDS;PACKAGES;SOURCES;WITH")
    if(arg_UNPARSED_ARGUMENTS)
        message(FATAL_ERROR "${name}: unknown words ${arg_UNPARSED_ARGUMENTS}")
    endif()
    if(NOT arg_SOURCES)
        shiftwell_own_files(arg_SOURCES *.cpp)
    endif()
    list(TRANSFORM arg_WITH PREPEND ${CMAKE_SOURCE_DIR}/src/)
    list(APPEND arg_SOURCES ${arg_WITH})
    if(NOT arg_SOURCES)
        message(FATAL_ERROR "The ${kind} ${name} has no sources")
    endif()

    if(kind STREQUAL module)
        add_library(${name} OBJECT ${arg_SOURCES})
    else()
        add_executable(${name} ${arg_SOURCES})
        set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
    endif()
    if(kind STREQUAL test)
        target_precompile_headers(${name} REUSE_FROM test_headers)
        target_compile_options(${name} PRIVATE -O1) # compiled more often than run
    elseif(CMAKE_CURRENT_SOURCE_DIR MATCHES "^${CMAKE_SOURCE_DIR}/platform/")
        target_precompile_headers(${name} REUSE_FROM platform_headers)
    else()
        target_precompile_headers(${name} REUSE_FROM module_headers)
    endif()
    list(FILTER arg_SOURCES INCLUDE REGEX "\\.c$") # C has no use for those headers
    set_property(SOURCE ${arg_SOURCES} PROPERTY SKIP_PRECOMPILE_HEADERS ON)
    if(arg_QT)
        shiftwell_own_files(headers *.h)
        target_sources(${name} PRIVATE ${headers})
        set_target_properties(${name} PROPERTIES AUTOMOC ON)
        list(APPEND arg_PACKAGES Qt5::Widgets)
    endif()

    set_target_properties(${name} PROPERTIES shiftwell_needs "${arg_NEEDS}" shiftwell_packages "${arg_PACKAGES}")
    set_property(GLOBAL APPEND PROPERTY shiftwell_${kind} ${name})
endfunction()

# Stops at a name among the NEEDS that no module has: left out, it would take tests along without a word.
function(shiftwell_refuse_unknown)
    get_property(known GLOBAL PROPERTY shiftwell_module)
    set(errors "")
    foreach(kind module test bench program)
        get_property(all GLOBAL PROPERTY shiftwell_${kind})
        foreach(name IN LISTS all)
            get_target_property(needs ${name} shiftwell_needs)
            list(REMOVE_ITEM needs ${known})
            if(needs)
                list(JOIN needs " " needs)
                string(APPEND errors "\nThe ${kind} ${name} needs modules that don't exist: ${needs}")
            endif()
        endforeach()
    endforeach()
    if(errors)
        message(FATAL_ERROR "${errors}")
    endif()
endfunction()

# Sets for the caller: `modules`, those named and all that they need; `packages`, theirs.
function(shiftwell_closure)
    set(open ${ARGN})
    set(modules)
    set(packages)
    while(open)
        list(POP_FRONT open module)
        if(module IN_LIST modules)
            continue()
        endif()
        list(APPEND modules ${module})
        get_target_property(needs ${module} shiftwell_needs)
        get_target_property(own_packages ${module} shiftwell_packages)
        list(APPEND open ${needs})
        list(APPEND packages ${own_packages})
    endwhile()
    list(REMOVE_DUPLICATES packages)
    set(modules ${modules} PARENT_SCOPE)
    set(packages ${packages} PARENT_SCOPE)
endfunction()

# Links everything, once all folders are known.
function(shiftwell_link)
    shiftwell_refuse_unknown()
    get_property(all_modules GLOBAL PROPERTY shiftwell_module)
    set(shared)
    foreach(module IN LISTS all_modules)
        shiftwell_closure(${module})
        target_link_libraries(${module} PRIVATE ${packages})
        get_target_property(folder ${module} SOURCE_DIR)
        # Nor the messages of demo files: an engine has its own of that name, and protobuf takes a name once a process.
        if(NOT folder MATCHES "^${CMAKE_SOURCE_DIR}/(host/|src/demoprotocol$)")
            list(APPEND shared ${module})
        endif()
    endforeach()

    foreach(kind test bench program)
        get_property(all GLOBAL PROPERTY shiftwell_${kind})
        set(names "")
        foreach(name IN LISTS all)
            get_target_property(needs ${name} shiftwell_needs)
            get_target_property(own_packages ${name} shiftwell_packages)
            shiftwell_closure(${needs})
            target_link_libraries(${name} PRIVATE ${modules} ${own_packages} ${packages})
            string(APPEND names "${name}\n")
            if(kind STREQUAL test)
                shiftwell_add_to_ctest(${name})
            endif()
        endforeach()
        file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/${kind}.list CONTENT "${names}") # ./dev chooses from these
    endforeach()

    shiftwell_closure(${shared})
    add_library(shiftwell SHARED)
    target_link_libraries(shiftwell PRIVATE ${shared} ${packages})
    set(exports ${CMAKE_SOURCE_DIR}/cmake/exports.map)
    target_link_options(shiftwell PRIVATE -Wl,--no-undefined -Wl,--version-script=${exports})
    set_target_properties(shiftwell PROPERTIES LINK_DEPENDS ${exports})
endfunction()

function(shiftwell_check_needs)
    set(rows "")
    foreach(kind module test bench program)
        get_property(all GLOBAL PROPERTY shiftwell_${kind})
        foreach(name IN LISTS all)
            get_target_property(folder ${name} SOURCE_DIR)
            get_target_property(needs ${name} shiftwell_needs)
            cmake_path(RELATIVE_PATH folder BASE_DIRECTORY ${CMAKE_SOURCE_DIR})
            list(JOIN needs " " needs)
            if(kind STREQUAL module)
                string(APPEND rows "${folder} ${name} ${needs}\n")
            else()
                string(APPEND rows "${folder} -\n")
                add_dependencies(${name} check_needs)
            endif()
        endforeach()
    endforeach()
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/modules.txt CONTENT "${rows}")

    file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}
        platform/*.h platform/*.cpp src/*.h src/*.cpp host/*.h host/*.cpp)
    list(JOIN sources "\n" lines)
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/sources.txt CONTENT "${lines}\n")
    set(done ${CMAKE_BINARY_DIR}/needs.checked)
    set(check ${CMAKE_SOURCE_DIR}/cmake/check_needs.awk)
    add_custom_command(OUTPUT ${done}
        COMMAND xargs awk -f ${check} ${CMAKE_BINARY_DIR}/modules.txt < ${CMAKE_BINARY_DIR}/sources.txt
        COMMAND touch ${done}
        DEPENDS ${sources} ${check} ${CMAKE_BINARY_DIR}/modules.txt ${CMAKE_BINARY_DIR}/sources.txt
        WORKING_DIRECTORY ${CMAKE_SOURCE_DIR} COMMENT "Checking what modules need")
    add_custom_target(check_needs ALL DEPENDS ${done})
endfunction()

function(shiftwell_add_to_ctest name)
    get_target_property(folder ${name} SOURCE_DIR)
    add_test(NAME ${name} COMMAND ${name} WORKING_DIRECTORY ${folder})
    set(environment QT_QPA_PLATFORM=offscreen UBSAN_OPTIONS=print_stacktrace=1
        TSAN_OPTIONS=suppressions=${CMAKE_SOURCE_DIR}/cmake/races.txt
        LSAN_OPTIONS=suppressions=${CMAKE_SOURCE_DIR}/cmake/leaks.txt:print_suppressions=0)
    set_tests_properties(${name} PROPERTIES TIMEOUT 300 ENVIRONMENT "${environment}")
endfunction()
