# Warnings, sanitizers and the optional helpers that make building quick.
find_program(CCACHE ccache)
if(CCACHE)
  # Precompiled headers carry time stamps that ccache must look past.
  # With paths relative to the checkout, several checkouts share one cache.
  set(CMAKE_CXX_COMPILER_LAUNCHER
      ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1
      CCACHE_PCH_EXTSUM=1
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${PROJECT_SOURCE_DIR}/cmake/cached-compiler)
endif()
find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# g++ 12 sees uninitialised values in every std::variant it optimises.
add_compile_options(-Wall -Wextra -Wno-missing-field-initializers -Wno-maybe-uninitialized -fpch-preprocess)
if(CMAKE_CXX_FLAGS MATCHES "-O2") # there it also sees short strings copied beyond their ends
  add_compile_options(-Wno-array-bounds -Wno-restrict -Wno-stringop-overflow -Wno-stringop-overread)
endif()

if(NOT CMAKE_SYSTEM_PROCESSOR MATCHES "x86|AMD64")
  add_compile_options(-fsigned-char) # as it is there: the bytes of a text have the same sign everywhere
endif()

set(CORVID_SANITIZER "" CACHE STRING "address (with undefined behaviour), fuzz (the same, telling new code), thread, or nothing")
if(CORVID_SANITIZER MATCHES "address|fuzz")
  add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined)
  if(CORVID_SANITIZER STREQUAL "fuzz")
    add_library(coverage STATIC ${PROJECT_SOURCE_DIR}/tests/readers/coverage.c)
    set_target_properties(coverage PROPERTIES POSITION_INDEPENDENT_CODE ON)
    add_compile_options(-fsanitize-coverage=trace-pc)
    link_libraries(coverage)
  endif()
elseif(CORVID_SANITIZER STREQUAL "thread")
  add_compile_options(-fsanitize=thread -Wno-tsan)
  add_link_options(-fsanitize=thread)
endif()

find_package(Threads REQUIRED)
find_package(Boost 1.81 REQUIRED COMPONENTS json)
find_package(fmt REQUIRED)
