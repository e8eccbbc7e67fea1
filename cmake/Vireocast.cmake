# How this project builds things. One function per kind of target; a deliverable's CMakeLists.txt
# is usually a single call:
#
#   vc_library(Gatewick LINK vcplatform)            dist/libGatewick.so
#   vc_gst_plugin(qvxaudioeq LINK qvxequalizer)     dist/Plugin/libgstqvxaudioeq.so
#   vc_qt_plugin(Eq FOLDER dll LINK qvxsdk)         dist/dll/libEq.so
#   vc_program(qvx-devices LINK qvxsdk)             dist/qvx-devices
#   vc_layer(app_util FOLDERS Util LINK vcui)       a static library: one layer of a Qt program
#   vc_test(equalizer LINK qvxequalizer LABELS threads)
#   vc_kernels(vcplatform FILES blend.cpp FAST_MATH)
#
# SOURCES defaults to every *.cpp beside the CMakeLists.txt (a test: to <name>.cpp).
# The option GST links GStreamer; QT links Qt and runs moc, uic and rcc. Each selects its precompiled header.
include_guard(GLOBAL)
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
# ./run builds without the tests, which need more packages.
option(BUILD_TESTING "Build the tests and what they need" ON)
if(BUILD_TESTING)
    find_package(GTest REQUIRED)
    enable_testing()
else()
    # Folders called `tests` are left out, whoever adds them.
    macro(add_subdirectory folder)
        get_filename_component(vc_folder ${folder} ABSOLUTE)
        file(RELATIVE_PATH vc_folder ${CMAKE_SOURCE_DIR} ${vc_folder})
        if(NOT "/${vc_folder}/" MATCHES "/tests/")
            _add_subdirectory(${folder} ${ARGN})
        endif()
    endmacro()
endif()

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_BUILD_WITH_INSTALL_RPATH ON)
set(CMAKE_SKIP_INSTALL_RULES ON)
if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE RelWithDebInfo)
endif()
set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O2 -g1")
set(CMAKE_C_FLAGS_RELWITHDEBINFO "-O2 -g1")

set(VC_DIST ${CMAKE_BINARY_DIR}/dist)
set(VC_TESTS ${CMAKE_BINARY_DIR}/test-programs)
set(VC_REGISTRY ${CMAKE_BINARY_DIR}/registry.bin)
set(VC_GST_LICENSE "Proprietary" CACHE STRING "The licence word in GST_PLUGIN_DEFINE")
set(VC_SANITIZE "" CACHE STRING "address or thread")
set(VC_THIRD_PARTY ${CMAKE_SOURCE_DIR}/build/third_party)
file(MAKE_DIRECTORY ${VC_DIST})

# ccache never hits with precompiled headers unless it is told about the first three of these. The fourth makes it
# hash the checksum beside a precompiled header and not the header itself, whose 190 MB take half a second per file.
# The last one saves the preprocessor's own run before each compilation, a tenth of the time.
find_program(VC_CCACHE ccache)
set(launcher ${CMAKE_SOURCE_DIR}/cmake/warn-only)
if(VC_CCACHE)
    list(APPEND launcher env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
        CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_PCH_EXTSUM=1 CCACHE_DEPEND=1
        ${VC_CCACHE})
    add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-fpch-preprocess>)
endif()
set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})

add_compile_options(-fno-omit-frame-pointer)
set(VC_WARNINGS -Wall -Wextra -Werror -Wno-unused-parameter -Wno-missing-field-initializers
    $<$<COMPILE_LANGUAGE:CXX>:-Wnon-virtual-dtor> $<$<COMPILE_LANGUAGE:CXX>:-Woverloaded-virtual>)
if(CMAKE_CXX_COMPILER_VERSION VERSION_GREATER_EQUAL 13)
    # It takes every reference that a function returns for one to its temporary arguments.
    list(APPEND VC_WARNINGS $<$<COMPILE_LANGUAGE:CXX>:-Wno-dangling-reference>)
endif()
if(VC_SANITIZE)
    add_compile_options(-fsanitize=${VC_SANITIZE})
    add_link_options(-fsanitize=${VC_SANITIZE})
    if(VC_SANITIZE STREQUAL thread)
        list(APPEND VC_WARNINGS -Wno-tsan)
    endif()
endif()

pkg_check_modules(GST REQUIRED IMPORTED_TARGET gstreamer-1.0 gstreamer-base-1.0 gstreamer-video-1.0
    gstreamer-audio-1.0 gstreamer-app-1.0 gstreamer-pbutils-1.0)
