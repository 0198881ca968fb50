/** The bounds of a task ledger: the one document of a plugin's agent tasks in one project. */
import type { AiTaskGraphBounds } from '../limits.ts';

const MIB = 1024 * 1024;

export const TASK_LEDGER_LIMITS = Object.freeze({
  /** Of the text with its last line feed. Every change writes it whole, and it crosses to the plugin as one text. */
  fileBytes: 16 * MIB,
  /** Also workstreams, and the tasks of one workstream. */
  tasks: 1000,
  contextsPerTask: 64,
  graph: Object.freeze({
    maxDepth: 64,
    maxNodes: 1_000_000,
    maxStringBytes: 8 * MIB,
    maxArrayItems: 10_000,
    maxObjectFields: 1024,
  } satisfies AiTaskGraphBounds),
});

/** One ledger's text on its way to or from a plugin: UTF-16 units, and UTF-8 bytes. */
export const AGENT_LEDGER_WIRE_MAX_CHARS = TASK_LEDGER_LIMITS.fileBytes;

/** Of a whole ledger: those of the latest commits. */
export const MAX_COMMIT_ATTRIBUTIONS = 200;

/** Together they stay below what a session record may add to its ledger. */
export const AGENT_PROMPT_QUEUE_LIMITS = Object.freeze({
  entries: 32,
  textBytes: 64 * 1024,
  totalTextBytes: 128 * 1024,
  graphBytes: 192 * 1024,
  attachments: 16,
});

export const SESSION_RECORD_LIMITS = Object.freeze({
  /** Also of the models and efforts that a session knows. */
  models: 64,
  efforts: 16,
  imageMediaTypes: 16,
  /** Open and answered ones that the record keeps. */
  requests: 256,
  transcriptSegments: 256,
});
