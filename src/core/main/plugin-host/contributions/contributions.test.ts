/*
 * Checks which contribution points a registry accepts, which payloads count as plain data, and
 * what remains of a manifest once its faulty rows are taken out. Each registry test builds its own
 * registry, so no declaration carries over.
 */
import { expect, test, vi } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { PAYLOAD_WALK } from './limits.ts';
import { payloadDataIssue } from './payloads.ts';
import { publishAdmittedContributions } from './publication.ts';
import { PluginContributionRegistry } from './registry.ts';

const POINT = { id: 'notes.tags', owner: 'notes', schema: { type: 'boolean' }, manifestKey: 'tags' };

test.each([
  [{ id: 'notesx.tags' }, 'foreign_namespace'],
  [{ more: 1 }, 'id'],
  [{ manifestKey: 'Tags' }, 'id'],
  [{ owner: '' }, 'owner'],
  [{ schema: {} }, 'schema'],
  [{}, 'duplicate'],
])('a point with %j is refused: %s', (change, code) => {
  // The sound point is declared first, so the empty change repeats it and is a duplicate. Other
  // rows keep its id too, yet get their own code: those faults are found before the duplicate.
  const registry = new PluginContributionRegistry();
  expect(registry.declare(POINT, 'notes').ok).toBe(true);
  expect(registry.declare({ ...POINT, ...change }, 'notes')).toMatchObject({ code: `contribution_point_${code}` });
});

/**
 * Gives depth + 1 arrays around the number: nested(0) is [1] and nested(2) is [[[1]]].
 */
const nested = (depth: number): unknown[] => (depth === 0 ? [1] : [nested(depth - 1)]);

// The object around nested(depth - 1) makes depth + 1 containers and passes. nested(depth + 1)
// makes depth + 2 and is refused.
test.each([
  [{ a: undefined, b: nested(PAYLOAD_WALK.depth - 1) }, null],
  [nested(PAYLOAD_WALK.depth + 1), 'a payload is deeper than the manifest ceiling'],
  [[NaN], 'a payload number is not finite'],
  [Object.assign([], { name: 1 }), 'an array carries a non-index or accessor property'],
  [{ at: new Date(0) }, 'an object has a foreign prototype'],
  [Object.defineProperty({}, 'a', { get: () => 1 }), 'an object carries a symbol or accessor property'],
])('payload %#', (payload, issue) => {
  expect(payloadDataIssue(payload)).toBe(issue);
});

test('the published manifest keeps the admitted rows, and each fault is told once', () => {
  const registry = new PluginContributionRegistry();
  registry.declare(POINT, 'notes');
  const report = { degraded: vi.fn(), refused: vi.fn() };
  const publish = (contributes: object) => {
    const manifest = { contributes } as PluginManifest;
    const published = publishAdmittedContributions(registry, 'other', manifest, report);
    return published === manifest ? 'the same' : published.contributes;
  };
  // All five go through one registry and one report in this order, and the third repeats the
  // second's fault on purpose.
  const published = [{ tags: [true] }, { tags: [true, 1] }, { tags: [true, 1] }, { tags: 1 }, {}].map(publish);
  expect(published).toEqual(['the same', { tags: [true] }, { tags: [true] }, { tags: [] }, 'the same']);
  // Three faulty manifests give two calls, because the repeated fault isn't told again.
  expect([report.degraded.mock.calls.length, report.refused.mock.calls.length]).toEqual([1, 1]);
  expect(registry.admissionOf('other')).toBeNull();
});
