import { readFileSync } from 'node:fs';

/**
 * Looks for the end of a mark of the old text at its place in the new one: after a deletion each mark behind it would
 * count as changed, and each press of Backspace would draw all lines below the cursor anew.
 */
const EDITOR_STATE = {
  file: /@codemirror[\\/]state[\\/]dist[\\/]index\.js$/,
  before: 'a.openEnd(end) != b.openEnd(end)',
  after: 'a.openEnd(end - dPos) != b.openEnd(end)',
};

/** Mends a fault of a package while it is bundled. A release that has other text there stops the build. */
export function mendPackages() {
  return {
    name: 'mend-packages',
    setup(build) {
      build.onLoad({ filter: EDITOR_STATE.file }, ({ path }) => {
        const text = readFileSync(path, 'utf8');
        if (text.split(EDITOR_STATE.before).length !== 2) throw new Error(`${path} changed: is it mended by itself?`);
        return { contents: text.replace(EDITOR_STATE.before, EDITOR_STATE.after) };
      });
    },
  };
}
