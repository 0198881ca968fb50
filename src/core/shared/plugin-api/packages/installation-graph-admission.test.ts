/*
 * Checks how a set of installed packages is judged together: which packages are blocked, and which
 * cycles are merely reported. Small helpers build entries with just the manifest members that a
 * case needs, and all entries start enabled, so a disabled one in the result has been blocked.
 */
import { expect, test } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { admitInstalledPluginSet, cycles } from './installation-graph-admission.ts';

function entry(id: string, members: object = {}) {
  return { id, enabled: true, manifest: { id, ...members } as PluginManifest };
}
/**
 * The package provides a service named after itself and requires another, so `needing('a', 'b')`
 * makes `a` depend on `b`.
 */
const needing = (id: string, name: string, optional = false) =>
  entry(id, { services: { provides: [{ name: id }], requires: [{ name, optional }] } });
const blockedIn = (entries: readonly { id: string; enabled: boolean }[]): string[] =>
  entries.filter(({ enabled }) => !enabled).map(({ id }) => id);

// Each pair is an edge from its first letter to its second. The edges begin at `b`, yet the ring
// is reported from `a`; `dd` is a node that leads to itself.
test('a cycle begins at its smallest node, wherever the walk began', () => {
  const edges = ['bc', 'ca', 'ab', 'dd'].map((pair) => ({ from: pair[0]!, to: pair[1]! }));
  expect(cycles(edges)).toEqual([['a', 'b', 'c'], ['d']]);
});

// `q` asks for `P` and still closes the ring with `p`, so the case of a service name doesn't
// matter. `user` needs a blocked package but is in no ring, and stays enabled. The step from `b`
// to `a` is optional, so that ring is deferred.
test('every forced cycle blocks its members and nobody else; one with an optional step is deferred', () => {
  const forced = [needing('p', 'q'), needing('q', 'P'), needing('x', 'y'), needing('y', 'x')];
  const { entries, deferredCycles } = admitInstalledPluginSet([
    ...forced,
    needing('a', 'b'),
    needing('b', 'a', true),
    needing('user', 'p'),
  ]);
  expect(blockedIn(entries)).toEqual(['p', 'q', 'x', 'y']);
  expect(entries[0]).toMatchObject({ runtime: 'blocked', error: expect.stringContaining('p, q') });
  expect(deferredCycles).toEqual([['package:a', 'package:b']]);
});

test('only a required coordinate that the product lacks blocks', () => {
  const target = (id: string, catalog: string, required: boolean) =>
    entry(id, { dependencies: { configTargets: [{ id: 'target', catalog, required }] } });
  const installed = [
    target('known', 'git@1', true),
    target('lacking', 'hg@1', true),
    target('optional', 'hg@1', false),
  ];
  expect(blockedIn(admitInstalledPluginSet(installed, ['git@1']).entries)).toEqual(['lacking']);
});

// Both packages belong to `ada`. When `b` asks for `a` from `ben`, the step back is missing and no
// ring forms.
test("another publisher's package meets no requirement for Markdown", () => {
  const drawing = (id: string, needs: string, publisher: string) =>
    entry(id, {
      publisher: 'ada',
      contributes: { markdownRequirements: [{ id: 'rule', provider: { publisher, id: needs }, ruleId: 'r' }] },
    });
  const cyclesWith = (publisher: string) =>
    admitInstalledPluginSet([drawing('a', 'b', 'ada'), drawing('b', 'a', publisher)]).deferredCycles;
  expect([cyclesWith('ada'), cyclesWith('ben')]).toEqual([[['package:a', 'package:b']], []]);
});
