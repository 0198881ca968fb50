/** The bounds of what agents and their tasks hand around. A text may hold a whole file or a tool's whole output. */
const MIB = 1024 * 1024;

export interface AiTaskGraphBounds {
  /** Levels below the root. */
  readonly maxDepth: number;
  readonly maxNodes: number;
  /** UTF-8 bytes of one text, or of one member's name. */
  readonly maxStringBytes: number;
  readonly maxArrayItems: number;
  readonly maxObjectFields: number;
}

export const AI_TASK_GRAPH_LIMITS: AiTaskGraphBounds = Object.freeze({
  maxDepth: 64,
  maxNodes: 100_000,
  maxStringBytes: 8 * MIB,
  maxArrayItems: 10_000,
  maxObjectFields: 1024,
});

/** Whole records on their way between processes, in UTF-8 bytes of their JSON text. */
export const AI_TASK_DTO_BUDGETS = Object.freeze({
  /** Context manifests and session events. Larger than a stored event, or a tool's output would be lost, not cut. */
  contextManifest: 8 * MIB,
  modelBinding: 64 * 1024,
  ideResult: 8 * MIB,
});

/** The largest event that a session stores, and the longest input that a person sends. */
export const AGENT_SESSION_EVENT_BYTES = 256 * 1024;

export const AGENT_ACTION_LIMITS = Object.freeze({
  graph: AI_TASK_GRAPH_LIMITS,
  routeRequirementBytes: 16 * 1024,
  /** The schema of the result's data is the bulk of it. */
  definitionBytes: 256 * 1024,
  /** Where no schema says how large a subject may be. */
  subjectBytes: MIB,
  invocationBytes: 2 * MIB,
  reportBytes: 2 * MIB,
  /** UTF-16 units of a title, a sentence or a link. */
  shortTextBytes: 4096,
});

export const MAX_EXECUTION_ASSOCIATIONS = 16;

export const AGENT_QUESTION_LIMITS = Object.freeze({
  /** UTF-16 units of a request's id. */
  identity: 256,
  questions: 16,
  options: 64,
  prompt: 8192,
  label: 1024,
  answerText: 16 * 1024,
  bytes: AGENT_SESSION_EVENT_BYTES / 2,
});

export const AI_CONTEXT_MANIFEST_LIMITS = Object.freeze({
  maxItems: 256,
  /** Also of the decisions on the elements of one reviewed file. */
  maxFacts: 256,
  maxBytes: AI_TASK_DTO_BUDGETS.contextManifest,
  maxTokens: 4_000_000,
  /** Of all items together. */
  maxDepth: 4096,
});

const KIB = 1024;

/** Assistants in files that a plugin's view edits. Sizes are UTF-8 bytes. */
export const EDITOR_AI_LIMITS = Object.freeze({
  edits: 1024,
  /** Of one edit's text, and of all of a list together. */
  editBytes: 1024 * KIB,
  selectionItems: 256,
  descriptionBytes: 16 * KIB,
  /** A selection with its document's schema, as the assistant gets it. */
  selectionBytes: 128 * KIB,
  elements: 1024,
  /** Each side of a review. */
  documentBytes: 1024 * KIB,
});

/** Between a session and its tool, and between a session and its plugin. */
export const AI_GATEWAY_SESSION_LIMITS = Object.freeze({
  /** One event as the tool sent it, one written command, or the texts that still stream in. */
  eventBytes: 8 * MIB,
  /** One page of a session's events. It holds several of the largest. */
  requestBytes: 2 * MIB,
  /** Requests of one session that wait for the person, or for the tool. */
  maxInFlight: 64,
});
