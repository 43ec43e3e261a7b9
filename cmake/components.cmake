# Sources are found by folder and by the end of their names:
#   x_test.cpp    a test program of its own, x_test, linked with testing/
#   x_bench.cpp   a benchmark program, bench/x_bench, with the messages of x_bench.proto, if any
#   x_fuzz.cpp    a fuzz target: a program x_fuzz, and a test that runs it for a few seconds on the
#                 inputs in x_fuzz.corpus/, when there are any, always in the same order
#   all others    the core

set(special_names "_(test|bench|fuzz)\\.cpp$")

# The tests' build reads the headers that nearly all sources include precompiled; the other build
# doesn't, so that a missing include shows. Work trees share what the compiler cache holds: therefore
# the path is relative, and the cache goes by the list of headers, not by the file made of them.
function(precompile name)
  file(CONFIGURE OUTPUT generated/${name}.cpp CONTENT "")
  add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/generated/${name}.cpp)
  target_precompile_headers(${name} PRIVATE <algorithm> <chrono> <filesystem> <functional>
    <iostream> <map> <memory> <optional> <ranges> <set> <sstream> <string> <vector> ${ARGN})
  file(CONFIGURE OUTPUT CMakeFiles/${name}.dir/cmake_pch.hxx.pch.sum CONTENT "${name} ${ARGN}")
endfunction()

function(use_precompiled target name)
  set(file CMakeFiles/${name}.dir/cmake_pch.hxx.pch)
  target_compile_options(${target} PRIVATE "SHELL:-Xclang -include-pch -Xclang ${file}")
  get_target_property(sources ${target} SOURCES)
  set_source_files_properties(${sources} PROPERTIES OBJECT_DEPENDS ${CMAKE_BINARY_DIR}/${file})
endfunction()

