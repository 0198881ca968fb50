import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { mendPackages } from '../bin/mended-packages.mjs';

/** The editor's state as the window has it. */
async function editorState(): Promise<typeof import('@codemirror/state')> {
  const { outputFiles } = await build({
    stdin: { contents: `export * from '@codemirror/state'`, resolveDir: import.meta.dirname },
    bundle: true,
    write: false,
    format: 'esm',
    plugins: [mendPackages()],
  });
  const address = `data:text/javascript;base64,${Buffer.from(outputFiles[0]!.contents).toString('base64')}`;
  return (await import(/* @vite-ignore */ address)) as typeof import('@codemirror/state');
}

test('after a deletion only what differs is drawn anew', async () => {
  const { ChangeSet, RangeSet, RangeValue } = await editorState();
  const word = new (class extends RangeValue {})();
  const words = (...places: readonly (readonly [number, number])[]): InstanceType<typeof RangeSet> =>
    RangeSet.of(places.map(([from, to]) => word.range(from, to)));
  const drawn = (after: InstanceType<typeof RangeSet>, changes: InstanceType<typeof ChangeSet>): number[] => {
    const places: number[] = [];
    RangeSet.compare([words([0, 4], [5, 9], [10, 14])], [after], changes, {
      compareRange: (from) => void places.push(from),
      comparePoint: (from) => void places.push(from),
      boundChange: (place) => void places.push(place),
    });
    return places;
  };
  const deletion = ChangeSet.of({ from: 0, to: 1 }, 20);
  const insertion = ChangeSet.of({ from: 0, insert: 'x' }, 20);
  expect(drawn(words([0, 3], [4, 8], [9, 13]), deletion)).toEqual([]);
  expect(drawn(words([1, 5], [6, 10], [11, 15]), insertion)).toEqual([]);
  // The second word lost its last letter.
  expect(drawn(words([0, 3], [4, 7], [9, 13]), deletion)).toContain(7);
});
