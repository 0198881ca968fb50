/*
 * Runs two small plugins, each with a language server written out as a script, and checks how the
 * editor shows what the servers say and when they run. languagePackage builds a plugin whose
 * server logs its process id at each start, so the tests can tell a server that has ended from one
 * that was never started. Both tests share one application: the first uses "tide" and the plugin
 * switch, the second uses "moon" and its permission for services.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { startApplication, type Application } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { switchPlugin } from '../../driver/plugins.ts';
import { commandLine } from '../../driver/processes.ts';
import { startOnce } from '../../driver/start-once.ts';

const PATIENT = { timeout: 60_000 };
/**
 * Taken as markup, the image would fail to load and its handler would set globalThis.ran. Taken as
 * text, the tags are simply visible, and that is what the tests look for.
 */
const HOSTILE = '<img src=x onerror="globalThis.ran=1"><b>bold</b>';

/** Reports a file's language and text as its problem, and answers with markup wherever it can. */
const serverScript = (startLog: string): string => `
import { appendFileSync } from 'node:fs';
appendFileSync(${JSON.stringify(startLog)}, process.pid + '\\n');
const hostile = ${JSON.stringify(HOSTILE)};
const range = { start: { line: 0, character: 0 }, end: { line: 0, character: 3 } };
const documentation = { kind: 'markdown', value: hostile + ' [link](javascript:globalThis.ran=1) explained' };
const answers = {
  initialize: { capabilities: { textDocumentSync: 1, completionProvider: {}, documentSymbolProvider: true } },
  'textDocument/completion': [{ label: 'flood' + hostile, detail: hostile, documentation }],
  'textDocument/documentSymbol': [{ name: hostile, detail: hostile, kind: 12, range, selectionRange: range }],
};
function send(message) {
  const body = JSON.stringify({ jsonrpc: '2.0', ...message });
  process.stdout.write('Content-Length: ' + Buffer.byteLength(body) + '\\r\\n\\r\\n' + body);
}
let language;
function hear({ id, method, params }) {
  if (id !== undefined) return send({ id, result: answers[method] ?? null });
  if (method === 'exit') process.exit(0);
  language ??= params?.textDocument?.languageId;
  const text = params?.textDocument?.text ?? params?.contentChanges?.[0].text;
  if (text === undefined) return;
  const diagnostics = [{ range, severity: 1, message: language + ' holds ' + text + hostile, source: hostile }];
  send({ method: 'textDocument/publishDiagnostics', params: { uri: params.textDocument.uri, diagnostics } });
}
let rest = Buffer.alloc(0);
process.stdin.on('data', (chunk) => {
  rest = Buffer.concat([rest, chunk]);
  for (let start; (start = rest.indexOf('\\r\\n\\r\\n') + 4) >= 4; ) {
    const end = start + Number(/\\d+/.exec(rest.toString('latin1', 0, start))[0]);
    if (rest.length < end) return;
    hear(JSON.parse(rest.toString('utf8', start, end)));
    rest = rest.subarray(end);
  }
});
`;

/** A plugin with the server of a language, whose files end with the plugin's id. */
function languagePackage(id: string) {
  // The log is in a folder of its own outside the package. Its path is written into the server
  // script, which adds one line with its process id at each start.
  const startLog = join(makeFolder({}), 'starts');
  const manifest = {
    id,
    name: id,
    version: '1.0.0',
    api: 3,
    main: 'main.js',
    activationEvents: ['onCommand:run'],
    capabilities: ['service'],
    sidecars: [{ id: 'server', entry: 'sidecars/server.mjs', transport: 'framed-stdio' }],
    contributes: {
      commands: [{ id: 'run', title: 'Run' }],
      languages: [{ id, name: id, extensions: [id] }],
      languageServers: [{ id: 'main', languages: [id], start: { sidecar: 'server' }, transport: 'stdio' }],
    },
  };
  const folder = makeFolder({
    'plugin.json': JSON.stringify(manifest),
    'main.js': 'export function activate() {}',
    'sidecars/server.mjs': serverScript(startLog),
  });
  // Gives the process ids of all starts in order, or an empty list when the file is missing
  // because no server has started yet.
  const started = (): number[] =>
    existsSync(startLog) ? readFileSync(startLog, 'utf8').trim().split('\n').map(Number) : [];
  // Of the logged processes, those that still have a command line count as running. If the log
  // holds 101 and 102 and 101 has ended, started gives both and running gives only 102.
  return { folder, started, running: () => started().filter((processId) => commandLine(processId) !== '') };
}

