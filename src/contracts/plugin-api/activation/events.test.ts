/*
 * Checks how activation events are parsed, how their globs match and contain one another, and
 * which catalogue progress messages pass. For the globs, plain matching over a full set of short
 * paths is the reference, and both the remembering matcher and the subset proof must agree with
 * it.
 */
import { expect, test } from 'vitest';
import { isPluginCatalogueProgress } from './catalogue-progress.ts';
import { parsePluginActivationEvent } from './events.ts';
import { pluginActivationGlobSubset } from './glob-subset.ts';
import { pluginActivationGlobMatcher, pluginActivationGlobMatches } from './glob.ts';

// A refused event parses to null, so its target reads as undefined, while a kind without a target
// gives an empty string. The name "constructor" is one that every plain object inherits, so a
// lookup by property would take it for a kind.
test.each([
  ['onFileType:Tar.GZ', 'tar.gz'],
  ['onService:Acme.Spell', 'acme.spell'],
  ['onCommand:a:b', 'a:b'],
  ['onMarkdownDocument', ''],
  ['onMarkdownDocument:', undefined],
  ['onCommand', undefined],
  ['onWorkspaceContains:../a', undefined],
  ['constructor:a', undefined],
])('%s has the target %j', (event, target) => expect(parsePluginActivationEvent(event)?.target).toBe(target));

test('a glob lies inside another exactly when no short path tells them apart', () => {
  const globs = ['a', '?', '*', '**', 'a*', '*a', '?*', 'a/*', 'a/**', '**/a', '*/a', 'a/**/a', '*a*'];
  const paths = [''];
  // The list grows while the loop walks it, which yields every string of "a", "b" and "/" up to
  // six characters: 1 + 3 + 9 + 27 + 81 + 243 + 729 = 1093 paths. No glob names "b", so it stands
  // for all other characters.
  for (const path of paths) if (path.length < 6) paths.push(`${path}a`, `${path}b`, `${path}/`);
  const matched = new Map(
    globs.map((glob) => [glob, new Set(paths.filter((path) => pluginActivationGlobMatches(path, glob)))]),
  );
  for (const [trigger, inner] of matched) {
    expect(new Set(paths.filter(pluginActivationGlobMatcher(trigger)))).toEqual(inner);
    for (const [scope, outer] of matched) {
      expect(pluginActivationGlobSubset(trigger, scope), `${trigger} in ${scope}`).toBe(
        inner.isSubsetOf(outer) ? 'subset' : 'wider',
      );
    }
  }
});

test('a pair of globs with too many states is given up', () => {
  // After the star, each "a" may be the one that the 40 question marks follow. The set of
  // positions thus records where "a" stood among the latest characters, and such sets double with
  // each question mark, far beyond the 4096 allowed.
  const glob = `*a${'?'.repeat(40)}`;
  expect(pluginActivationGlobSubset(glob, glob)).toBe('unprovable');
});

test('the progress of a catalogue is bounded in bytes', () => {
  const panel = { id: 'notes', title: { en: 'Notes' }, icon: 'play' };
  const progress = (entry: object, sequence = 1) =>
    isPluginCatalogueProgress({
      requestId: crypto.randomUUID(),
      sequence,
      entry: { id: 'a', name: 'A', panels: [panel], ...entry },
    });
  expect([progress({}), progress({ name: 'a'.repeat(600_000) })]).toEqual([true, true]);
  expect([progress({}, 0), progress({ panels: [panel, panel] }), progress({ name: 'ж'.repeat(600_000) })]).toEqual([
    false,
    false,
    false,
  ]);
});
