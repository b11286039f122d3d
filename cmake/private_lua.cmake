# zem_lua: Lua from its static archive, with no symbol exported. The shared library's functions
# could be replaced by those of a host that brings a Lua of its own, maybe of another version.
#
# Debian compiles the archive for programs, so it can't reach variables of another library. The only
# ones that it wants are the three standard streams: config/lua_streams.cpp has copies of them.
pkg_check_modules(LUA REQUIRED lua5.4)
find_library(ZEM_LUA_ARCHIVE liblua5.4.a HINTS ${LUA_LIBRARY_DIRS} REQUIRED)
execute_process(
  COMMAND ${CMAKE_OBJCOPY} --preserve-dates --redefine-sym stdin=zem_lua_stdin
    --redefine-sym stdout=zem_lua_stdout --redefine-sym stderr=zem_lua_stderr
    ${ZEM_LUA_ARCHIVE} ${PROJECT_BINARY_DIR}/libzem_lua.a
  COMMAND_ERROR_IS_FATAL ANY)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${ZEM_LUA_ARCHIVE})

add_library(zem_lua INTERFACE)
target_include_directories(zem_lua SYSTEM INTERFACE ${LUA_INCLUDE_DIRS})
target_link_libraries(zem_lua INTERFACE ${PROJECT_BINARY_DIR}/libzem_lua.a m)
target_link_options(zem_lua INTERFACE LINKER:--exclude-libs,libzem_lua.a)
