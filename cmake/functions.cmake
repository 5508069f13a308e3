# What the lists of the folders share.

# Precompiles the standard headers that nearly every file needs, and those given. No two compilations of them
# are equal, so ccache knows the result by the file beside it, which tells what it was made from.
function(kx_precompile target)
    set(headers <algorithm> <array> <atomic> <functional> <map> <memory> <mutex> <optional> <span> <string>
        <string_view> <unordered_map> <utility> <vector> ${ARGN})
    target_precompile_headers(${target} PRIVATE ${headers})
    file(WRITE ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.gch.sum
        "${headers} ${CMAKE_CXX_COMPILER_VERSION} ${GTest_VERSION}")
endfunction()

# A program that links the engine's objects is the engine, and looks beside itself for the engine's files.
function(kx_place_beside_programs file)
    foreach(folder runtime/typedef tests bench)
        file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/${folder})
        file(CREATE_LINK ${CMAKE_BINARY_DIR}/${file} ${CMAKE_BINARY_DIR}/${folder}/${file} SYMBOLIC)
    endforeach()
endfunction()

# Declares a shared object of ours that the engine loads by name, and that may call the exported functions of
# the engine that loads it. Tests and benchmarks depend on it, and it is installed beside the engine.
#     kx_module(NAME FOLDERS folder... [SOURCES file...] [LIBRARIES library...])
add_custom_target(all_modules)
function(kx_module name)
    cmake_parse_arguments(PARSE_ARGV 1 module "" "" "FOLDERS;SOURCES;LIBRARIES")
    list(TRANSFORM module_FOLDERS APPEND /*.cpp)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${module_FOLDERS})
    add_library(${name} MODULE ${sources} ${module_SOURCES})
    set_target_properties(${name} PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
    target_link_libraries(${name} PRIVATE ${module_LIBRARIES})
    kx_precompile(${name})
    if(KX_SANITIZE MATCHES undefined)
        target_compile_options(${name} PRIVATE -fno-sanitize=vptr) # the engine exports no type information
    endif()
    add_dependencies(${name} builtin_lists)
    add_dependencies(all_modules ${name})
    kx_place_beside_programs(lib${name}.so)
    install(TARGETS ${name} DESTINATION ${home})
endfunction()

# Makes a test or benchmark program an engine of its own, whose functions its modules find by name.
function(kx_link_engine program)
    target_link_libraries(${program} PRIVATE engine)
    set_target_properties(${program} PROPERTIES ENABLE_EXPORTS ON)
    add_dependencies(${program} system_library all_modules)
endfunction()