find_package(Qt6 6.4 REQUIRED COMPONENTS Widgets Network Concurrent)
if(Qt6_VERSION VERSION_GREATER_EQUAL 6.5)
    # Qt 6.4 lacks the replacements of what was deprecated later.
    set_property(TARGET Qt6::Core APPEND PROPERTY INTERFACE_COMPILE_DEFINITIONS QT_WARN_DEPRECATED_UP_TO=0x060400)
endif()
set(VC_QT_LIBRARIES Qt6::Widgets Qt6::Network Qt6::Concurrent)
pkg_check_modules(GLIB REQUIRED IMPORTED_TARGET glib-2.0 gobject-2.0 gio-2.0)
configure_file(${CMAKE_CURRENT_LIST_DIR}/vc-config.h.in ${CMAKE_BINARY_DIR}/generated/vc-config.h)
configure_file(${CMAKE_CURRENT_LIST_DIR}/ApInfo.ini.in ${VC_DIST}/ApInfo.ini)

# Tools that were not built here (gst-launch-1.0) load instrumented plug-ins, so the sanitizer runtime is
# preloaded into them, but not into the shell, which would crash. It needs address randomisation turned off.
set(VC_ENV_SANITIZE "")
if(VC_SANITIZE STREQUAL thread)
    set(VC_ENV_SANITIZE [=[
export G_SLICE=always-malloc
export TSAN_OPTIONS="ignore_noninstrumented_modules=1 die_after_fork=0 ${TSAN_OPTIONS-}"
set -- setarch -R /usr/bin/env "LD_PRELOAD=libtsan.so.2:$VC_TESTS/libtsanlocks.so${LD_PRELOAD:+:$LD_PRELOAD}" "$@"]=])
elseif(VC_SANITIZE STREQUAL address)
    set(VC_ENV_SANITIZE [=[
export ASAN_OPTIONS="detect_leaks=1 fast_unwind_on_malloc=0 malloc_context_size=20 ${ASAN_OPTIONS-}"
export LSAN_OPTIONS="print_suppressions=0 suppressions=$VC_DIST/../leaks.supp ${LSAN_OPTIONS-}"
export G_SLICE=always-malloc
# Without a session bus, programs run dbus-launch, which sometimes hangs with the runtime preloaded.
export DBUS_SESSION_BUS_ADDRESS="${DBUS_SESSION_BUS_ADDRESS-disabled:}"
set -- /usr/bin/env "LD_PRELOAD=libasan.so.8${LD_PRELOAD:+:$LD_PRELOAD}" "$@"]=])
    configure_file(${CMAKE_CURRENT_LIST_DIR}/leaks.supp ${CMAKE_BINARY_DIR}/leaks.supp COPYONLY)
endif()

# build/env COMMAND …: run any tool with this build's plug-ins and a registry of its own.
# build/alone SECONDS COMMAND …: the same while no build and no other live test runs.
foreach(script IN ITEMS env alone)
    configure_file(${CMAKE_CURRENT_LIST_DIR}/${script}.in ${CMAKE_BINARY_DIR}/${script} @ONLY
        FILE_PERMISSIONS OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_EXECUTE WORLD_READ WORLD_EXECUTE)
endforeach()

# Three precompiled headers for the whole project. All targets that share one need the same flags,
# hence -fPIC for programs too and no <target>_EXPORTS macro.
function(_vc_pch name link)
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/${name}.cpp CONTENT "// Carries a precompiled header.\n")
    add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/generated/${name}.cpp)
    _vc_common(${name})
    target_link_libraries(${name} PRIVATE ${link})
    target_precompile_headers(${name} PRIVATE ${ARGN})
    if(VC_CCACHE)
        set_target_properties(${name} PROPERTIES
            CXX_COMPILER_LAUNCHER "${CMAKE_SOURCE_DIR}/cmake/pch-checksum;${CMAKE_CXX_COMPILER_LAUNCHER}")
    endif()
endfunction()

function(_vc_common target)
    set_target_properties(${target} PROPERTIES DEFINE_SYMBOL "" POSITION_INDEPENDENT_CODE OFF)
    target_compile_options(${target} PRIVATE -fPIC ${VC_WARNINGS})
    target_include_directories(${target} PRIVATE ${CMAKE_SOURCE_DIR} ${CMAKE_BINARY_DIR}/generated)
    target_link_libraries(${target} PRIVATE Threads::Threads)
endfunction()

_vc_pch(vc_pch_std Threads::Threads
    <algorithm> <array> <atomic> <chrono> <condition_variable> <cstdint> <cstring> <functional> <map>
    <memory> <mutex> <optional> <string> <string_view> <thread> <unordered_map> <vector>)
