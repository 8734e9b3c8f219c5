# The libraries that modules name after PACKAGES. A module may also look for one of its own.

set(CMAKE_FIND_PACKAGE_TARGETS_GLOBAL ON)

find_package(JPEG REQUIRED)                               # JPEG::JPEG
find_package(Protobuf REQUIRED)                           # protobuf::libprotobuf
find_package(Qt5 REQUIRED COMPONENTS Core Gui Widgets)    # Qt5::Core, Qt5::Gui, Qt5::Widgets
find_package(TIFF REQUIRED)                               # TIFF::TIFF
find_package(ZLIB REQUIRED)                               # ZLIB::ZLIB

if(SANITIZE)
    # The compiled library doesn't watch the memory of vectors, and programs share its functions of vectors.
    add_subdirectory(/usr/src/googletest ${CMAKE_BINARY_DIR}/googletest EXCLUDE_FROM_ALL)
else()
    find_package(GTest REQUIRED)                          # GTest::gtest, GTest::gmock
endif()

option(BENCHMARKS "Also build the benchmarks, which compare with libraries that nothing else needs")
if(BENCHMARKS)
    find_package(benchmark REQUIRED)                      # benchmark::benchmark
endif()

find_package(PkgConfig REQUIRED)
foreach(library bullet egl gl Imath liblz4 libzstd spng stb) # PkgConfig::Imath and so on
    pkg_check_modules(${library} REQUIRED IMPORTED_TARGET GLOBAL ${library})
endforeach()
