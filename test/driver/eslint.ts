import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { DEFAULT_LANGUAGE_SERVERS, ESLINT_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';

const ESLINT = fileURLToPath(new URL('../../node_modules/eslint', import.meta.url));

/** ESLint’s language server is off until the person switches it on, and waits for the permission to run a project’s rules. */
export const WITH_ESLINT = {
  settings: {
    languageServers: DEFAULT_LANGUAGE_SERVERS.map((server) =>
      server.id === ESLINT_LANGUAGE_SERVER_ID ? { ...server, enabled: true } : server,
    ),
    allowProjectCode: true,
  },
};

/** That server runs the project’s own ESLint. */
export function linkESLint(folder: string): void {
  mkdirSync(join(folder, 'node_modules'));
  symlinkSync(ESLINT, join(folder, 'node_modules/eslint'), 'junction');
}