_vc_pch(vc_pch_gst PkgConfig::GST
    <gst/gst.h> <gst/video/video.h> <gst/audio/audio.h> <algorithm> <array> <atomic> <chrono>
    <condition_variable> <cstdint> <cstring> <functional> <map> <memory> <mutex> <optional> <string>
    <string_view> <thread> <unordered_map> <vector>)
_vc_pch(vc_pch_qt "${VC_QT_LIBRARIES}"
    <QAction> <QApplication> <QBoxLayout> <QCheckBox> <QComboBox> <QDateTime> <QDialog> <QDir> <QFileInfo>
    <QFuture> <QLabel> <QLineEdit> <QListWidget> <QMenu> <QMouseEvent> <QPainter> <QPointer> <QPushButton>
    <QSlider> <QStyle> <QThread> <QTimer> <QUrl> <algorithm> <array> <atomic> <chrono> <functional> <map>
    <memory> <mutex> <optional> <string> <string_view> <thread> <vector>)

macro(_vc_arguments default)
    cmake_parse_arguments(VC "NO_PCH;GST;QT" "FOLDER;OUTPUT;TIMEOUT;PROCESSORS" "FOLDERS;SOURCES;LINK;INCLUDE;LABELS;DEFINES;ENV;WITH" ${ARGN})
    if(NOT VC_SOURCES)
        file(GLOB VC_SOURCES CONFIGURE_DEPENDS ${default})
    endif()
endmacro()

# In an existing build folder, moc only runs again when a file that it has read before changes. Without this, it
# would miss new headers.
function(_vc_rerun_moc target)
    set(folder ${CMAKE_CURRENT_BINARY_DIR}/${target}_autogen)
    get_target_property(sources ${target} SOURCES)
    set(before "")
    if(EXISTS ${folder}/sources.txt)
        file(READ ${folder}/sources.txt before)
    endif()
    if(NOT before STREQUAL sources)
        file(REMOVE ${folder}/timestamp)
        file(WRITE ${folder}/sources.txt "${sources}")
    endif()
endfunction()

# PUBLIC linking only matters for libraries: what links one also sees its include folders.
function(_vc_finish target visibility)
    _vc_common(${target})
    target_include_directories(${target} ${visibility} ${CMAKE_CURRENT_SOURCE_DIR} ${VC_INCLUDE})
    target_link_libraries(${target} ${visibility} ${VC_LINK})
    target_compile_definitions(${target} PRIVATE ${VC_DEFINES})
    if(VC_GST)
        target_link_libraries(${target} ${visibility} PkgConfig::GST)
    endif()
    if(VC_QT)
        target_link_libraries(${target} ${visibility} ${VC_QT_LIBRARIES})
        set_target_properties(${target} PROPERTIES AUTOMOC ON AUTOUIC ON AUTORCC ON)
        _vc_rerun_moc(${target})
    endif()
    if(NOT VC_NO_PCH AND NOT VC_DEFINES)
        if(VC_QT)
            target_precompile_headers(${target} REUSE_FROM vc_pch_qt)
        elseif(VC_GST)
            target_precompile_headers(${target} REUSE_FROM vc_pch_gst)
        else()
            target_precompile_headers(${target} REUSE_FROM vc_pch_std)
        endif()
    endif()
endfunction()

# A shared library of the program folder: dist/lib<name>.so (OUTPUT: another file name, without lib).
function(vc_library name)
    _vc_arguments(*.cpp ${ARGN})
    add_library(${name} SHARED ${VC_SOURCES})
    _vc_finish(${name} PUBLIC)
    set_target_properties(${name} PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${VC_DIST} INSTALL_RPATH "$ORIGIN")
    if(VC_OUTPUT)
        set_target_properties(${name} PROPERTIES OUTPUT_NAME ${VC_OUTPUT})
    endif()
endfunction()

# dist/Plugin/libgst<name>.so. <name> must equal the name in GST_PLUGIN_DEFINE. Linking one deletes
# the registry: a plug-in that once failed to load would stay missing.
function(vc_gst_plugin name)
    _vc_arguments(*.cpp ${ARGN})
    set(VC_GST ON)
    add_library(gst${name} MODULE ${VC_SOURCES})
    _vc_finish(gst${name} PRIVATE)
    set_target_properties(gst${name} PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${VC_DIST}/Plugin INSTALL_RPATH "$ORIGIN/..")
    add_custom_command(TARGET gst${name} POST_BUILD COMMAND ${CMAKE_COMMAND} -E rm -f ${VC_REGISTRY} VERBATIM)
    set_property(GLOBAL APPEND PROPERTY VC_GST_PLUGINS gst${name})
