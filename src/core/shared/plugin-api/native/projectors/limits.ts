import { MAX_PLUGIN_UTILITY_TASK_BYTES } from '#contracts/plugin-api/utility/protocol.ts';
import { KIB } from './descriptor.ts';

/** With the start of a process on a busy machine. */
export const PLUGIN_NATIVE_PROJECTOR_DEADLINE_MS = 15_000;

/** Stands for a text that is kept nowhere. */
export const PLUGIN_NATIVE_REDACTED = '[redacted]';

/** The largest result, with all its sets, fits one reply. */
export const PLUGIN_NATIVE_PROJECTOR_LIMITS = Object.freeze({
  inputBytes: MAX_PLUGIN_UTILITY_TASK_BYTES,
  lines: 100_000,
  outputBytes: 8192 * KIB,
  sets: 8,
  setBytes: 256 * KIB,
  setLeaves: 4096,
  textChars: 64 * KIB,
  pathSegments: 16,
  listItems: 10_000,
  entities: 1024,
  truncations: 16,
  /** Of a projector's own tree. */
  nodes: 1024,
  depth: 16,
  /** The most that one copy may allow itself. */
  copyNodes: 1_000_000,
  copyDepth: 64,
});
