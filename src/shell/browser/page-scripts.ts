import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BRIDGE_SIDE_GLOBAL, type PagePreferences } from '#contracts/shared/shell/index.ts';
import type { ProtocolSession } from './protocol.ts';

/** The isolated world of the shell's page half and the bridge script. */
export const BRIDGE_WORLD = 'shell';

/** The built halves of the layer that run in pages. */
export interface PageScripts {
  readonly mainWorld: string;
  readonly ownWorld: string;
  readonly dialog: string;
}

export function readPageScripts(folder: string): PageScripts {
  const read = (name: string): string => readFileSync(join(folder, name), 'utf8');
  return { mainWorld: read('main-world.js'), ownWorld: read('own-world.js'), dialog: read('dialog.js') };
}

/**
 * Lets the layer's scripts and the bridge run before those of every document that the page loads.
 * Answers when the browser has taken them; a document loaded earlier may not have them.
 */
export async function installScripts(
  session: ProtocolSession,
  scripts: PageScripts,
  port: number,
  { bridge, bridgeArguments = [] }: PagePreferences,
): Promise<void> {
  const setup = { meeting: randomUUID(), port, bridgeArguments };
  const bridgeScript = bridge === undefined ? '' : readFileSync(bridge, 'utf8');
  const ownWorld = `${withSetup(scripts.ownWorld, setup)}\nif (globalThis.${BRIDGE_SIDE_GLOBAL}) {${bridgeScript}\n}`;
  const install = (parameters: { source: string; worldName?: string }): Promise<unknown> =>
    session.ask('Page.addScriptToEvaluateOnNewDocument', parameters);
  // The main world's half must run first: it waits there for the other.
  await Promise.all([
    install({ source: withSetup(scripts.mainWorld, setup) }),
    install({ source: ownWorld, worldName: BRIDGE_WORLD }),
  ]);
}

/** A script with values of the host that it reads as `setup`, without a global that others could read. */
function withSetup(script: string, setup: unknown): string {
  return `((setup) => {${script}\n})(${JSON.stringify(setup)});`;
}