endfunction()

# A Qt plug-in of the main application: dist/<FOLDER>/lib<name>.so, FOLDER dll or deviceSetting.
function(vc_qt_plugin name)
    _vc_arguments(*.cpp ${ARGN})
    set(VC_QT ON)
    add_library(${name} MODULE ${VC_SOURCES})
    set_target_properties(${name} PROPERTIES
        LIBRARY_OUTPUT_DIRECTORY ${VC_DIST}/${VC_FOLDER} INSTALL_RPATH "$ORIGIN/..")
    _vc_finish(${name} PRIVATE)
    add_dependencies(qt_plugins ${name})
endfunction()

# For a generated file with next to nothing in it: with the precompiled header of Qt it would take a second.
function(_vc_compile_alone file)
    set_source_files_properties(${CMAKE_CURRENT_BINARY_DIR}/${file} PROPERTIES SKIP_PRECOMPILE_HEADERS ON)
endfunction()

# One layer of a Qt program, as a static library that the program and its tests link: every source, header and
# form below FOLDERS, except what lies in a folder called `tests`.
function(vc_layer name)
    _vc_arguments(none ${ARGN})
    set(VC_QT ON)
    foreach(folder IN LISTS VC_FOLDERS)
        file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR}
            ${folder}/*.cpp ${folder}/*.h ${folder}/*.ui ${folder}/*.qrc)
        list(FILTER files EXCLUDE REGEX "/tests/")
        list(APPEND VC_SOURCES ${files})
    endforeach()
    # CMake 3.25 does not rerun moc when a header joins the list. This source changes whenever the list does.
    string(MD5 fingerprint "${VC_SOURCES}")
    file(CONFIGURE OUTPUT ${name}-files.cpp CONTENT "// ${fingerprint}\n")
    add_library(${name} STATIC ${VC_SOURCES} ${CMAKE_CURRENT_BINARY_DIR}/${name}-files.cpp)
    _vc_finish(${name} PUBLIC)
    _vc_compile_alone(${name}-files.cpp)
endfunction()

# Enters every folder called `tests` below the current one, at any depth.
function(vc_add_tests)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} */CMakeLists.txt)
    list(FILTER files INCLUDE REGEX "(^|/)tests/CMakeLists.txt$")
    foreach(file IN LISTS files)
        get_filename_component(folder ${file} DIRECTORY)
        add_subdirectory(${folder})
    endforeach()
endfunction()

function(vc_program name)
    _vc_arguments(*.cpp ${ARGN})
    add_executable(${name} ${VC_SOURCES})
    _vc_finish(${name} PRIVATE)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${VC_DIST} INSTALL_RPATH "$ORIGIN")
endfunction()

# A program that only tests use: build/test-programs/<name>.
function(vc_test_program name)
    if(NOT BUILD_TESTING)
        return()
    endif()
    _vc_arguments(${name}.cpp ${ARGN})
    add_executable(${name} ${VC_SOURCES})
    _vc_finish(${name} PRIVATE)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${VC_TESTS} INSTALL_RPATH "$ORIGIN/../dist")
endfunction()

