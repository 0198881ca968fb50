import { readFileSync } from 'node:fs';

const MENDS = [
  /**
   * Looks for the end of a mark of the old text at its place in the new one: after a deletion each mark behind it would
   * count as changed, and each press of Backspace would draw all lines below the cursor anew.
   */
  {
    file: /@codemirror[\\/]state[\\/]dist[\\/]index\.js$/,
    changes: [['a.openEnd(end) != b.openEnd(end)', 'a.openEnd(end - dPos) != b.openEnd(end)']],
  },
  /**
   * Looks for a bracket's partner as far as is stated, also within a line: in one of many megabytes each step of a cursor
   * beside a bracket would take a second.
   */
  {
    file: /@codemirror[\\/]language[\\/]dist[\\/]index\.js$/,
    changes: [
      [
        'iterRange(pos, dir > 0 ? state.doc.length : 0)',
        'iterRange(pos, Math.max(0, Math.min(state.doc.length, pos + dir * maxScanDistance)))',
      ],
      [
        'return iter.done ? { start: startToken',
        'return (dir > 0 ? state.doc.length - pos : pos) < maxScanDistance ? { start: startToken',
      ],
    ],
  },
];

/** Mends a fault of a package while it is bundled. A release that has other text there stops the build. */
export function mendPackages() {
  return {
    name: 'mend-packages',
    setup(build) {
      for (const { file, changes } of MENDS) {
        build.onLoad({ filter: file }, ({ path }) => {
          let text = readFileSync(path, 'utf8');
          for (const [before, after] of changes) {
            if (text.split(before).length !== 2) throw new Error(`${path} changed: is it mended by itself?`);
            text = text.replace(before, after);
          }
          return { contents: text };
        });
      }
    },
  };
}
