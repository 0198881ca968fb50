/*
 * Checks three kinds of stored records: context manifests of both versions, model bindings and old
 * verification reports. Each test first shows that a sound record passes, then spreads a small
 * change over it that breaks a rule between members, while the form mostly stays valid. The
 * manifest fixtures depend on each other: the budget counts exactly the one item, and the facts
 * name that item and one that was left out.
 */
import { expect, test } from 'vitest';
import { legacyVerificationReportShape } from './ledger/attempts.ts';
import { contextManifestV1Shape, contextManifestV2Shape } from './contexts.ts';
import { AI_RUNTIME_SELECTED_MODEL_ID, validateModelBindingShape } from './model-bindings.ts';

const digest = `sha256:${'a'.repeat(64)}`;
const createdAt = '2026-01-01T00:00:00Z';

test('an old manifest adds up', () => {
  const item = { source: { kind: 'file', reference: 'a.ts' }, revision: null, digest: null, bytes: 5, tokens: 2 };
  const budget = { maxItems: 1, maxBytes: 9, maxTokens: 9, usedBytes: 5, usedTokens: 2 };
  const manifest = { schemaVersion: 1, attemptId: 'a', digest, createdAt, items: [item], budget };
  expect(contextManifestV1Shape(manifest)).toBe(true);
  // In turn: a sum that isn't 5, 5 bytes above a maximum of 4, one item where none is allowed, and
  // a token sum that isn't 2.
  for (const changed of [{ usedBytes: 6 }, { maxBytes: 4 }, { maxItems: 0 }, { usedTokens: 1 }]) {
    expect(contextManifestV1Shape({ ...manifest, budget: { ...budget, ...changed } })).toBe(false);
  }
});

const source = { kind: 'file', reference: 'a.ts' };
const sized = { revision: 'r', digest, bytes: 5, tokens: 2, depth: 1, truncated: false, originalBytes: null };
const workspace = { id: 'w', revision: '1' };
const item = { source, provenance: { reference: 'a.ts', workspace }, ...sized };
const included = { source, decision: 'included', availability: 'available', reasonCode: null, ...sized };
/**
 * Starts from the included fact and clears everything that only an available source can have:
 * revision, digest, tokens, bytes and depth.
 */
const missing = {
  ...included,
  source: { kind: 'file', reference: 'b.ts' },
  decision: 'excluded',
  availability: 'unavailable',
  revision: null,
  digest: null,
  tokens: null,
  bytes: 0,
  depth: 0,
};
/**
 * The used values are those of the single item: 5 bytes, 2 tokens, depth 1. A test that changes
 * the items must change these too, or the budget alone would cause the refusal.
 */
const budget = {
  maxItems: 4,
  maxBytes: 99,
  maxTokens: 99,
  maxDepth: 9,
  usedItems: 1,
  usedBytes: 5,
  usedTokens: 2,
  usedDepth: 1,
};
const manifest = {
  schemaVersion: 2,
  attemptId: 'a',
  digest,
  createdAt,
  workspaceId: 'w',
  workspaceRevision: '1',
  items: [item],
  facts: [included, missing],
  budget,
};

test('a manifest accounts for each piece of context, handed over or not', () => {
  expect(contextManifestV2Shape(manifest)).toBe(true);
  // Fits two copies of the item, so what remains wrong in the first case is that two items stand
  // against one included fact.
  const doubled = { ...budget, usedItems: 2, usedBytes: 10, usedTokens: 4, usedDepth: 2 };
  // The other cases: an item without its fact, an unavailable source marked as included, bytes for
  // an unavailable one, an available one without a digest, provenance that names another reference
  // or workspace revision, an original size without truncation, and a depth sum of 2 instead of 1.
  for (const changed of [
    { items: [item, item], budget: doubled },
    { facts: [missing] },
    { facts: [included, { ...missing, decision: 'included' }] },
    { facts: [included, { ...missing, bytes: 1 }] },
    { facts: [included, { ...included, source: missing.source, decision: 'excluded', digest: null }] },
    { items: [{ ...item, provenance: { reference: 'b.ts', workspace: null } }] },
    { items: [{ ...item, provenance: { reference: 'a.ts', workspace: { id: 'w', revision: '2' } } }] },
    { items: [{ ...item, originalBytes: 9 }] },
    { budget: { ...budget, usedDepth: 2 } },
  ]) {
    // The change is passed as the message, so a failure shows which case was accepted.
    expect(contextManifestV2Shape({ ...manifest, ...changed }), JSON.stringify(changed)).toBe(false);
  }
});

const candidate = (modelId: string, decision = 'rejected') => ({ providerId: 'p', modelId, decision });
/**
 * The candidates stand in order, "a" before "b", and exactly one is selected; the cases below
 * break either rule.
 */
const policy = {
  candidateFacts: [candidate('a'), candidate('b', 'selected')],
  requiredCapabilities: ['text'],
  reasonCode: 'default',
  userOverride: null,
  fallbackFromReasonCode: null,
};
const binding = {
  schemaVersion: 2,
  providerId: 'p',
  modelId: 'b',
  intent: 'structured-session',
  capabilities: ['images', 'text'],
  costTier: 'low',
  policy,
};
const modelId = AI_RUNTIME_SELECTED_MODEL_ID;
/**
 * Here the tool picks the model itself, so the binding states no capabilities, requires none and
 * has an unknown cost tier.
 */
const left = {
  ...binding,
  modelId,
  intent: 'native-session',
  capabilities: [],
  costTier: 'unknown',
  policy: {
    ...policy,
    candidateFacts: [candidate(modelId, 'selected')],
    requiredCapabilities: [],
    reasonCode: 'runtime_selected',
  },
};

test('a binding names the one model that was selected, or leaves it to the tool and claims nothing', () => {
  expect([binding, left, { schemaVersion: 1, providerId: 'p', modelId: 'b' }].every(validateModelBindingShape)).toBe(
    true,
  );
  // In turn: unsorted capabilities, a required capability that is lacking, a model that was
  // rejected, two selected models, candidates out of order, then a runtime-selected binding that
  // claims a capability or has the wrong intent, and a version 1 record with the runtime-selected
  // id.
  for (const bad of [
    { ...binding, capabilities: ['text', 'images'] },
    { ...binding, capabilities: ['images'] },
    { ...binding, modelId: 'a' },
    { ...binding, policy: { ...policy, candidateFacts: [candidate('a', 'selected'), candidate('b', 'selected')] } },
    { ...binding, policy: { ...policy, candidateFacts: [candidate('b', 'selected'), candidate('a')] } },
    { ...left, capabilities: ['text'] },
    { ...left, intent: 'structured-session' },
    { schemaVersion: 1, providerId: 'p', modelId },
  ]) {
    expect(validateModelBindingShape(bad), JSON.stringify(bad)).toBe(false);
  }
});

test('an old report says why a check did not run', () => {
  const report = (reason: string | null) => ({
    schemaVersion: 1,
    id: 'r',
    taskId: 't',
    attemptId: 'a',
    observedAt: createdAt,
    summary: { outcome: 'passed', reason: null },
    checks: [{ id: 'lint', outcome: 'skipped', reason }],
  });
  // A skipped check needs a reason with some text; an empty one counts as little as null.
  expect(['no linter', '', null].map((reason) => legacyVerificationReportShape(report(reason)))).toEqual([
    true,
    false,
    false,
  ]);
});
