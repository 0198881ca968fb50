import { execFileSync } from 'node:child_process';
import { hash } from 'node:crypto';
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import type { ServerScript } from '#core/main/language-services/testing/scripted-server.ts';
import { DEFAULT_LANGUAGE_SERVERS } from '#core/shared/lsp/default-servers.ts';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeProject } from '../../driver/fixture.ts';
import { startSecureService } from '../../driver/secure-service.ts';
import { makeOddProject } from './odd-folder.ts';

const SERVER = fileURLToPath(
  new URL('../../../src/core/main/language-services/testing/scripted-server.ts', import.meta.url),
);
const WRONG = { 'main.py': 'level: int = "high"\n' };

const rangeOf = (text: string) => {
  const character = WRONG['main.py'].indexOf(text);
  return { start: { line: 0, character }, end: { line: 0, character: character + text.length } };
};
const LEVEL = rangeOf('level');
const SERVER_SCRIPT: ServerScript = {
  capabilities: { diagnosticProvider: { interFileDependencies: false, workspaceDiagnostics: false } },
  answers: {
    'textDocument/diagnostic': {
      kind: 'full',
      items: [{ range: rangeOf('"high"'), severity: 1, message: 'No number' }],
    },
    'textDocument/documentSymbol': [{ name: 'level', kind: 13, range: LEVEL, selectionRange: LEVEL }],
  },
};

/** Publishes a small server as "ruff" over HTTPS. A download halts at its half until `finish`. */
async function publishServer(change: (bytes: Buffer) => Uint8Array = (bytes) => bytes) {
  const folder = makeProject();
  const entry = { kind: 'script', command: 'server.js', args: [JSON.stringify(SERVER_SCRIPT)] };
  const outfile = join(folder, 'package', entry.command);
  await build({ entryPoints: [SERVER], outfile, bundle: true, platform: 'node', format: 'cjs', logLevel: 'warning' });
  execFileSync('tar', ['-czf', 'ruff.tgz', 'package'], { cwd: folder });
  const bytes = readFileSync(join(folder, 'ruff.tgz'));

  const finished = Promise.withResolvers<void>();
  const requests: unknown[] = [];
  const { origin, certificate } = await startSecureService((request, response) => {
    requests.push(request.url);
    const sent = change(bytes);
    const half = Math.ceil(sent.length / 2);
    response.write(sent.subarray(0, half));
    void finished.promise.then(() => response.end(sent.subarray(half)));
  });
  const any = {
    url: `${origin}/ruff.tgz`,
    sha256: hash('sha256', bytes),
    size: bytes.length,
    archive: 'tgz',
    stripComponents: 1,
    requiredPaths: [entry.command],
    runtimeManifest: {
      schemaVersion: 1,
      targets: { [`${process.platform}-${process.arch}`]: { servers: { ruff: entry } } },
    },
  };
  const catalog = { schemaVersion: 1, packages: { ruff: { version: '1.0.0', targets: { any } } } };
  writeFileSync(join(folder, 'catalog.json'), JSON.stringify(catalog));
  // Ruff alone, and with all capabilities, so that whatever shows comes from the installed server.
  const ruff = { ...DEFAULT_LANGUAGE_SERVERS.find(({ id }) => id === 'ruff'), enabled: true, capabilities: undefined };
  const home = makeProject({ '.config/Vorn/settings.json': JSON.stringify({ languageServers: [ruff] }) });
  const environment = { VORN_LSP_CATALOG: join(folder, 'catalog.json'), NODE_EXTRA_CA_CERTS: certificate };
  const start = () => startApplication({ folder: makeOddProject(WRONG), home, environment });
  return { start, requests, finish: finished.resolve };
}

function stored({ userData }: Application, pattern: string): string[] {
  return globSync(pattern, { cwd: join(userData, 'LanguageServers/managed') });
}

test('a catalogued server installs on demand, with progress, by one download for two instances', async () => {
  const { start, requests, finish } = await publishServer();
  await using first = await start();
  await using second = await start();
  await new Editing(first).open('main.py');
  await first.page.getByText('Downloading ruff: 50%').first().waitFor();
  await first.page.getByText('Installing ruff: 50%').waitFor();
  await first.takePicture('package-download');
  await new Editing(second).open('main.py');
  await second.page.getByText('Installing ruff…').first().waitFor();
  expect(stored(first, '{.staging,packages}')).toEqual([]);

  finish();
  for (const { page } of [first, second]) {
    await page.locator('.cm-lsp-diagnostic-error').getByText('"high"').waitFor({ timeout: 90_000 });
    await page.locator('.outline-name').getByText('level').waitFor({ timeout: 60_000 });
  }
  expect(requests).toEqual(['/ruff.tgz']);
  expect(stored(first, '{downloads,.staging,.acquisition-leases}/{*,.*}')).toEqual([]);
}, 300_000);

test('a download with one changed byte is named as such, and installs nothing', async () => {
  const { start, finish } = await publishServer((bytes) => bytes.with(1000, bytes[1000]! ^ 1));
  finish();
  await using application = await start();
  await new Editing(application).open('main.py');
  await application.page
    .getByText(/ruff is not available: VORN_LSP_INTEGRITY_FAILED/)
    .first()
    .waitFor();
  await application.takePicture('package-integrity');
  expect(stored(application, '{.staging,packages,downloads/{*,.*}}')).toEqual([]);
});
