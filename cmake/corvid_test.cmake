# corvid_test(NAME SOURCES file... LINK library... [PARTS number]) makes a test program, and has ctest run it, in
# several parts at once if it takes long.
find_package(GTest REQUIRED)

function(corvid_test name)
  cmake_parse_arguments(ARG "" "PARTS" "SOURCES;LINK" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  target_link_libraries(${name} PRIVATE ${ARG_LINK} test_main)
  target_precompile_headers(${name} REUSE_FROM test_main)
  if(NOT ARG_PARTS)
    add_test(NAME ${name} COMMAND ${name})
    return()
  endif()
  foreach(part RANGE 1 ${ARG_PARTS})
    add_test(NAME ${name}_${part} COMMAND ${name})
    math(EXPR index "${part} - 1")
    set_tests_properties(${name}_${part} PROPERTIES
      ENVIRONMENT "GTEST_TOTAL_SHARDS=${ARG_PARTS};GTEST_SHARD_INDEX=${index}")
  endforeach()
endfunction()

# All test programs share their main function and a precompiled header.
add_library(test_main STATIC ${PROJECT_SOURCE_DIR}/tests/main.cpp)
target_include_directories(test_main PUBLIC ${PROJECT_SOURCE_DIR}/src)
target_link_libraries(test_main PUBLIC GTest::gmock Boost::json fmt::fmt)
target_precompile_headers(test_main PRIVATE ${PROJECT_SOURCE_DIR}/tests/precompiled.h)
target_compile_options(test_main PUBLIC -pthread) # as some libraries ask for, or their tests couldn't use the header
if(NOT CORVID_SANITIZER)
  target_compile_options(test_main PUBLIC -O0) # optimising a test takes longer than running it
endif()
