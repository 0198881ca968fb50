/** These bound the file tests and version probes of one discovery, whatever a machine has installed. */
export const MAX_PATH_ENTRIES = 256;
export const MAX_PATH_CANDIDATES = 8;
export const MAX_VERSION_MANAGER_CANDIDATES = 8;
export const MAX_VERSION_DIRECTORIES = 8;
export const MAX_PROJECT_VENV_SUBDIRECTORIES = 64;
export const MAX_RUN_TOOLCHAIN_CANDIDATES = 8;
/** A cold Java or .NET on a busy machine takes seconds to tell its version. */
export const VERSION_PROBE_TIMEOUT_MS = 10_000;
/** The version stands in the first lines. */
export const MAX_VERSION_OUTPUT_CHARS = 4096;
/** A "pyvenv.cfg" or a Java's "release" has a handful of lines. */
export const MAX_VERSION_FILE_BYTES = 16 * 1024;

/** Far above any file written by hand, with room for a certificate as a value. */
export const MAX_DOTENV_FILE_BYTES = 256 * 1024;
export const MAX_DOTENV_LINES = 4096;
export const MAX_DOTENV_KEYS = 1024;
export const MAX_DOTENV_KEY_CHARS = 256;
export const MAX_DOTENV_KEY_BYTES = 256;
export const MAX_DOTENV_VALUE_CHARS = 32 * 1024;
export const MAX_DOTENV_VALUE_BYTES = 64 * 1024;
/** macOS starts no program with more. */
export const MAX_TOTAL_ENV_BYTES = 1024 * 1024;

/** Python makes a virtual environment in several steps, and fills it for some seconds. */
export const VENV_SETTLE_MS = 2000;
