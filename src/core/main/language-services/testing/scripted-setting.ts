/*
 * Describes a server that starts the bundled script with the executable of the calling process and
 * hands it the whole script as one JSON argument, so only what JSON can carry arrives.
 */
import { fileURLToPath } from 'node:url';
import type { ConfiguredLanguageServer } from '#contracts/shared/settings/snapshot.ts';
import { bundled } from '#test/bundled.ts';
import type { ServerScript } from './scripted-server.ts';

/** A server for ".x" files that follows a script. */
export function scriptedServer(
  id: string,
  script: ServerScript = {},
  rest: Partial<ConfiguredLanguageServer> = {},
): ConfiguredLanguageServer {
  const args = [fileURLToPath(bundled(new URL('scripted-server.ts', import.meta.url))), JSON.stringify(script)];
  // `rest` is spread last, so a test can override each default, the id and the command included.
  return { id, command: process.execPath, args, extensions: ['x'], enabled: true, ...rest };
}
