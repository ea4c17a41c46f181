# The tests: tests/ROOM becomes the program ROOM_tests, and its *_fixture.cpp files the library ROOM_fixture.
find_package(GTest REQUIRED)
enable_testing()
include(GoogleTest)

# Test code finds headers by their path below tests/.
function(test_code target)
  target_include_directories(${target} PUBLIC tests)
  target_precompile_headers(${target} REUSE_FROM base)
endfunction()

# A core to test and to try the panel with, see its main.cpp.
file(GLOB sources CONFIGURE_DEPENDS tests/standin_core/*.cpp)
add_executable(standin_core ${sources})
test_code(standin_core)
target_link_libraries(standin_core PRIVATE base core_services)

# What the tests of all rooms above base share.
file(GLOB sources CONFIGURE_DEPENDS tests/support/*.cpp tests/standin_telegram/*.cpp)
add_library(test_support STATIC ${sources} tests/standin_core/control.cpp)
test_code(test_support)
set_source_files_properties(tests/support/standin_core.cpp PROPERTIES
  COMPILE_DEFINITIONS STANDIN_CORE="$<TARGET_FILE:standin_core>")
add_dependencies(test_support standin_core)
target_link_libraries(test_support PRIVATE PkgConfig::PNG)
set_source_files_properties(tests/support/standin_mtg.cpp PROPERTIES
  COMPILE_DEFINITIONS STANDIN_MTG="${CMAKE_SOURCE_DIR}/tests/standin_mtg/mtg")
target_link_libraries(test_support PUBLIC store GTest::gtest GTest::gmock)

foreach(room ${ROOMS})
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS tests/${room}/*.cpp)
  file(GLOB_RECURSE fixtures CONFIGURE_DEPENDS tests/${room}/*_fixture.cpp)

  set(libraries ${room} test_support)
  if(room STREQUAL base)
    set(libraries base GTest::gtest_main GTest::gmock)
  endif()
  if(fixtures)
    list(REMOVE_ITEM tests ${fixtures})
    add_library(${room}_fixture STATIC ${fixtures})
    test_code(${room}_fixture)
    target_link_libraries(${room}_fixture PUBLIC ${libraries})
    set(libraries ${room}_fixture)
  endif()
  if(NOT tests)
    continue()
  endif()

  add_executable(${room}_tests ${tests})
  test_code(${room}_tests)
  target_link_libraries(${room}_tests PRIVATE ${libraries})
  gtest_discover_tests(${room}_tests NO_PRETTY_VALUES DISCOVERY_TIMEOUT 60)
endforeach()

# Roads with real traffic, which skip unless TEST_REAL_CORE names a core.
file(GLOB sources CONFIGURE_DEPENDS tests/real_core/*.cpp)
add_executable(real_core_tests ${sources})
test_code(real_core_tests)
target_link_libraries(real_core_tests PRIVATE app_fixture net_fixture outbounds)
gtest_discover_tests(real_core_tests NO_PRETTY_VALUES DISCOVERY_TIMEOUT 60)

# Fixtures that stand on those of other rooms.
target_link_libraries(changes_fixture PUBLIC wiring_fixture)
target_link_libraries(api_fixture PUBLIC wiring_fixture)
target_link_libraries(subscription_fixture PUBLIC wiring_fixture)
target_link_libraries(runtime_tests PRIVATE core_fixture)
target_link_libraries(servers_fixture PUBLIC net_fixture)
target_link_libraries(nodes_tests PRIVATE wiring_fixture)
target_link_libraries(app_tests PRIVATE host_fixture notify_fixture servers_fixture wiring_fixture)
target_link_libraries(api_tests PRIVATE notify_fixture outbounds_fixture)

target_link_libraries(net_fixture PRIVATE ngtcp2)
target_link_libraries(net_tests PRIVATE ngtcp2)
set_source_files_properties(tests/model/protocols_test.cpp tests/subscription/links/list_test.cpp PROPERTIES
  COMPILE_DEFINITIONS PROTOCOLS_OF_THE_PAGES="${CMAKE_SOURCE_DIR}/ui/src/lib/protocols.json")
set_source_files_properties(tests/subscription/clash/protocols_test.cpp PROPERTIES
  COMPILE_DEFINITIONS PROTOCOLS_OF_THE_FORM="${CMAKE_SOURCE_DIR}/ui/src/pages/inbounds/protocols.ts")
set_source_files_properties(tests/model/stream/client_values_test.cpp PROPERTIES
  COMPILE_DEFINITIONS FINGERPRINTS_OF_THE_PAGES="${CMAKE_SOURCE_DIR}/ui/src/lib/fingerprints.json")
set_source_files_properties(tests/model/stream/transports_test.cpp PROPERTIES
  COMPILE_DEFINITIONS TRANSPORTS_OF_THE_PAGES="${CMAKE_SOURCE_DIR}/ui/src/lib/transports.json")
set_source_files_properties(tests/api/refusals_test.cpp PROPERTIES
  COMPILE_DEFINITIONS REFUSALS_OF_THE_PAGES="${CMAKE_SOURCE_DIR}/ui/tests/refusals.json")
set_source_files_properties(tests/net/wireguard/conversations_test.cpp PROPERTIES
  COMPILE_DEFINITIONS CONVERSATIONS="${CMAKE_SOURCE_DIR}/tests/net/wireguard/conversations.json")
set_source_files_properties(tests/servers/mtproto/proxy/mtproto_proxy_fixture.cpp PROPERTIES
  COMPILE_DEFINITIONS CONVERSATIONS="${CMAKE_SOURCE_DIR}/tests/servers/mtproto/proxy/conversations.json")
add_dependencies(app_tests tolvi)
set_source_files_properties(tests/app/program_test.cpp tests/app/upkeep_test.cpp PROPERTIES
  COMPILE_DEFINITIONS "PANEL_PROGRAM=\"$<TARGET_FILE:tolvi>\";RUN_SCRIPT=\"${CMAKE_SOURCE_DIR}/run\"")
set_source_files_properties(tests/app/earlier_version_test.cpp
  PROPERTIES COMPILE_DEFINITIONS EARLIER_VERSIONS="${CMAKE_SOURCE_DIR}/tests/app/earlier_versions")
set_source_files_properties(tests/api/page_test.cpp
  PROPERTIES COMPILE_DEFINITIONS API_PAGE="${CMAKE_SOURCE_DIR}/docs/api.md")
set_source_files_properties(tests/core/program/verdicts_test.cpp PROPERTIES
  COMPILE_DEFINITIONS VERDICTS="${CMAKE_SOURCE_DIR}/tests/core/program/verdicts.json")
set_source_files_properties(tests/changes/traffic/ip_limit_test.cpp PROPERTIES
  COMPILE_DEFINITIONS FAIL2BAN_FILES="${CMAKE_SOURCE_DIR}/package/fail2ban")
