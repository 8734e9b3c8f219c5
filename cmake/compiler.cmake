# How everything is compiled and linked.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

set(DEBUGGER OFF CACHE BOOL "Build for a debugger: each line as it stands, and all variables")
set(SANITIZE "" CACHE STRING "Sanitizers to build with, as -fsanitize takes them")
set(optimization -O2 -g1)
if(DEBUGGER)
    set(optimization -O0 -g)
elseif(SANITIZE)
    set(optimization -O1 -g1) # more would remove some wrong reads before they can be seen
endif()

# Results must repeat on every machine: no contraction to fused instructions, and never -ffast-math.
# What an initializer leaves out has its default, which is no reason for a warning.
add_compile_options(${optimization} -fPIC -msse4.1 -mcx16 -ffp-contract=off -Wall -Wextra
    -Wno-missing-field-initializers $<$<COMPILE_LANGUAGE:CXX>:-Wno-invalid-offsetof>)
add_link_options(-fuse-ld=mold)
include_directories(platform public host src)

if(SANITIZE)
    add_compile_options(-fsanitize=${SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
    # Also watch the memory that a vector has, but doesn't use.
    add_compile_definitions(_GLIBCXX_SANITIZE_VECTOR _GLIBCXX_ASSERTIONS)
    add_link_options(-fsanitize=${SANITIZE} -Wl,--compress-debug-sections=zlib)
    # Programs that can lie anywhere in memory list each address that the sanitizers' texts hold. With these lists, and
    # debug information as it comes, the tests take 20 GB instead of 12.
    string(APPEND CMAKE_EXE_LINKER_FLAGS " -no-pie")
endif()

# ./dev has ccache start each compiler through job_slot; links go through it here.
set(CMAKE_CXX_LINKER_LAUNCHER ${CMAKE_BINARY_DIR}/job_slot)
set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_BINARY_DIR}/job_slot -1 ccache)
set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_BINARY_DIR}/job_slot -1 ccache)

# Headers that are parsed once instead of in every source file. Sources still include what they use.
function(shiftwell_precompile name)
    add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/empty.cpp)
    target_precompile_headers(${name} PRIVATE ${ARGN})
    set_target_properties(${name} PROPERTIES CXX_COMPILER_LAUNCHER
        "${CMAKE_SOURCE_DIR}/cmake/precompile;${CMAKE_BINARY_DIR}/job_slot")
endfunction()

file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/empty.cpp CONTENT "")
set(std_headers <algorithm> <array> <atomic> <bit> <cmath> <cstdint> <cstdio> <cstdlib> <cstring> <functional> <limits>
    <map> <memory> <mutex> <optional> <span> <string> <string_view> <type_traits> <unordered_map> <utility> <vector>)
# What most of our own files include: texts, numbers, and how classes are declared.
set(common_headers ${std_headers} platform/morv0/containers.h platform/morv0/keyvalues3.h platform/morv0/strings.h
    platform/morv0/text.h src/mathlib/color.h src/mathlib/decl_types.h src/mathlib/matrix.h src/mathlib/transform.h
    src/schemalib/decl.h)
list(TRANSFORM common_headers REPLACE "^([a-z].*)" "${CMAKE_SOURCE_DIR}/\\1")
shiftwell_precompile(platform_headers ${std_headers})
shiftwell_precompile(module_headers ${common_headers})
shiftwell_precompile(test_headers <gtest/gtest.h> ${common_headers})
target_link_libraries(test_headers PRIVATE GTest::gtest)
target_compile_options(test_headers PRIVATE -O1) # as tests have it
