# What all our own code is built with.
# -U__DEPRECATED: the standard library's stable_sort uses a function that it has itself deprecated.
# QT_WARN_DEPRECATED_UP_TO: what takes the place of the rest isn't in Qt 6.4 yet.
add_library(quillfern_options INTERFACE)
target_compile_options(quillfern_options INTERFACE
    -Wall -Wextra -Werror -Wno-missing-field-initializers -Wno-missing-designated-field-initializers
    -U__DEPRECATED)
target_compile_definitions(quillfern_options INTERFACE QT_NO_KEYWORDS QT_NO_FOREACH
    QT_WARN_DEPRECATED_UP_TO=0x060400)
target_include_directories(quillfern_options INTERFACE ${CMAKE_SOURCE_DIR}/src)
target_link_libraries(quillfern_options INTERFACE Qt6::Core nlohmann_json::nlohmann_json)

# One precompiled header for all. Everything is compiled alike (-fPIC), or it could not be shared.
add_compile_options(-fPIC -pthread "SHELL:-Xclang -fno-pch-timestamp")
add_library(quillfern_precompiled OBJECT ${CMAKE_CURRENT_LIST_DIR}/Precompiled.cpp)
target_link_libraries(quillfern_precompiled PRIVATE quillfern_options)
target_precompile_headers(quillfern_precompiled PRIVATE ${CMAKE_CURRENT_LIST_DIR}/Precompiled.h)

function(quillfern_prepare target)
    target_link_libraries(${target} PUBLIC quillfern_options)
    target_precompile_headers(${target} REUSE_FROM quillfern_precompiled)
endfunction()

# quillfern_room(<name> [MOC] [USES <libraries and rooms>...])
# A room: the static library of all sources in its folder. MOC for rooms with Q_OBJECT classes.
function(quillfern_room name)
    cmake_parse_arguments(ROOM "MOC" "" "USES" ${ARGN})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp *.h)
    add_library(quillfern_${name} STATIC ${sources})
    quillfern_prepare(quillfern_${name})
    target_link_libraries(quillfern_${name} PUBLIC ${ROOM_USES})
    set_target_properties(quillfern_${name} PROPERTIES AUTOMOC ${ROOM_MOC})
endfunction()

# quillfern_tests(<name> [MOC] [OWN_MAIN] [RUN_WITH <script>] [USES <libraries and rooms>...])
# A room's tests: one program of all sources in the folder. OWN_MAIN where the application object
# must be another than a QCoreApplication, RUN_WITH where a script of tests/support prepares the run.
function(quillfern_tests name)
    cmake_parse_arguments(TESTS "MOC;OWN_MAIN" "RUN_WITH" "USES" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp *.h)
    if(NOT TESTS_OWN_MAIN)
        list(APPEND sources ${CMAKE_SOURCE_DIR}/tests/support/main.cpp)
    endif()
    add_executable(${name}_test ${sources})
    quillfern_prepare(${name}_test)
    target_include_directories(${name}_test PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    target_compile_options(${name}_test PRIVATE "SHELL:-include support/PrintTo.h")
    target_link_libraries(${name}_test PRIVATE ${TESTS_USES} GTest::gtest GTest::gmock)
    set_target_properties(${name}_test PROPERTIES AUTOMOC ${TESTS_MOC})
    if(TESTS_RUN_WITH)
        set(prepare ${CMAKE_SOURCE_DIR}/tests/support/${TESTS_RUN_WITH})
    endif()
    add_test(NAME ${name} COMMAND ${prepare} $<TARGET_FILE:${name}_test>)
    set_tests_properties(${name} PROPERTIES TIMEOUT 900)
endfunction()

# quillfern_tests_on_desktops(<name> FILTER <tests> [ENVIRONMENT <variable=value>...])
# Runs some of a room's tests under each window manager that is installed. The large ones aren't
# everywhere.
function(quillfern_tests_on_desktops name)
    cmake_parse_arguments(TESTS "" "FILTER" "ENVIRONMENT" ${ARGN})
    list(APPEND TESTS_ENVIRONMENT ASAN_OPTIONS=new_delete_type_mismatch=0:detect_leaks=0)
    foreach(manager openbox xfwm4 marco muffin kwin_x11 mutter i3)
        find_program(${manager}_PATH ${manager})
        if(${manager}_PATH)
            add_test(NAME ${name}_${manager} COMMAND ${name}_test --gtest_filter=${TESTS_FILTER})
            set_tests_properties(${name}_${manager} PROPERTIES TIMEOUT 900
                ENVIRONMENT "TEST_WINDOW_MANAGER=${manager};${TESTS_ENVIRONMENT}")
        endif()
    endforeach()
endfunction()
