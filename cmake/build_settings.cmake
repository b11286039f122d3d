# Values that belong to a build, not to the source: they reach the code as definitions.

execute_process(COMMAND git -C ${PROJECT_SOURCE_DIR} rev-parse --short=8 HEAD
  OUTPUT_VARIABLE ZEM_HEAD OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
if(NOT ZEM_HEAD)
  set(ZEM_HEAD 00000000)
endif()

set(ZEM_COMMIT_HASH "" CACHE STRING "Source revision, 8 hexadecimal digits; empty: git's HEAD")
set(ZEM_TOV_JOB_ID "0" CACHE STRING "The build pipeline's job")
set(ZEM_TOV_BUILD_ID "0" CACHE STRING "The build pipeline's build")
set(ZEM_TOV_BUILD_NUMBER "0" CACHE STRING "Last field of the library's file version")

# The keys of .en and .en2 files: at least 16 characters, of which the first 16 count.
set(ZEM_FILE_KEY "mollusk_ferntide" CACHE STRING "Key of .en files")
set(ZEM_FILE_KEY_OUTER "violet_harbour_wicket" CACHE STRING "Key of the outer layer of .en2 files")

# Usage reports are sent only by builds that name an address and a key.
set(ZEM_REPORT_URL "" CACHE STRING "http:// address that receives the usage reports")
set(ZEM_REPORT_TABLE "" CACHE STRING "Table id of the usage reports, 7 characters")
set(ZEM_REPORT_KEY "" CACHE STRING "Cipher key of the usage reports, 16 characters")

if(ZEM_COMMIT_HASH)
  set(ZEM_REVISION ${ZEM_COMMIT_HASH})
else()
  set(ZEM_REVISION ${ZEM_HEAD})
endif()

# One small file holds them, so that a new commit recompiles nothing else.
configure_file(${PROJECT_SOURCE_DIR}/cmake/build_settings.h.in
  ${PROJECT_BINARY_DIR}/generated/build_settings.h)
include_directories(${PROJECT_BINARY_DIR}/generated)
