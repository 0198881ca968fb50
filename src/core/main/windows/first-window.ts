import { readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Rect, Shell } from '#contracts/shared/shell/index.ts';
import { defaultBounds, sanitizeWindowState, WINDOW_STATE_FILE } from './window-state.ts';

const COLOUR_FILE = 'window-colour';
const COLOUR = /^#[0-9a-f]{6}$/i;
/** The ground of the theme with which everybody starts. */
const USUAL_COLOUR = '#0e0e0f';

/**
 * How the first window will probably look, told while the settings and their stores are not even loaded. A wrong guess
 * is put right when the window opens.
 */
export function guessFirstWindow(shell: Pick<Shell, 'getPath' | 'workArea'>): { bounds: Rect; background: string } {
  const folder = shell.getPath('userData');
  const saved = sanitizeWindowState(parse(read(join(folder, WINDOW_STATE_FILE))));
  const colour = read(join(folder, COLOUR_FILE)).trim();
  return {
    // The displays are not known yet.
    bounds: saved?.bounds ?? defaultBounds(shell),
    background: COLOUR.test(colour) ? colour : USUAL_COLOUR,
  };
}

/** For the next start. Nothing is lost with it. */
export function rememberFirstColour(folder: string, colour: string): void {
  const file = join(folder, COLOUR_FILE);
  if (read(file) !== colour) writeFile(file, colour).catch(() => null);
}

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
