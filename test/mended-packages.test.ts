/*
 * Bundles CodeMirror's state and language packages through the `mendPackages` plugin and checks
 * how the result behaves, not the installed files as they are. Both tests take their classes and
 * functions from `editorParts`, so every value they hand to the editor's code must come from there
 * too. The first compares range sets across a change of the document, the second looks for the
 * partner of a bracket at different distances.
 */
import type * as EditorLanguage from '@codemirror/language';
import type * as EditorState from '@codemirror/state';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { mendPackages } from '../bin/mended-packages.mjs';

/** The editor's parts as the window has them. */
async function editorParts(): Promise<typeof EditorState & typeof EditorLanguage> {
  // One entry exports both packages, so the language part works with the very state classes that
  // the test gets. Two separate bundles would each carry their own copy of them.
  const { outputFiles } = await build({
    stdin: {
      contents: `export * from '@codemirror/state'; export * from '@codemirror/language'`,
      resolveDir: import.meta.dirname,
    },
    bundle: true,
    write: false,
    format: 'esm',
    plugins: [mendPackages()],
  });
  // As a data address the bundle can be imported without being written anywhere. Base64 spares
  // escaping the script's own characters.
  const address = `data:text/javascript;base64,${Buffer.from(outputFiles[0]!.contents).toString('base64')}`;
  return (await import(/* @vite-ignore */ address)) as typeof EditorState & typeof EditorLanguage;
}

test('after a deletion only what differs is drawn anew', async () => {
  const state = await editorParts();
  const word = new (class extends state.RangeValue {})();
  const words = (...places: readonly (readonly [number, number])[]): EditorState.RangeSet<EditorState.RangeValue> =>
    state.RangeSet.of(places.map(([from, to]) => word.range(from, to)));
  // Collects the places that the comparison reports as different. An empty list means that the old
  // ranges, moved along with the change, are just those in `after`.
  const drawn = (after: EditorState.RangeSet<EditorState.RangeValue>, changes: EditorState.ChangeSet): number[] => {
    const places: number[] = [];
    state.RangeSet.compare([words([0, 4], [5, 9], [10, 14])], [after], changes, {
      compareRange: (from) => void places.push(from),
      comparePoint: (from) => void places.push(from),
      boundChange: (place) => void places.push(place),
    });
    return places;
  };
  // Without the first of 20 characters, the words at 0–4, 5–9 and 10–14 stand at 0–3, 4–8 and
  // 9–13. They have only moved or shrunk with the text, so nothing may be reported. The insertion
  // moves them to 1–5, 6–10 and 11–15 in the same way.
  const deletion = state.ChangeSet.of({ from: 0, to: 1 }, 20);
  const insertion = state.ChangeSet.of({ from: 0, insert: 'x' }, 20);
  expect(drawn(words([0, 3], [4, 8], [9, 13]), deletion)).toEqual([]);
  expect(drawn(words([1, 5], [6, 10], [11, 15]), insertion)).toEqual([]);
  // The second word lost its last letter.
  expect(drawn(words([0, 3], [4, 7], [9, 13]), deletion)).toContain(7);
});

test('a bracket’s partner is looked for in the next part of an endless line only', async () => {
  const { EditorState: State, matchBrackets } = await editorParts();
  const found = (doc: string, place: number, direction: 1 | -1): boolean | undefined =>
    matchBrackets(State.create({ doc }), place, direction)?.matched;
  // The partners are 9,001 and 20,001 places apart, on either side of the 10,000 that CodeMirror
  // scans by default. `false` means that the text ended without a partner, as for the lone
  // bracket; `undefined` means that the search gave up before the end and found out nothing.
  const [near, far] = [9_000, 20_000].map((length) => `(${' '.repeat(length)})`) as [string, string];
  expect([found(near, 0, 1), found(near, near.length, -1), found('(', 0, 1)]).toEqual([true, true, false]);
  expect([found(far, 0, 1), found(far, far.length, -1)]).toEqual([undefined, undefined]);
});
