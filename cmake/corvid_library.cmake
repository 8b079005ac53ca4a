# corvid_library(NAME [LINK library...]) builds the current folder into one
# static library, subfolders included. Files named *_test.cpp become the test
# program NAME_test. New files are picked up by themselves.
function(corvid_library name)
  cmake_parse_arguments(ARG "" "TEST_PARTS" "LINK;EXCLUDE" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp ${CMAKE_CURRENT_SOURCE_DIR}/*.S)
  set(tests ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")
  foreach(pattern IN LISTS ARG_EXCLUDE)
    list(FILTER sources EXCLUDE REGEX "${pattern}")
  endforeach()

  if(NOT sources)
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE ${ARG_LINK})
    return()
  endif()
  add_library(${name} STATIC ${sources})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} PUBLIC ${ARG_LINK})
  if(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/precompiled.h)
    target_precompile_headers(${name} PRIVATE precompiled.h)
  else()
    corvid_precompile(${name})
  endif()

  if(BUILD_TESTING AND tests)
    corvid_test(${name}_test SOURCES ${tests} LINK ${name} PARTS ${ARG_TEST_PARTS})
  endif()
endfunction()

# The standard headers that base/ has precompiled serve whoever has no precompiled.h of their own.
function(corvid_precompile target)
  target_precompile_headers(${target} REUSE_FROM base)
endfunction()
