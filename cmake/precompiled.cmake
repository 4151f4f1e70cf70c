# Most of a compiler's time goes into the standard library and googletest: they are read once for all files. The preset
# "clang" does without, so a missing include is noticed.
set(standard
  <algorithm> <array> <atomic> <charconv> <chrono> <cstring> <deque> <functional> <list> <map> <memory> <optional>
  <set> <span> <sstream> <string> <unordered_map> <unordered_set> <variant> <vector>)
add_compile_options($<$<COMPILE_LANG_AND_ID:CXX,GNU>:-fpch-preprocess>) # ccache then compares preprocessed files, without comments
file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/empty.cpp CONTENT "")

add_library(precompiled_standard STATIC ${PROJECT_BINARY_DIR}/empty.cpp)
target_precompile_headers(precompiled_standard PRIVATE ${standard})

if(BUILD_TESTING)
  add_executable(precompiled_googletest ${PROJECT_BINARY_DIR}/empty.cpp)
  target_link_libraries(precompiled_googletest PRIVATE gmock gtest_main)
  target_compile_options(precompiled_googletest PRIVATE -O0)
  target_precompile_headers(precompiled_googletest PRIVATE ${standard} <future> <random> <thread> <gmock/gmock.h>)
endif()
