# package(pear USES plum)
#
# Makes a package of this folder. Its components are the pairs pear_text.h and pear_text.cpp; the files pear_*_test.cpp
# become one test program; every pear_*_fuzz.cpp becomes a fuzz target, whose seeds lie in the folder pear_*_seeds.
# The package's files can include the headers of the packages that it uses, and no others.
function(package name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "PREFIX" "USES")
  if(NOT arg_PREFIX)
    set(arg_PREFIX ${name})
  endif()
  file(GLOB files CONFIGURE_DEPENDS ${arg_PREFIX}_*.cpp ${arg_PREFIX}_*.h)
  set(sources ${files})
  set(tests ${files})
  set(fuzzers ${files})
  list(FILTER sources EXCLUDE REGEX "_(test|fuzz)\\.cpp$")
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER fuzzers INCLUDE REGEX "_fuzz\\.cpp$")

  # The compiler also finds what the used packages use, as their headers may need it. Our own files must not name it.
  list(TRANSFORM arg_USES REPLACE ".+" "$<TARGET_PROPERTY:\\0,SOURCE_DIR>" OUTPUT_VARIABLE folders)
  set(checked ${CMAKE_CURRENT_BINARY_DIR}/includes.checked)
  add_custom_command(OUTPUT ${checked} DEPENDS ${files} VERBATIM COMMENT "Checking what ${name} includes"
    WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR}
    COMMAND ${PROJECT_SOURCE_DIR}/cmake/check-includes ${name} ${folders}
    COMMAND touch ${checked})
  add_custom_target(${name}_includes DEPENDS ${checked})

  join_sources(sources ${name})
  add_library(${name} STATIC ${sources})
  add_dependencies(${name} ${name}_includes)
  set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)
  target_include_directories(${name} PUBLIC ${CMAKE_CURRENT_SOURCE_DIR})
  target_link_libraries(${name} PUBLIC ${arg_USES})
  target_precompile_headers(${name} REUSE_FROM precompiled_standard)

  if(NOT BUILD_TESTING)
    return()
  endif()
  if(tests)
    test_program(${name} SOURCES ${tests} USES ${name})
  endif()
  foreach(fuzzer IN LISTS fuzzers)
    fuzz_target(${name} ${fuzzer} USES ${name})
  endforeach()
endfunction()

# room(ticks USES events qutl)
#
# A package of sdk/, whose files are all named zrkapi_*. Other rooms must have been made before it.
function(room name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES")
  foreach(used IN LISTS arg_USES)
    if(NOT TARGET ${used})
      message(FATAL_ERROR "${name} can't use ${used}: that is no package, or a room that doesn't stand below it")
    endif()
  endforeach()
  package(${name} PREFIX zrkapi USES ${arg_USES})
endfunction()

# test_program(pear SOURCES pear_text_test.cpp USES pear)
#
# The program pear_test and the test pear, which runs it. The target tests_of_pear builds what "ctest -L pear" runs.
function(test_program name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;USES")
  join_sources(arg_SOURCES ${name}_test)
  add_executable(${name}_test ${arg_SOURCES})
  target_link_libraries(${name}_test PRIVATE ${arg_USES} gmock gtest_main)
  target_compile_options(${name}_test PRIVATE -O0)
  target_precompile_headers(${name}_test REUSE_FROM precompiled_googletest)
  add_test(NAME ${name} COMMAND ${name}_test WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR})
  count_among_tests_of(${name} ${name} ${name}_test)
endfunction()

# fuzz_target(pear pear_text_fuzz.cpp USES pear)
#
# The program pear_text_fuzz. Unless it is built to search, it is one of pear's tests, which replays pear_text_seeds.
function(fuzz_target owner source)
  cmake_parse_arguments(PARSE_ARGV 2 arg "" "" "USES")
  cmake_path(GET source STEM target)
  string(REPLACE _fuzz _seeds seeds ${target})
  add_executable(${target} ${source})
  target_link_libraries(${target} PRIVATE ${arg_USES})
  if(FUZZ)
    target_link_options(${target} PRIVATE -fsanitize=fuzzer)
  else()
    target_link_libraries(${target} PRIVATE fuzz_replay)
    add_test(NAME ${target} COMMAND ${target} ${CMAKE_CURRENT_SOURCE_DIR}/${seeds})
    count_among_tests_of(${owner} ${target} ${target})
  endif()
endfunction()

function(count_among_tests_of owner test program)
  if(NOT TARGET tests_of_${owner})
    add_custom_target(tests_of_${owner})
  endif()
  add_dependencies(tests_of_${owner} ${program})
  set_tests_properties(${test} PROPERTIES LABELS ${owner})
endfunction()
