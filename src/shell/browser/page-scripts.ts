import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The built halves of the layer that run in pages. */
export interface PageScripts {
  readonly mainWorld: string;
  readonly ownWorld: string;
}

export function readPageScripts(folder: string): PageScripts {
  const read = (name: string): string => readFileSync(join(folder, name), 'utf8');
  return { mainWorld: read('main-world.js'), ownWorld: read('own-world.js') };
}

/** A script with values of the host that it reads as `setup`, without a global that others could read. */
export function withSetup(script: string, setup: unknown): string {
  return `((setup) => {${script}\n})(${JSON.stringify(setup)});`;
}
