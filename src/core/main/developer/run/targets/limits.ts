/** A project file that people write by hand is far smaller. */
export const MAX_PROJECT_MANIFEST_BYTES = 1024 * 1024;

// Each of these costs a further read or search of the same file.
export const MAX_SOLUTION_PROJECTS = 256;
export const MAX_POM_PLUGINS = 128;
export const MAX_CMAKE_PRESETS = 128;
/** It also ends a circle of presets. */
export const MAX_PRESET_INHERITANCE = 4;

// CMake's replies are read within one turn of the host: room for a large project, and no more.
export const MAX_CMAKE_INDEX_BYTES = 1024 * 1024;
export const MAX_CMAKE_INDEX_OBJECTS = 64;
export const MAX_CMAKE_CODEMODEL_BYTES = 8 * 1024 * 1024;
export const MAX_CMAKE_CONFIGURATIONS = 16;
export const MAX_CMAKE_TARGETS = 4096;
export const MAX_CMAKE_TARGET_SOURCES = 16_384;
export const MAX_CMAKE_TARGET_ARTIFACTS = 16;
export const MAX_CMAKE_TARGET_BYTES = 4 * 1024 * 1024;
/** All target files of one lookup together. */
export const MAX_CMAKE_TARGET_READ_BYTES = 32 * 1024 * 1024;

// The same holds for a compilation database.
export const MAX_COMPILE_COMMANDS_BYTES = 16 * 1024 * 1024;
export const MAX_COMPILE_COMMANDS_ENTRIES = 32_768;
export const MAX_COMPILE_COMMAND_CHARS = 65_536;
export const MAX_COMPILE_ARGUMENTS = 256;
export const MAX_COMPILE_ARGUMENT_CHARS = 8192;
export const MAX_PROJECT_PATH_CHARS = 4096;
