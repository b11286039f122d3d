# zem_lua: Lua from its static archive, with no symbol exported. The shared library's functions
# could be replaced by those of a host that brings a Lua of its own, maybe of another version.
#
# config/lua_c_library.cpp has what it finds in place of some names of the C library.
pkg_check_modules(LUA REQUIRED lua5.4)
find_library(ZEM_LUA_ARCHIVE liblua5.4.a HINTS ${LUA_LIBRARY_DIRS} REQUIRED)
set(ZEM_LUA_NAMES "")
foreach(name stdin stdout stderr localeconv strtod snprintf __snprintf_chk
    strcoll __ctype_b_loc __ctype_tolower_loc __ctype_toupper_loc)
  string(REPLACE "__" "" own ${name})
  list(APPEND ZEM_LUA_NAMES --redefine-sym ${name}=zem_lua_${own})
endforeach()
execute_process(
  COMMAND ${CMAKE_OBJCOPY} --preserve-dates ${ZEM_LUA_NAMES}
    ${ZEM_LUA_ARCHIVE} ${PROJECT_BINARY_DIR}/libzem_lua.a
  COMMAND_ERROR_IS_FATAL ANY)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${ZEM_LUA_ARCHIVE})

add_library(zem_lua INTERFACE)
target_include_directories(zem_lua SYSTEM INTERFACE ${LUA_INCLUDE_DIRS})
target_link_libraries(zem_lua INTERFACE ${PROJECT_BINARY_DIR}/libzem_lua.a m)
target_link_options(zem_lua INTERFACE LINKER:--exclude-libs,libzem_lua.a)
# The archive keeps its date, whatever names it gets here.
set_property(TARGET zem_lua PROPERTY INTERFACE_LINK_DEPENDS ${CMAKE_CURRENT_LIST_FILE})
