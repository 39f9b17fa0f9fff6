# module(FOLDER [USES folder...] [BESIDE folder...] [LIBRARIES library...] [TEST_LIBRARIES library...])
#
# Makes the static library of one folder, and the test program of tests/FOLDER where there is one. Folders
# that stand BESIDE each other may include each other's headers; all must be modules.
# Includes are written from the root ("engine/foundation/stream.h"). The include path is a folder of
# links to just those folders that the module may see, so an include of anything else does not compile.

include(GoogleTest)
enable_testing()
find_package(GTest REQUIRED)
set(GTEST_DISCOVER_OPTIONS DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 300)

set_property(GLOBAL PROPERTY ALL_MODULES "")

function(link_visible_folders target)
    set(view ${CMAKE_BINARY_DIR}/include/${target})
    # What the list no longer allows must not stay visible.
    file(REMOVE_RECURSE ${view})
    foreach(folder ${ARGN})
        get_filename_component(parent ${view}/${folder} DIRECTORY)
        file(MAKE_DIRECTORY ${parent})
        file(CREATE_LINK ${CMAKE_SOURCE_DIR}/${folder} ${view}/${folder} SYMBOLIC)
    endforeach()
    target_include_directories(${target} PRIVATE ${view})
endfunction()

# An include that climbs out of its folder ("../../platform/...") would get past that.
function(refuse_climbing_includes target folder)
    add_custom_command(TARGET ${target} PRE_BUILD WORKING_DIRECTORY ${CMAKE_SOURCE_DIR} VERBATIM
        COMMAND sh -c "! grep -rnE '#[ ]*include.*[.][.]/' ${folder} || { echo 'Write includes from the root.'; exit 1; }")
endfunction()

function(module folder)
    cmake_parse_arguments(MODULE "" "" "USES;BESIDE;LIBRARIES;TEST_LIBRARIES" ${ARGN})
    string(REPLACE "/" "_" target ${folder})

    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cpp)

    set(visible ${folder} ${MODULE_BESIDE})
    set(used_targets "")
    foreach(neighbour ${MODULE_BESIDE})
        if(NOT neighbour STREQUAL folder)
            string(REPLACE "/" "_" neighbour_target ${neighbour})
            list(APPEND used_targets ${neighbour_target})
        endif()
    endforeach()
    foreach(used ${MODULE_USES})
        string(REPLACE "/" "_" used_target ${used})
        get_property(seen GLOBAL PROPERTY VISIBLE_${used_target})
        list(APPEND visible ${seen})
        if(TARGET ${used_target})
            list(APPEND used_targets ${used_target})
        endif()
    endforeach()
    list(REMOVE_DUPLICATES visible)
    set_property(GLOBAL PROPERTY VISIBLE_${target} ${visible})

    if(sources)
        add_library(${target} STATIC ${sources})
    else()
        add_library(${target} INTERFACE)
    endif()
    if(sources)
        link_visible_folders(${target} ${visible})
        refuse_climbing_includes(${target} ${folder})
        target_link_libraries(${target} PUBLIC ${used_targets} PRIVATE ${MODULE_LIBRARIES} Threads::Threads)
        set_property(GLOBAL APPEND PROPERTY ALL_MODULES ${target})
    else()
        target_link_libraries(${target} INTERFACE ${used_targets})
    endif()

    file(GLOB_RECURSE tests CONFIGURE_DEPENDS tests/${folder}/*.cpp)
    if(tests)
        test_program(${target}_tests tests/${folder} "${tests}" ${target} "${visible}"
                     "${MODULE_LIBRARIES};${MODULE_TEST_LIBRARIES}")
    endif()
endfunction()

# A test program brings its own main() in main.cpp where it needs one. Tests of what stands below the
# application get the small stand-in for what the engine asks of it.
function(test_program target folder sources module visible libraries)
    if(folder MATCHES "^tests/(engine|Win/Cross)/")
        file(GLOB stand_in CONFIGURE_DEPENDS tests/support/engine/*.cpp)
        list(APPEND sources ${stand_in})
    endif()
    add_executable(${target} ${sources} tests/support/known_leaks.cpp)
    link_visible_folders(${target} ${visible} tests)
    target_link_libraries(${target} PRIVATE ${module} ${libraries} GTest::gmock)
    if(NOT EXISTS ${CMAKE_SOURCE_DIR}/${folder}/main.cpp)
        target_link_libraries(${target} PRIVATE GTest::gtest_main)
    endif()
    gtest_discover_tests(${target} ${GTEST_DISCOVER_OPTIONS})
endfunction()
