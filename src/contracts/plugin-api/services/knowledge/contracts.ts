/** The two services by which a project's knowledge provider answers the IDE. */
import { validateAgentActionGraph } from '../../../shared/ai-tasks/graph.ts';
import { compileBuiltinServiceAsset } from '../builtin/contract.ts';

/**
 * Used twice, as the request limit in the contract and as the limit in isSymbolKnowledgeQuery, so
 * that the two stay equal.
 */
const QUERY_BYTES = 32_768;
const MAX_CITATIONS = 16;

/**
 * Refers to an entry under "definitions" of the asset in which it is used, not to a shared one.
 */
const named = (name: string) => ({ type: 'definition', name });
/**
 * Counts bytes, not characters: words(2048) takes 1024 Cyrillic letters of 2 bytes each.
 */
const words = (maxUtf8Bytes: number) => ({ type: 'string', nonBlank: true, maxUtf8Bytes });
const prose = { type: 'string', maxUtf8Bytes: 8192 };
/**
 * Minimum and maximum are the same, so 1 is the only value that passes.
 */
const version = { type: 'integer', minimum: 1, maximum: 1 };
/**
 * Shared by both services, yet each gets its own kind of citation, as the name is looked up in its
 * own definitions.
 */
const citations = { type: 'array', maxItems: MAX_CITATIONS, items: named('citation') };
/**
 * A tuple of one item: the operations here take a single argument, as knowledgeArgs also demands.
 */
const request = (name: string) => ({ type: 'tuple', items: [named(name)] });

/** A record with no other members. All are required but those named as optional. */
function closed(properties: Readonly<Record<string, object>>, ...optional: readonly string[]) {
  // Derived from the properties, so a new one is required unless its name is passed as optional.
  // For the citation of a symbol, "value" is the one left out.
  const required = Object.keys(properties).filter((name) => !optional.includes(name));
  return { type: 'object', properties, required, additional: false };
}

/**
 * The two byte limits are defaults for all operations of the service. An operation with "limits"
 * of its own replaces them, as "recall" does.
 */
function header(name: string, requestBytes: number, responseBytes: number) {
  return {
    schemaVersion: 1,
    profile: 'builtin-v3',
    name,
    providerVersion: 1,
    consumerVersion: 1,
    compatibility: { from: 1, to: 1 },
    operationDefaults: {
      events: [],
      cancellation: { mode: 'none' },
      timeoutMs: 30_000,
      limits: { requestBytes, responseBytes },
    },
  };
}

/** Below the project's folder, with "/" between its parts. */
const FILE_PATTERN = String.raw`^(?!/)(?!.*(?:^|/)\.{1,2}(?:/|$))(?!.*//)[^\\:\u0000-\u001f\u007f]+$`;

/** Which decisions, owners and reviews concern a symbol. */
export const SYMBOL_KNOWLEDGE_ASSET = compileBuiltinServiceAsset({
  ...header('symbol-knowledge', QUERY_BYTES, 65_536),
  requiredApiMethods: ['lookup'],
  definitions: {
    query: closed({
      schemaVersion: version,
      projectId: words(8192),
      file: { ...words(8192), pattern: FILE_PATTERN, patternFlags: 'u' },
      symbol: words(512),
    }),
    citation: closed(
      {
        id: words(512),
        revision: words(512),
        title: prose,
        text: prose,
        kind: { type: 'string', enum: ['decision', 'owner', 'review'] },
        value: { type: 'number', minimum: 0, maximum: 100 },
      },
      'value',
    ),
  },
  operations: { lookup: { request: request('query'), response: citations } },
});

/** Which earlier debugging ended in the same failure. "capture" adds one that was brought to its end. */
export const DEBUG_KNOWLEDGE_ASSET = compileBuiltinServiceAsset({
  ...header('knowledge', 40_960, 32_768),
  requiredApiMethods: ['capture', 'recall'],
  definitions: {
    identity: words(256),
    text: prose,
    signature: words(2048),
    version,
    draft: closed({
      schemaVersion: named('version'),
      projectId: named('identity'),
      signature: named('signature'),
      symptom: named('text'),
      cause: named('text'),
      fix: named('text'),
      taskId: named('identity'),
    }),
    query: closed({
      schemaVersion: named('version'),
      projectId: named('identity'),
      signature: named('signature'),
    }),
    citation: closed({
      id: named('identity'),
      revision: named('identity'),
      title: named('text'),
      cause: named('text'),
      fix: named('text'),
    }),
  },
  operations: {
    capture: { request: request('draft'), response: named('citation') },
    recall: {
      request: request('query'),
      response: citations,
      limits: { requestBytes: 4096, responseBytes: 65_536 },
    },
  },
});

export const SYMBOL_KNOWLEDGE_CONTRACT = SYMBOL_KNOWLEDGE_ASSET.contract;
export const DEBUG_KNOWLEDGE_CONTRACT = DEBUG_KNOWLEDGE_ASSET.contract;

/**
 * Written by hand beside the "query" definition above. Nothing ties the two together, so a change
 * to one has to be made in the other, or the guard below vouches for the wrong type.
 */
export interface SymbolKnowledgeQuery {
  readonly schemaVersion: 1;
  readonly projectId: string;
  /**
   * Narrower than its type: FILE_PATTERN takes "src/a.ts" and ".github/a..b" but refuses "/a",
   * "../a", "a//b", "C:/a" and any backslash or control character.
   */
  readonly file: string;
  readonly symbol: string;
}

/**
 * The check with the byte limit runs before the schema. The value is wrapped in an array because
 * validateRequest takes the list of arguments, not the argument.
 */
export function isSymbolKnowledgeQuery(value: unknown): value is SymbolKnowledgeQuery {
  return (
    validateAgentActionGraph(value, QUERY_BYTES) &&
    SYMBOL_KNOWLEDGE_CONTRACT.operations['lookup']!.validateRequest([value])
  );
}

/** What a provider answers to a "lookup". */
export interface SymbolCitation {
  /**
   * These members repeat the "citation" definition of the symbol service, and "kind" its enum, so
   * they too have to change together.
   */
  readonly id: string;
  readonly revision: string;
  readonly title: string;
  readonly text: string;
  readonly kind: 'decision' | 'owner' | 'review';
  /** From 0 to 100. */
  readonly value?: number;
}

/** Whether a window's call may be passed on to the project's provider. */
export function knowledgeArgs(service: string, operation: string, args: unknown): boolean {
  // Exactly one argument: a valid query followed by a second value is refused, not cut short.
  if (!Array.isArray(args) || args.length !== 1) return false;
  // From here each service is held to its own operations, so "recall" on "symbol-knowledge" is
  // false even with a fitting query. An unknown service is false as well. The comparison of the
  // operation's name also ensures that the contract has the operation looked up below.
  if (service === 'symbol-knowledge') return operation === 'lookup' && isSymbolKnowledgeQuery(args[0]);
  return (
    service === 'knowledge' &&
    (operation === 'capture' || operation === 'recall') &&
    DEBUG_KNOWLEDGE_CONTRACT.operations[operation]!.validateRequest(args)
  );
}
