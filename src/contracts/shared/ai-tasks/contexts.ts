/** What an agent was given to read, within which budget, and what was left out. */
import { isBoolean } from '../records/members.ts';
import { listOf, nullable, oneOf, optional, shape, text, wholeNumber, type Tested } from '../records/shapes.ts';
import { AI_CONTEXT_MANIFEST_LIMITS as LIMITS } from './limits.ts';
import { isAgentToken, isAgentWord, isAiTimestamp, isSha256Digest, isShortText } from './values.ts';

const isCount = wholeNumber();
const isSource = shape({ kind: isAgentWord, reference: isShortText });

/**
 * Kept apart from the shape, because CONTEXT_MANIFEST_MEMBERS reads its keys: a member added here
 * appears there as well. Items of this version have no depth, and may lack provenance and the
 * truncation members.
 */
const ITEM_V1 = {
  source: isSource,
  provenance: optional(shape({ reference: isShortText })),
  revision: nullable(isShortText),
  digest: nullable(isSha256Digest),
  bytes: isCount,
  tokens: isCount,
  truncated: optional(isBoolean),
  originalBytes: optional(nullable(isCount)),
};

/**
 * The maxima in this budget are only counts, not held to LIMITS as in version 2; just the number
 * of items is. There is no usedItems either, so contextManifestV1Shape compares the list's length
 * with maxItems directly.
 */
const hasFormV1 = shape({
  schemaVersion: oneOf(1),
  attemptId: isAgentToken,
  digest: isSha256Digest,
  createdAt: isAiTimestamp,
  items: listOf(shape(ITEM_V1), 0, LIMITS.maxItems),
  budget: shape({
    maxItems: isCount,
    maxBytes: isCount,
    maxTokens: isCount,
    usedBytes: isCount,
    usedTokens: isCount,
  }),
});
export type ContextManifestV1 = Tested<typeof hasFormV1>;

/**
 * What was optional or nullable in version 1 is mostly required here. Only the workspace and the
 * original size may be null, and isTakenFrom and isFactSound say when.
 */
const ITEM_V2 = {
  source: isSource,
  provenance: shape({ reference: isShortText, workspace: nullable(shape({ id: isShortText, revision: isShortText })) }),
  revision: isShortText,
  digest: isSha256Digest,
  bytes: isCount,
  tokens: isCount,
  depth: isCount,
  truncated: isBoolean,
  originalBytes: nullable(isCount),
};
/**
 * One fact per source that was considered, included or not. The form leaves many members nullable,
 * and isFactSound ties them to the availability.
 */
const FACT_V2 = {
  source: isSource,
  decision: oneOf('included', 'excluded'),
  availability: oneOf('available', 'unavailable'),
  /** Why it was left out. */
  reasonCode: nullable(isAgentToken),
  revision: nullable(isShortText),
  digest: nullable(isSha256Digest),
  /** Null where nothing was there to count. */
  tokens: nullable(isCount),
  bytes: isCount,
  depth: isCount,
  truncated: isBoolean,
  originalBytes: nullable(isCount),
};

/**
 * The maxima are bounded by LIMITS and contextManifestV2Shape holds each used value to its
 * maximum, so a valid manifest stays within LIMITS although the used values are plain counts here.
 */
const hasFormV2 = shape({
  schemaVersion: oneOf(2),
  attemptId: isAgentToken,
  digest: isSha256Digest,
  createdAt: isAiTimestamp,
  workspaceId: text(1, 1024),
  workspaceRevision: isShortText,
  items: listOf(shape(ITEM_V2), 0, LIMITS.maxItems),
  facts: listOf(shape(FACT_V2), 0, LIMITS.maxFacts),
  budget: shape({
    maxItems: wholeNumber(0, LIMITS.maxItems),
    maxBytes: wholeNumber(0, LIMITS.maxBytes),
    maxTokens: wholeNumber(0, LIMITS.maxTokens),
    maxDepth: wholeNumber(0, LIMITS.maxDepth),
    usedItems: isCount,
    usedBytes: isCount,
    usedTokens: isCount,
    usedDepth: isCount,
  }),
});
export type ContextManifestV2 = Tested<typeof hasFormV2>;
export type ContextManifest = ContextManifestV1 | ContextManifestV2;

/** The members of an item and of a fact by the manifest's version. The first version had no facts. */
export const CONTEXT_MANIFEST_MEMBERS: Readonly<
  Record<1 | 2, { readonly item: readonly string[]; readonly fact: readonly string[] }>
