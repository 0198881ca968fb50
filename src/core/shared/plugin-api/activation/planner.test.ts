/*
 * Runs the planner on small catalogues and compares who is ordered, blocked, waiting or deferred.
 * The `plan` helper turns a short declaration per id into full entries that can all run, so the
 * outcomes depend on commands, services and events alone. Each run gets no live contracts and a
 * new selection journal, so no earlier choice plays a part.
 */
import { expect, test } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { PluginServiceSelectionJournal } from '../services/selection-journal.ts';
import { planPluginActivation } from './planner.ts';

interface Declares {
  readonly commands?: string[];
  readonly provides?: string[];
  readonly requires?: NonNullable<NonNullable<PluginManifest['services']>['requires']>;
  readonly builtin?: boolean;
  readonly eager?: boolean;
}

/**
 * Answers the planner's result with `ordered` reduced to ids.
 */
function plan(plugins: Record<string, Declares>) {
  const entries = Object.entries(plugins).map(([id, { commands = [], provides = [], requires = [], ...rest }]) => ({
    id,
    enabled: true,
    builtin: rest.builtin ?? false,
    runtime: 'worker',
    manifest: {
      id,
      name: id,
      version: '1.0.0',
      api: 3,
      main: 'main.js',
      activationEvents: rest.eager ? ['onStartup'] : [],
      services: { provides: provides.map((name) => ({ name, version: 1 })), requires },
      contributes: { commands: commands.map((command) => ({ id: command, title: command })) },
    },
  }));
  const { ordered, ...rest } = planPluginActivation(entries, new Map(), new PluginServiceSelectionJournal());
  return { ordered: ordered.map(({ id }) => id), ...rest };
}

test('providers come first, and only what has an eager event doesn’t wait', () => {
  const { ordered, deferred, dependencies } = plan({
    a: { requires: [{ name: 'notes' }, { name: 'absent', optional: true }], eager: true },
    b: { provides: ['notes'] },
  });
  // "a" sorts first but needs "b", so "b" is placed before it. The absent optional service neither
  // blocks "a" nor appears among its dependencies.
  expect([ordered, [...deferred], dependencies.get('a')]).toEqual([['b', 'a'], ['b'], ['b']]);
});

test('a builtin plugin keeps its command; the loser blocks its consumers and claims nothing', () => {
  // The builtin "z" claims first and takes "go". "a" then loses "go" and claims nothing, which
  // leaves "other" free for "c". "b" has lost its only provider of "notes".
  const { ordered, blocked } = plan({
    a: { commands: ['other', 'go'], provides: ['notes'] },
    b: { requires: [{ name: 'notes' }] },
    c: { commands: ['other'] },
    z: { commands: ['go'], builtin: true },
  });
  expect([ordered, [...blocked.keys()]]).toEqual([
    ['z', 'c'],
    ['a', 'b'],
  ]);
  expect(blocked.get('a')).toBe('Command go is already declared by plugin z');
});

test('a cycle blocks its members and whoever needs them', () => {
  // "c" needs the cycle without being part of it. It is blocked one round later, when its provider
  // no longer offers anything, and so comes last among the keys.
  const { ordered, blocked } = plan({
    a: { provides: ['one'], requires: [{ name: 'two' }] },
    b: { provides: ['two'], requires: [{ name: 'one' }] },
    c: { requires: [{ name: 'one' }] },
    d: {},
  });
  expect([ordered, [...blocked.keys()]]).toEqual([['d'], ['a', 'b', 'c']]);
});

test('a choice holds its consumer, and that one’s consumers', () => {
  // Two plugins provide "notes" and the user is to select, so "b" waits. "a" waits with the same
  // hold, which still names "b" as the consumer, while both candidates are ordered.
  const { ordered, awaiting } = plan({
    a: { requires: [{ name: 'summary' }] },
    b: { provides: ['summary'], requires: [{ name: 'notes', selection: 'user' }] },
    c: { provides: ['notes'] },
    d: { provides: ['notes'] },
  });
  expect(ordered).toEqual(['c', 'd']);
  expect(awaiting.get('a')?.selection).toMatchObject({
    consumerId: 'b',
    candidates: [{ pluginId: 'c' }, { pluginId: 'd' }],
  });
});
