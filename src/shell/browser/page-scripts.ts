import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BRIDGE_SIDE_GLOBAL, type IsolatedPreferences, type PagePreferences } from '#contracts/shared/shell/index.ts';
import type { ProtocolSession } from './protocol.ts';

/** The isolated world of the shell's page half and the bridge script. */
export const BRIDGE_WORLD = 'shell';

type ScriptName =
  | 'main-world'
  | 'own-world'
  | 'dialog'
  | 'isolated-main'
  | 'hidden-world'
  | 'view-world'
  | 'view-frames';

/** The built halves of the layer that run in pages, each read at its first use. */
export type PageScripts = (name: ScriptName) => string;

export function createPageScripts(folder: string): PageScripts {
  const scripts = new Map<ScriptName, string>();
  return (name) => {
    const script = scripts.get(name) ?? readFileSync(join(folder, `${name}.js`), 'utf8');
    scripts.set(name, script);
    return script;
  };
}

/**
 * Lets the layer's scripts and the bridge run before those of every document that a window's page loads.
 * Answers when the browser has taken them; a document loaded earlier may not have them.
 */
export async function installScripts(
  session: ProtocolSession,
  scripts: PageScripts,
  port: number,
  { bridge, bridgeArguments = [] }: PagePreferences,
): Promise<void> {
  const setup = { meeting: randomUUID(), port, bridgeArguments };
  await install(session, withSetup(scripts('main-world'), setup), withBridge(scripts('own-world'), setup, bridge));
}

/** The same for a hidden page or a view. Only a document of `origin` gets the bridge and the page's further script. */
export async function installIsolatedScripts(
  session: ProtocolSession,
  scripts: PageScripts,
  world: 'hidden-world' | 'view-world',
  facts: { readonly origin: string | null },
  { bridge, bridgeArguments = [], script }: IsolatedPreferences = {},
): Promise<void> {
  const shared = { meeting: randomUUID(), origin: facts.origin, isView: world === 'view-world' };
  const ownWorld = withBridge(scripts(world), { ...shared, ...facts, bridgeArguments }, bridge);
  const start = `if (location.origin === ${JSON.stringify(facts.origin)}) addEventListener('DOMContentLoaded', () => {`;
  const further = script === undefined ? '' : `${start}${readFileSync(script, 'utf8')}\n}, { once: true });`;
  await install(
    session,
    facts.origin === null ? null : withSetup(scripts('isolated-main'), shared) + further,
    ownWorld,
  );
}

async function install(session: ProtocolSession, mainWorld: string | null, ownWorld: string): Promise<void> {
  const add = (parameters: { source: string; worldName?: string }): Promise<unknown> =>
    session.ask('Page.addScriptToEvaluateOnNewDocument', parameters);
  // The main world's half must run first: it waits there for the other.
  await Promise.all([
    mainWorld === null ? null : add({ source: mainWorld }),
    add({ source: ownWorld, worldName: BRIDGE_WORLD }),
  ]);
}

function withBridge(script: string, setup: unknown, bridge: string | undefined): string {
  const bridgeScript = bridge === undefined ? '' : readFileSync(bridge, 'utf8');
  return `${withSetup(script, setup)}\nif (globalThis.${BRIDGE_SIDE_GLOBAL}) {${bridgeScript}\n}`;
}

/** A script with values of the host that it reads as `setup`, without a global that others could read. */
function withSetup(script: string, setup: unknown): string {
  return `((setup) => {${script}\n})(${JSON.stringify(setup)});`;
}