> = Object.freeze({
  1: { item: Object.keys(ITEM_V1), fact: [] },
  2: { item: Object.keys(ITEM_V2), fact: Object.keys(FACT_V2) },
});

/**
 * Depth is optional so that sum() takes the items of both versions.
 */
type Sized = { readonly bytes: number; readonly tokens: number; readonly depth?: number };

/**
 * A missing member counts as 0, and an empty list sums to 0, so a manifest without items must
 * state 0 as used.
 */
function sum(items: readonly Sized[], member: keyof Sized): number {
  return items.reduce((total, item) => total + (item[member] ?? 0), 0);
}

/**
 * The stated use must equal the items' sum and not merely cover it: with one item of 5 bytes,
 * usedBytes 6 is refused even if maxBytes is 9.
 */
export function contextManifestV1Shape(value: unknown): value is ContextManifestV1 {
  if (!hasFormV1(value)) return false;
  const { items, budget } = value;
  return (
    items.length <= budget.maxItems &&
    sum(items, 'bytes') === budget.usedBytes &&
    budget.usedBytes <= budget.maxBytes &&
    sum(items, 'tokens') === budget.usedTokens &&
    budget.usedTokens <= budget.maxTokens
  );
}

/** One piece of context, wherever it was cut. */
export function contextItemKey({ source }: { readonly source: Tested<typeof isSource> }): string {
  // The NUL between the parts keeps pairs apart that would run together without it, such as "ab"
  // with "c" and "a" with "bc".
  return `${source.kind}\0${source.reference}`;
}

export function contextManifestV2Shape(value: unknown): value is ContextManifestV2 {
  if (!hasFormV2(value)) return false;
  const { items, facts, budget } = value;
  const included = facts.filter(({ decision }) => decision === 'included');
  // Sorting both key lists compares them whatever their order, and repeats count: a source handed
  // over twice needs two included facts. The lengths must be compared first, because every() looks
  // only at the included facts and would overlook further items.
  const handed = items.map(contextItemKey).sort();
  // usedDepth is a sum like the others, not the deepest level: two items of depth 1 use 2.
  return (
    included.length === items.length &&
    included
      .map(contextItemKey)
      .sort()
      .every((key, index) => key === handed[index]) &&
    items.every((item) => isTakenFrom(value, item)) &&
    facts.every(isFactSound) &&
    budget.usedItems === items.length &&
    budget.usedItems <= budget.maxItems &&
    sum(items, 'bytes') === budget.usedBytes &&
    budget.usedBytes <= budget.maxBytes &&
    sum(items, 'tokens') === budget.usedTokens &&
    budget.usedTokens <= budget.maxTokens &&
    sum(items, 'depth') === budget.usedDepth &&
    budget.usedDepth <= budget.maxDepth
  );
}

/**
 * An item must name the same reference in its source and its provenance. If it names a workspace,
 * that is the manifest's own at the same revision. An original size is allowed only for an item
 * that was cut.
 */
function isTakenFrom(manifest: ContextManifestV2, item: ContextManifestV2['items'][number]): boolean {
  const { reference, workspace } = item.provenance;
  return (
    reference === item.source.reference &&
    (workspace === null ||
      (workspace.id === manifest.workspaceId && workspace.revision === manifest.workspaceRevision)) &&
    (item.truncated || item.originalBytes === null)
  );
}

function isFactSound(fact: ContextManifestV2['facts'][number]): boolean {
  if (!fact.truncated && fact.originalBytes !== null) return false;
  // Applies to excluded facts too: what could be read but was left out still states its revision
  // and digest. Its tokens may be null.
  if (fact.availability === 'available') return fact.revision !== null && fact.digest !== null;
  // An unavailable source can't have been handed over, and there was nothing to measure, so every
  // measure is null or 0.
  return (
    fact.decision === 'excluded' &&
    fact.revision === null &&
    fact.digest === null &&
    fact.tokens === null &&
    fact.bytes === 0 &&
    fact.depth === 0 &&
    !fact.truncated
  );
}

/**
 * The two forms exclude each other by schemaVersion, so the order of the tests doesn't change the
 * answer.
 */
export function isContextManifest(value: unknown): value is ContextManifest {
  return contextManifestV2Shape(value) || contextManifestV1Shape(value);
}
