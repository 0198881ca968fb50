/** More than a manifest can declare tools, so that pins of earlier versions leave room. */
export const TOOL_RELINKS_PER_INSTALLATION = 64;
/** The largest programs are a few hundred MiB; the file is hashed whole. */
export const EXTERNAL_TOOL_MAX_BYTES = 1024 * 1024 * 1024;
/** A program that starts a virtual machine needs seconds to name its version. */
export const VERSION_PROBE_TIMEOUT_MS = 10_000;