# The core's objects, folder by folder, and the libraries made of them.
function(add_core)
  if(KMX_TESTS)
    precompile(core_headers)
    target_compile_options(core_headers PRIVATE -fsanitize=fuzzer-no-link)
  endif()
  set(objects)
  foreach(folder ${ARGN})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*.cpp
      ${CMAKE_SOURCE_DIR}/${folder}/*.c)
    list(FILTER sources EXCLUDE REGEX ${special_names})
    add_library(core_${folder} OBJECT ${sources})
    target_link_libraries(core_${folder} PRIVATE dependencies)
    if(KMX_TESTS AND folder STREQUAL security)  # thousands of signatures in the tests
      target_compile_options(core_${folder} PRIVATE -O1)
    elseif(KMX_TESTS)
      target_compile_options(core_${folder} PRIVATE -fsanitize=fuzzer-no-link)
      use_precompiled(core_${folder} core_headers)
    endif()
    if(NOT KMX_TESTS)  # small, but for what a profiler shows
      list(FILTER sources EXCLUDE REGEX "/(security|protocol|transfer/images|runtime/(json|db))/")
      set_source_files_properties(${sources} PROPERTIES COMPILE_OPTIONS -Os)
    endif()
    list(APPEND objects $<TARGET_OBJECTS:core_${folder}>)
  endforeach()
  if(KMX_PLATFORM)
    set(imports ${KMX_PLATFORM} $<$<BOOL:${ANDROID}>:log>)
  else()
    list(APPEND objects $<TARGET_OBJECTS:kpv>)
    set(imports platform OpenSSL::Crypto)
  endif()

  # Tests and benchmarks reach every class; a handset sees the native entry only.
  add_library(core SHARED ${objects})
  set_target_properties(core PROPERTIES OUTPUT_NAME kmxcore_open)
  target_link_libraries(core PUBLIC dependencies ${imports})
  if(NOT KMX_TESTS)
    add_library(kmxcore SHARED ${objects})
    target_link_libraries(kmxcore PRIVATE dependencies ${imports})
    target_link_options(kmxcore PRIVATE -Wl,--no-undefined
      -Wl,--version-script=${CMAKE_SOURCE_DIR}/cmake/exports.map)
    set_target_properties(kmxcore PROPERTIES
      LINK_DEPENDS ${CMAKE_SOURCE_DIR}/cmake/exports.map)
  endif()
endfunction()

# What tests and benchmarks share; the tests' main() is a library of its own.
function(add_testing)
  if(TARGET testing)
    return()
  endif()
  find_package(GTest REQUIRED)
  file(GLOB_RECURSE support CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/testing/*.cpp)
  list(REMOVE_ITEM support ${CMAKE_SOURCE_DIR}/testing/main.cpp)
  add_library(testing STATIC ${support})
  target_link_libraries(testing PUBLIC host_cpp server GTest::gmock
    PRIVATE JPEG::JPEG PNG::PNG GIF::GIF TIFF::TIFF)
  add_dependencies(testing kmxrelay kmxhost kmxhost_java device)
  add_library(device MODULE ${CMAKE_SOURCE_DIR}/testing/device/device.c)
  set_target_properties(device PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
  target_compile_options(device PRIVATE -fno-sanitize=all)  # it is there before their runtime
  target_link_options(device PRIVATE -fno-sanitize=all)
  add_library(testing_main OBJECT ${CMAKE_SOURCE_DIR}/testing/main.cpp)
  target_link_libraries(testing_main PRIVATE GTest::gmock)
endfunction()

function(add_tests)
  add_testing()
  precompile(test_headers <gmock/gmock.h>)
  target_link_libraries(test_headers PRIVATE GTest::gmock)

  foreach(folder ${ARGN})
    file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*_test.cpp)
    file(GLOB_RECURSE fuzzers CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*_fuzz.cpp)
    foreach(source ${tests})
      get_filename_component(name ${source} NAME_WE)
      add_executable(${name} ${source})
      target_link_libraries(${name} PRIVATE testing testing_main)
      target_compile_options(${name} PRIVATE -fPIC)  # as the headers
      use_precompiled(${name} test_headers)
      add_test(NAME ${folder}/${name} COMMAND ${name})
    endforeach()
    foreach(source ${fuzzers})
      get_filename_component(name ${source} NAME_WE)
      string(REGEX REPLACE "\\.cpp$" ".corpus" corpus ${source})
      if(NOT EXISTS ${corpus})
        set(corpus)
      endif()
      add_executable(${name} ${source})
      target_compile_options(${name} PRIVATE -fsanitize=fuzzer-no-link)
      target_link_options(${name} PRIVATE -fsanitize=fuzzer)
      target_link_libraries(${name} PRIVATE testing)
      file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/fuzz/${name})
      add_test(NAME ${folder}/${name} COMMAND ${name} -seed=1 -max_total_time=3 -timeout=10
        -rss_limit_mb=1024 -print_final_stats=0 -verbosity=0
        ${CMAKE_BINARY_DIR}/fuzz/${name} ${corpus})
    endforeach()
  endforeach()

  add_test(NAME docs COMMAND ${CMAKE_SOURCE_DIR}/tools/check_docs)
  add_test(NAME floors COMMAND ${CMAKE_SOURCE_DIR}/tools/check_floors)
  add_test(NAME format COMMAND ${CMAKE_SOURCE_DIR}/tools/check_format)
endfunction()

# The tests' build only compiles them, so that no change leaves one behind.
function(add_benchmarks)
  add_testing()
  find_package(benchmark REQUIRED)
  foreach(folder ${ARGN})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*_bench.cpp)
    foreach(source ${sources})
      get_filename_component(name ${source} NAME_WE)
      if(KMX_TESTS)
        add_library(${name} OBJECT ${source})
      else()
        add_executable(${name} ${source})
      endif()
      target_link_libraries(${name} PRIVATE testing benchmark::benchmark_main)
      set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bench)
      string(REGEX REPLACE "\\.cpp$" ".proto" messages ${source})
      if(EXISTS ${messages})
        find_package(Protobuf REQUIRED)
        protobuf_generate_cpp(generated headers ${messages})
        target_sources(${name} PRIVATE ${generated})
        target_include_directories(${name} SYSTEM PRIVATE ${CMAKE_CURRENT_BINARY_DIR})
        target_link_libraries(${name} PRIVATE protobuf::libprotobuf)
      endif()
    endforeach()
  endforeach()
endfunction()
