# package(pear USES plum)
#
# Makes a package of this folder. Its components are the pairs pear_text.h and pear_text.cpp; the files pear_*_test.cpp
# become one test program; every pear_*_fuzz.cpp becomes a fuzz target, whose seeds lie in the folder pear_*_seeds.
# The package's files can include the headers of the packages that it uses, and no others.
function(package name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES")
  file(GLOB sources CONFIGURE_DEPENDS ${name}_*.cpp)
  file(GLOB tests CONFIGURE_DEPENDS ${name}_*_test.cpp)
  file(GLOB fuzzers CONFIGURE_DEPENDS ${name}_*_fuzz.cpp)
  list(REMOVE_ITEM sources ${tests} ${fuzzers})

  add_library(${name} STATIC ${sources})
  target_include_directories(${name} PUBLIC ${CMAKE_CURRENT_SOURCE_DIR})
  target_link_libraries(${name} PUBLIC ${arg_USES})

  # The compiler also finds what the used packages use, as their headers may need it. Our own files must not name it.
  string(JOIN "|" declared ${name} ${arg_USES})
  set(strangers "grep -n '^#include \"' *.h *.cpp | grep -vE '\"(${declared})_'")
  add_custom_command(TARGET ${name} PRE_LINK VERBATIM WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR}
    COMMAND sh -c "if ${strangers}; then echo 'error: ${name} does not declare these packages'; exit 1; fi")

  if(NOT BUILD_TESTING)
    return()
  endif()
  if(tests)
    add_executable(${name}_test ${tests})
    target_link_libraries(${name}_test PRIVATE ${name} gmock gtest_main)
    add_test(NAME ${name} COMMAND ${name}_test WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR})
  endif()
  foreach(fuzzer IN LISTS fuzzers)
    cmake_path(GET fuzzer STEM target)
    string(REPLACE _fuzz _seeds seeds ${target})
    add_executable(${target} ${fuzzer})
    target_link_libraries(${target} PRIVATE ${name})
    if(FUZZ)
      target_link_options(${target} PRIVATE -fsanitize=fuzzer)
    else()
      target_sources(${target} PRIVATE ${PROJECT_SOURCE_DIR}/tests/fuzz_replay.cpp)
      add_test(NAME ${target} COMMAND ${target} ${CMAKE_CURRENT_SOURCE_DIR}/${seeds})
    endif()
  endforeach()
endfunction()