# A GoogleTest program, run by ctest through build/env.
#   LABELS live     needs real time: runs alone, also beside other checkouts
#   LABELS threads  is part of ./test --tsan
#   PROCESSORS 4    keeps that many busy: fewer others run beside it
#   WITH camera     runs below tests/with-camera; also display, sound, rtmp, and several of them
function(vc_test name)
    if(NOT BUILD_TESTING)
        return()
    endif()
    _vc_arguments(${name}.cpp ${ARGN})
    add_executable(test_${name} ${VC_SOURCES})
    _vc_finish(test_${name} PRIVATE)
    _vc_compile_alone(test_${name}_autogen/mocs_compilation.cpp) # tests include what moc generates for them
    target_link_libraries(test_${name} PRIVATE GTest::gtest_main GTest::gmock)
    set_target_properties(test_${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${VC_TESTS} INSTALL_RPATH "$ORIGIN/../dist")
    foreach(piece IN LISTS VC_WITH)
        add_dependencies(test_${name} with-${piece})
    endforeach()
    vc_test_command(${name} COMMAND $<TARGET_FILE:test_${name}> LABELS ${VC_LABELS} TIMEOUT ${VC_TIMEOUT} ENV ${VC_ENV}
        WITH ${VC_WITH} PROCESSORS ${VC_PROCESSORS})
endfunction()

# The same for any command: vc_test_command(name COMMAND tool arguments… [LABELS …] [TIMEOUT s] [ENV A=b …] [WITH …] [PROCESSORS n])
function(vc_test_command name)
    if(NOT BUILD_TESTING)
        return()
    endif()
    cmake_parse_arguments(VC "" "TIMEOUT;PROCESSORS" "COMMAND;LABELS;ENV;WITH" ${ARGN})
    # Only the test itself may see the fake cameras, hence they come last.
    foreach(piece IN ITEMS camera wayland display sound rtmp pipewire)
        if(piece IN_LIST VC_WITH)
            list(PREPEND VC_COMMAND ${VC_TESTS}/with-${piece})
        endif()
    endforeach()
    if(NOT VC_TIMEOUT)
        set(VC_TIMEOUT 120)
    endif()
    if("live" IN_LIST VC_LABELS)
        # The wait for the lock is not the test's time.
        add_test(NAME ${name} COMMAND ${CMAKE_BINARY_DIR}/alone ${VC_TIMEOUT} --fresh ${VC_COMMAND})
        set_tests_properties(${name} PROPERTIES RUN_SERIAL ON TIMEOUT 3600)
    else()
        add_test(NAME ${name} COMMAND ${CMAKE_BINARY_DIR}/env --fresh ${VC_COMMAND})
        set_tests_properties(${name} PROPERTIES TIMEOUT ${VC_TIMEOUT})
    endif()
    set_tests_properties(${name} PROPERTIES LABELS "${VC_LABELS}" ENVIRONMENT "${VC_ENV}")
    if(VC_PROCESSORS)
        set_tests_properties(${name} PROPERTIES PROCESSORS ${VC_PROCESSORS})
    endif()
endfunction()

# Hot loops: each file is compiled twice, for x86-64-v3 and for the baseline, with VC_KERNEL_SET defined as
# `v3` or `baseline` (put the functions into a namespace of that name; choose at start with
# __builtin_cpu_supports("x86-64-v3")). FAST_MATH is for video kernels only, never for audio.
function(vc_kernels target)
    cmake_parse_arguments(VC "FAST_MATH" "" "FILES" ${ARGN})
    list(TRANSFORM VC_FILES PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
    foreach(set IN ITEMS v3 baseline)
        string(MAKE_C_IDENTIFIER "${target}_${CMAKE_CURRENT_SOURCE_DIR}_${set}" hash)
        string(MD5 hash "${hash}")
        string(SUBSTRING ${hash} 0 8 hash)
        set(objects kernels_${target}_${hash}_${set})
        add_library(${objects} OBJECT ${VC_FILES})
        _vc_common(${objects})
        target_compile_options(${objects} PRIVATE -O3 $<$<STREQUAL:${set},v3>:-march=x86-64-v3>
            $<$<BOOL:${VC_FAST_MATH}>:-ffast-math>)
        target_compile_definitions(${objects} PRIVATE VC_KERNEL_SET=${set})
        target_sources(${target} PRIVATE $<TARGET_OBJECTS:${objects}>)
    endforeach()
endfunction()

# Copies files into the program folder when they change.
function(vc_dist_files name)
    cmake_parse_arguments(VC "" "FOLDER" "FILES" ${ARGN})
    set(stamp ${CMAKE_CURRENT_BINARY_DIR}/${name}.stamp)
    add_custom_command(OUTPUT ${stamp} DEPENDS ${VC_FILES}
        COMMAND ${CMAKE_COMMAND} -E make_directory ${VC_DIST}/${VC_FOLDER}
        COMMAND ${CMAKE_COMMAND} -E copy_if_different ${VC_FILES} ${VC_DIST}/${VC_FOLDER}/
        COMMAND ${CMAKE_COMMAND} -E touch ${stamp}
        WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR} VERBATIM)
    add_custom_target(${name} ALL DEPENDS ${stamp})
endfunction()

# Enters every folder below `root` that has a CMakeLists.txt of its own, down to three levels.
function(vc_add_folders root)
    file(GLOB files CONFIGURE_DEPENDS ${root}/CMakeLists.txt ${root}/*/CMakeLists.txt
        ${root}/*/*/CMakeLists.txt ${root}/*/*/*/CMakeLists.txt)
    set(entered "")
    foreach(file IN LISTS files)
        get_filename_component(folder ${file} DIRECTORY)
        # A folder that was added is responsible for its own subfolders.
        set(covered OFF)
        foreach(parent IN LISTS entered)
            string(FIND "${folder}/" "${parent}/" at)
            if(at EQUAL 0)
                set(covered ON)
            endif()
        endforeach()
        if(NOT covered)
            list(APPEND entered ${folder})
            add_subdirectory(${folder})
        endif()
    endforeach()
endfunction()
