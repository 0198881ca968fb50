export const RUN_CONFIGURATION_RELATIVE_PATH = '.vorn/run.json';
export const RUN_CONFIGURATION_SCHEMA_VERSION = 1;
/** In the order in which their configurations are offered. */
export const LAUNCH_FILE_RELATIVE_PATHS = ['.vscode/launch.json', 'launch.json', '.vorn/launch.json'] as const;
export const RUN_WORKFLOW_CONTRACT_VERSION = 1;

// People write these files by hand and choose from them in a list; none comes near these.
export const MAX_RUN_CONFIGURATION_FILE_BYTES = 512 * 1024;
export const MAX_RUN_CONFIGURATIONS = 128;
export const MAX_RUN_NAME_CHARS = 64;
export const MAX_COMPOUNDS = 32;
/** The members of one compound, and the compounds that a window debugs at once. */
export const MAX_COMPOUND_CONFIGURATIONS = 16;

// Every system limits what a process can be started with.
export const MAX_RUN_PATH_CHARS = 4096;
export const MAX_RUN_ARGS = 256;
export const MAX_RUN_ARG_CHARS = 8192;
export const MAX_RUN_ENV_KEYS = 256;
export const MAX_RUN_ENV_KEY_CHARS = 128;
export const MAX_RUN_ENV_VALUE_CHARS = 8192;

// A listing of scripts reads every manifest of a repository, and goes to the window whole.
export const MAX_NPM_MANIFEST_BYTES = 1024 * 1024;
export const MAX_NPM_PACKAGES = 512;
export const MAX_NPM_PACKAGE_NAME_CHARS = 214;
export const MAX_NPM_SCRIPTS_PER_PACKAGE = 512;
export const MAX_NPM_SCRIPT_NAME_CHARS = 128;
export const MAX_NPM_SCRIPT_PREVIEW_CHARS = 120;
export const MAX_NPM_WORKSPACE_PATTERNS = 256;
export const MAX_NPM_GLOB_DIRECTORY_ENTRIES = 2048;