/** The plugin "tide" ships, and "moon" is installed. Each test leaves its server ended. */
const running = startOnce(async () => {
  const [tide, moon] = [languagePackage('tide'), languagePackage('moon')];
  // Each file ends with a space, which shows up in the server's message: "tide holds ebb " and
  // then the markup.
  const application = await startApplication({
    folder: makeFolder({ 'a.tide': 'ebb ', 'a.moon': 'new ' }),
    builtinPackages: [tide.folder],
    installedPackages: [moon.folder],
  });
  return Object.assign(application, { tide, moon });
});

test('a plugin’s server serves its language, its words stay text, and it ends and returns with the switch', async () => {
  const application = await running();
  const { page, tide } = application;
  const editing = new Editing(application);
  await editing.open('a.tide');
  await page.getByTitle('1 error').click();
  // The server builds this message from the language and text it was sent, so the row proves that
  // both arrived, and that the tags came out as plain characters.
  await page.locator('.problems-row', { hasText: `tide holds ebb ${HOSTILE}` }).waitFor();
  await editing.text.focus();
  // The caret goes behind the trailing space, so no part of a word stands before it that could
  // filter the suggestions.
  await page.keyboard.press('Control+End');
  await page.keyboard.press('Control+Space');
  await page.getByRole('option', { name: `flood${HOSTILE}` }).waitFor();
  await page.locator('.cm-lsp-info', { hasText: 'explained' }).waitFor();
  await application.takePicture('plugin-language-server');
  // The text was found above; this checks the other side, that neither an image, a handler nor a
  // javascript link became an element of the page.
  expect(await page.locator('img[src=x], [onerror], a[href^=javascript]').count()).toBe(0);
  expect(await page.evaluate(() => 'ran' in globalThis)).toBe(false);
  await page.keyboard.press('Escape');

  await switchPlugin(application, 'tide', false);
  await expect.poll(tide.running, PATIENT).toEqual([]);
  await page.locator('.cm-lsp-diagnostic-error').waitFor({ state: 'detached' });
  // The text changes while no server is running. The server that starts next must be given the
  // current text, "ebb low", and not the one from before the switch.
  await editing.type('low');
  await switchPlugin(application, 'tide', true);
  await page.locator('.problems-row', { hasText: 'tide holds ebb low' }).waitFor();
  // The log also keeps the process that ended, but only the new one may be alive, so switching
  // back on has not left two servers.
  expect(tide.running()).toHaveLength(1);
  await switchPlugin(application, 'tide', false);
  await page.locator('.cm-lsp-diagnostic-error').waitFor({ state: 'detached' });
}, 240_000);

function decideServices({ page }: Application, decision: 'grant' | 'deny') {
  // The function runs in the page and cannot see the variables of the test, so the decision is
  // handed over as an argument. The digest and the generation are read anew for each decision, as
  // they are sent back with it.
  return page.evaluate(async (decided) => {
    const { vorn } = globalThis as unknown as { vorn: HostApi };
    const { packageDigest, generation } = (await vorn.pluginsPermissions('moon'))!;
    return vorn.pluginsPermissionDecide('moon', 'service', decided, packageDigest, generation);
  }, decision);
}

test('an installed plugin’s server runs only while the plugin is allowed services', async () => {
  const application = await running();
  const { page, moon } = application;
  await switchPlugin(application, 'moon', true);
  await new Editing(application).open('a.moon');
  await page.getByText('needs the permission').first().waitFor();
  await application.takePicture('plugin-language-refused');
  // This asks for started and not running: even a server that had started and ended at once would
  // be in the log.
  expect(moon.started()).toEqual([]);

  // The promise is not awaited yet, because the grant settles only after the person has answered
  // the dialog; awaiting it here would block the answer.
  const granted = decideServices(application, 'grant');
  await application.answer('Allow');
  expect(await granted).toBe('saved');
  await page.locator('.cm-lsp-diagnostic-error').waitFor();
  // Taking the permission away asks the person nothing, so this call can be awaited directly.
  expect(await decideServices(application, 'deny')).toBe('saved');
  await expect.poll(moon.running, PATIENT).toEqual([]);
  // With the server gone, its problems must leave the editor too, although the file is still open.
  await page.locator('.cm-lsp-diagnostic-error').waitFor({ state: 'detached' });
}, 240_000);
