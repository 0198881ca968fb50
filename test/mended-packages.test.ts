import type * as EditorState from '@codemirror/state';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { mendPackages } from '../bin/mended-packages.mjs';

/** The editor's state as the window has it. */
async function editorState(): Promise<typeof EditorState> {
  const { outputFiles } = await build({
    stdin: { contents: `export * from '@codemirror/state'`, resolveDir: import.meta.dirname },
    bundle: true,
    write: false,
    format: 'esm',
    plugins: [mendPackages()],
  });
  const address = `data:text/javascript;base64,${Buffer.from(outputFiles[0]!.contents).toString('base64')}`;
  return (await import(/* @vite-ignore */ address)) as typeof EditorState;
}

test('after a deletion only what differs is drawn anew', async () => {
  const state = await editorState();
  const word = new (class extends state.RangeValue {})();
  const words = (...places: readonly (readonly [number, number])[]): EditorState.RangeSet<EditorState.RangeValue> =>
    state.RangeSet.of(places.map(([from, to]) => word.range(from, to)));
  const drawn = (after: EditorState.RangeSet<EditorState.RangeValue>, changes: EditorState.ChangeSet): number[] => {
    const places: number[] = [];
    state.RangeSet.compare([words([0, 4], [5, 9], [10, 14])], [after], changes, {
      compareRange: (from) => void places.push(from),
      comparePoint: (from) => void places.push(from),
      boundChange: (place) => void places.push(place),
    });
    return places;
  };
  const deletion = state.ChangeSet.of({ from: 0, to: 1 }, 20);
  const insertion = state.ChangeSet.of({ from: 0, insert: 'x' }, 20);
  expect(drawn(words([0, 3], [4, 8], [9, 13]), deletion)).toEqual([]);
  expect(drawn(words([1, 5], [6, 10], [11, 15]), insertion)).toEqual([]);
  // The second word lost its last letter.
  expect(drawn(words([0, 3], [4, 7], [9, 13]), deletion)).toContain(7);
});
