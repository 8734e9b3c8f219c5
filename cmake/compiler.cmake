# How everything is compiled and linked.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

# Results must repeat on every machine: no contraction to fused instructions, and never -ffast-math.
add_compile_options(-O2 -g1 -fPIC -msse4.1 -mcx16 -ffp-contract=off -Wall -Wextra
    $<$<COMPILE_LANGUAGE:CXX>:-Wno-invalid-offsetof>)
add_link_options(-fuse-ld=mold)
include_directories(platform public host src)

set(SANITIZE "" CACHE STRING "Sanitizers to build with, as -fsanitize takes them")
if(SANITIZE)
    add_compile_options(-fsanitize=${SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${SANITIZE})
endif()

# ./dev has ccache start each compiler through job_slot; links go through it here.
set(CMAKE_CXX_LINKER_LAUNCHER ${CMAKE_BINARY_DIR}/job_slot)
set(CMAKE_C_COMPILER_LAUNCHER ccache)
set(CMAKE_CXX_COMPILER_LAUNCHER ccache)

# Headers that are parsed once instead of in every source file. Sources still include what they use.
function(shiftwell_precompile name)
    add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/empty.cpp)
    target_precompile_headers(${name} PRIVATE ${ARGN})
    # No two precompiled headers are alike, so ccache compares this text instead: the headers, not their bytes.
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/CMakeFiles/${name}.dir/cmake_pch.hxx.gch.sum CONTENT "${ARGN}")
endfunction()

file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/empty.cpp CONTENT "")
shiftwell_precompile(std_headers <algorithm> <array> <atomic> <bit> <cmath> <cstdint> <cstdio> <cstdlib> <cstring>
    <functional> <limits> <map> <memory> <mutex> <optional> <span> <string> <string_view> <type_traits> <unordered_map>
    <utility> <vector>)
shiftwell_precompile(test_headers <gtest/gtest.h> <algorithm> <functional> <map> <memory> <string> <vector>)
target_link_libraries(test_headers PRIVATE GTest::gtest)
