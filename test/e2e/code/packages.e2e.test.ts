/*
 * Installs language servers from a catalogue into two running applications and checks what the
 * person sees and what stays on disk. A server script is bundled and packed into an archive, and
 * an HTTPS service hands it out while a catalogue file names its address, size and hash. Both
 * applications share one home, so they share the managed server folder as well. The test must see
 * the held download in both applications before it calls `finish`, because later requests are no
 * longer held.
 */
import { execFileSync } from 'node:child_process';
import { hash } from 'node:crypto';
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import type { ServerScript } from '#core/main/language-services/testing/scripted-server.ts';
import {
  DEFAULT_LANGUAGE_SERVERS,
  JAVA_LANGUAGE_SERVER_ID,
  RUFF_LANGUAGE_SERVER_ID,
} from '#core/shared/lsp/default-servers.ts';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeProject } from '../../driver/fixture.ts';
import { startSecureService } from '../../driver/secure-service.ts';
import { makeOddProject } from './odd-folder.ts';

const SERVER = fileURLToPath(
  new URL('../../../src/core/main/language-services/testing/scripted-server.ts', import.meta.url),
);
const WRONG = { 'main.py': 'level: int = "high"\n', 'Tide.java': 'class Tide {}\n' };

/**
 * The line is fixed at 0 because the Python text has one line. For '"high"' the search gives
 * character 13, and its six characters, quotes included, put the end at 19.
 */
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

/**
 * Publishes a small server over HTTPS, as "ruff" and, with one changed byte, as Java's. A download halts at its half
 * until `finish`.
 */
async function publishServers() {
  const folder = makeProject();
  const entry = { kind: 'script', command: 'server.js', args: [JSON.stringify(SERVER_SCRIPT)] };
  // The output lies in `package`, which becomes the archive's top folder. `stripComponents: 1`
  // takes that folder off again, so `server.js` ends up where `requiredPaths` and the manifest's
  // command expect it.
  const outfile = join(folder, 'package', entry.command);
  // Bundling gives one file without imports of its own, so the archive needs nothing but this
  // script.
  await build({ entryPoints: [SERVER], outfile, bundle: true, platform: 'node', format: 'cjs', logLevel: 'warning' });
  execFileSync('tar', ['-czf', 'server.tgz', 'package'], { cwd: folder });
  const bytes = readFileSync(join(folder, 'server.tgz'));

  const finished = Promise.withResolvers<void>();
  const requests: unknown[] = [];
  const { origin, certificate } = await startSecureService((request, response) => {
    requests.push(request.url);
    // Flipping one bit in a copy keeps the length, so the size in the catalogue still fits and
    // only the hash can tell the difference. `bytes` itself stays as it was.
    const sent = request.url === `/${RUFF_LANGUAGE_SERVER_ID}` ? bytes : bytes.with(1000, bytes[1000]! ^ 1);
    // Rounding up keeps the first part from falling below one half: 501 of 1001 bytes, for
    // example.
    const half = Math.ceil(sent.length / 2);
    response.write(sent.subarray(0, half));
    // Once the promise is resolved it stays so, and a later request gets both halves at once. The
    // Java download therefore needs no second release.
    void finished.promise.then(() => response.end(sent.subarray(half)));
  });
  // Size and hash are those of the unchanged bytes for either id, so ruff's download matches its
  // entry and Java's cannot.
  const packageOf = (id: string) => ({
    version: '1.0.0',
    targets: {
      any: {
        url: `${origin}/${id}`,
        sha256: hash('sha256', bytes),
        size: bytes.length,
        archive: 'tgz',
        stripComponents: 1,
        requiredPaths: [entry.command],
        runtimeManifest: {
          schemaVersion: 1,
          targets: { [`${process.platform}-${process.arch}`]: { servers: { [id]: entry } } },
        },
      },
    },
  });
  const ids = [RUFF_LANGUAGE_SERVER_ID, JAVA_LANGUAGE_SERVER_ID];
  const packages = Object.fromEntries(ids.map((id) => [id, packageOf(id)]));
  writeFileSync(join(folder, 'catalog.json'), JSON.stringify({ schemaVersion: 1, packages }));
  // No other server for Python, and all capabilities, so that whatever shows comes from the installed one.
  const languageServers = DEFAULT_LANGUAGE_SERVERS.filter(({ id }) => ids.includes(id)).map((server) => ({
    ...server,
    enabled: true,
    capabilities: undefined,
  }));
  const home = makeProject({
    '.config/Vorn/settings.json': JSON.stringify({ languageServers, allowProjectCode: true }),
  });
  const environment = { VORN_LSP_CATALOG: join(folder, 'catalog.json'), NODE_EXTRA_CA_CERTS: certificate };
  // A project is made at each start, while home and catalogue are the same for both.
  const start = () => startApplication({ folder: makeOddProject(WRONG), home, environment });
  return { start, requests, finish: finished.resolve };
}

function stored({ userData }: Application, pattern: string): string[] {
  return globSync(pattern, { cwd: join(userData, 'LanguageServers/managed') });
}

test('a catalogued server installs on demand, with progress, by one download for two instances; a changed one never', async () => {
  const { start, requests, finish } = await publishServers();
  await using first = await start();
  await using second = await start();
  await new Editing(first).open('main.py');
  await first.page.getByText('Downloading ruff: 50%').first().waitFor();
  await first.page.getByText('Installing ruff: 50%').waitFor();
  await first.takePicture('package-download');
  // The second application asks while the first one's download is halted, so it has to wait for
  // that one instead of finding a finished package.
  await new Editing(second).open('main.py');
  await second.page.getByText('Installing ruff…').first().waitFor();
  // With half of the bytes there, nothing may have been unpacked or put in place yet.
  expect(stored(first, '{.staging,packages}')).toEqual([]);

  finish();
  for (const { page } of [first, second]) {
    await page.locator('.cm-lsp-diagnostic-error').getByText('"high"').waitFor({ timeout: 90_000 });
    await page.locator('.outline-name').getByText('level').waitFor({ timeout: 60_000 });
  }
  // One request for two applications. This has to come before the Java file is opened, which adds
  // a request.
  expect(requests).toEqual(['/ruff']);
  expect(stored(first, '{downloads,.staging,.acquisition-leases}/{*,.*}')).toEqual([]);

  await new Editing(first).open('Tide.java');
  await first.page
    .getByText(/jdtls is not available: VORN_LSP_INTEGRITY_FAILED/)
    .first()
    .waitFor();
  await first.takePicture('package-integrity');
  // The pattern names only jdtls under `packages`, because ruff's package is installed there by
  // now.
  expect(stored(first, '{{downloads,.staging}/{*,.*},packages/jdtls}')).toEqual([]);
}, 300_000);
