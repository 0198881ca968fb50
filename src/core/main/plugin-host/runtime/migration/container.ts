/** The hidden page in which one migration runs. It gets its three scripts and one port, and nothing else. */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { PLUGIN_MIGRATION_SCHEME } from '#contracts/plugin-api/contracts/schemes.ts';
import {
  PLUGIN_MIGRATION_PORT_CHANNEL,
  PLUGIN_MIGRATION_SCRIPTS as SCRIPTS,
} from '#contracts/plugin-api/updates/migration-port.ts';
import type { SchemeResponse, Session, Shell } from '#contracts/shared/shell/index.ts';
import type { PluginMigrationChannel } from '../../packages/migration/contract.ts';

export const PLUGIN_MIGRATION_PARTITION = 'plugin-migration';
/**
 * Served names are appended directly, so the trailing slash has to stay.
 */
export const PLUGIN_MIGRATION_DOCUMENT_URL = `${PLUGIN_MIGRATION_SCHEME}://realm/`;
export const PLUGIN_MIGRATION_CONTENT_SECURITY_POLICY =
  "default-src 'none'; script-src 'self' blob:; worker-src 'self'; base-uri 'none'; form-action 'none'";

const DOCUMENT = `<!doctype html><meta charset="utf-8"><title>Plugin migration</title><script src="${SCRIPTS.page}"></script>`;
/**
 * Has to agree with the answers built in `migrationSession`: a name only here passes the filter
 * and gets a 404, and one only there is blocked. The bridge is absent because the page gets it by
 * file path.
 */
const SERVED_NAMES = ['', SCRIPTS.page, SCRIPTS.realm];

export type PluginMigrationContainerFiles = Readonly<Record<keyof typeof SCRIPTS, string>>;
type MigrationShell = Pick<Shell, 'session' | 'createPage' | 'channel'>;

/**
 * Keyed by the session object, so a different session for the same partition is set up afresh.
 */
const configured = new WeakSet<Session>();

export function pluginMigrationContainerFiles(runtimeDirectory: string): PluginMigrationContainerFiles {
  const at = (name: string): string => path.join(runtimeDirectory, name);
  return Object.freeze({ bridge: at(SCRIPTS.bridge), page: at(SCRIPTS.page), realm: at(SCRIPTS.realm) });
}

/** The realm's blob is no request. */
export function pluginMigrationRequestAllowed(url: string): boolean {
  // Compares whole URLs, so a served name followed by a query string is refused.
  return SERVED_NAMES.some((name) => url === PLUGIN_MIGRATION_DOCUMENT_URL + name);
}

/** It serves the scripts as they were at its first use. The shell denies it permissions, downloads and a cache. */
export function migrationSession(shell: Pick<Shell, 'session'>, files: PluginMigrationContainerFiles): Session {
  const session = shell.session(PLUGIN_MIGRATION_PARTITION);
  // Later calls return here, and their `files` are not read.
  if (configured.has(session)) return session;
  const answers = new Map([
    served('', 'text/html', Buffer.from(DOCUMENT)),
    served(SCRIPTS.page, 'text/javascript', readFileSync(files.page)),
    served(SCRIPTS.realm, 'text/javascript', readFileSync(files.realm)),
  ]);
  // Marked only after both files were read, so a failed read leaves the next call free to try
  // again.
  configured.add(session);
  session.serve(PLUGIN_MIGRATION_SCHEME, async ({ url }) => answers.get(url) ?? { status: 404, headers: {} });
  session.filter(pluginMigrationRequestAllowed);
  return session;
}

/** Answers once the page has its port. */
export async function openPluginMigrationContainer(
  shell: MigrationShell,
  files: PluginMigrationContainerFiles,
): Promise<PluginMigrationChannel> {
  const page = shell.createPage({ session: migrationSession(shell, files), preferences: { bridge: files.bridge } });
  const [port, pagePort] = shell.channel();
  const messageListeners: ((message: unknown) => void)[] = [];
  const exitListeners: (() => void)[] = [];
  let hasExited = false;

  // Every ending comes through here: a lost or destroyed page, a closed port, a failed load or the
  // caller's `close`. The first one does the work.
  function exit(): void {
    if (hasExited) return;
    // Set before the port is closed, because that may call back into this function.
    hasExited = true;
    port.close();
    for (const listener of exitListeners) listener();
    if (page.destroyed) return;
    // A throw from `crash` must not keep the page from being closed.
    try {
      page.crash();
    } catch {
      // Its process has gone already.
    }
    page.close();
  }

  // Attached before the load, so that a page lost while loading is noticed.
  page.onGone(exit);
  page.on('destroyed', exit);
  port.onClose(exit);
  port.onMessage((message, along) => {
    // Ports sent along with a message are closed, as nothing here would take them over.
    for (const stray of along) stray.close();
    for (const listener of messageListeners) listener(message);
  });
  port.start();
  try {
    await page.load(PLUGIN_MIGRATION_DOCUMENT_URL);
    // The page may have gone although its load resolved, and then there is nobody to hand the port
    // to.
    if (hasExited) throw new Error('the migration container is gone');
    page.sendPorts(PLUGIN_MIGRATION_PORT_CHANNEL, null, [pagePort]);
  } catch (error) {
    exit();
    // `exit` closes only this side's port, so the one meant for the page is closed here.
    pagePort.close();
    throw error;
  }
  return {
    post(message) {
      // Messages posted after the end are dropped without an error.
      if (!hasExited) port.post(message);
    },
    onMessage: (listener) => void messageListeners.push(listener),
    // A listener that comes after the end is called at once, since it would otherwise wait for an
    // event that has passed.
    onExit: (listener) => (hasExited ? listener() : void exitListeners.push(listener)),
    close: exit,
  };
}

/**
 * Gives one entry for the answer map, under the full URL that a request has to match. The policy
 * goes out with the scripts as well as with the document.
 */
function served(name: string, type: string, body: Uint8Array): [string, SchemeResponse] {
  const headers = {
    'content-type': `${type}; charset=utf-8`,
    'content-security-policy': PLUGIN_MIGRATION_CONTENT_SECURITY_POLICY,
  };
  return [PLUGIN_MIGRATION_DOCUMENT_URL + name, { status: 200, headers, body }];
}
