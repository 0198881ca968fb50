/** The agent runtime that the product manages, in the whole application: the real one, or else its stand-in. */
import { cpSync, createReadStream, globSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { packRuntime, standInRuntime } from '#product/main/managed-runtime/testing.ts';
import { startModelServer } from '../../agents/model-server.ts';
import { agentEnvironment, agentToolsIn, hasRealTools, nothingBut } from '../../agents/tools.ts';
import { startApplication } from '../../driver/application.ts';
import { makeFolder, makeRepository } from '../../driver/fixture.ts';
import { processesWith } from '../../driver/processes.ts';
import { startSecureService } from '../../driver/secure-service.ts';
import { bundleCompanion } from '../../plugins/companion/package.ts';
import { openCompanion } from '../../plugins/companion/panel.ts';

const SLOW = 180_000;

/** Makes the build one whose release has published a runtime. */
function publish(dist: string, registryOrigin: string, catalogue: object): void {
  const scripts = join(dist, '../scripts');
  // The entry is removed without `recursive`, which works for a link but not for a real folder.
  // The copy put in its place takes the catalogue, so the folder behind the link stays as it was.
  const own = realpathSync(scripts);
  rmSync(scripts);
  cpSync(own, scripts, { recursive: true });
  writeFileSync(join(scripts, 'managed-runtimes/packages.catalog.json'), JSON.stringify(catalogue));
  const unpublished = 'registryOrigin: null';
  // The module is found by the text it contains, not by its file name. Exactly one must match, so
  // a build that spells the setting differently fails here and not later at the install.
  const modules = globSync(join(dist, 'host/*.js')).filter((file) => readFileSync(file, 'utf8').includes(unpublished));
  expect(modules).toHaveLength(1);
  const text = readFileSync(modules[0]!, 'utf8');
  writeFileSync(modules[0]!, text.replace(unpublished, `registryOrigin: ${JSON.stringify(registryOrigin)}`));
}

test('the runtime installs, works in a copy of the project, and shows its session', { timeout: 600_000 }, async () => {
  const model = await startModelServer();
  onTestFinished(() => model.close());
  const home = makeFolder();
  const tools = agentToolsIn(join(makeFolder(), 'tools'));
  // Two folders up from the real file behind the `opencode` link is the root of the installed
  // package, which is what gets packed.
  const installed = hasRealTools ? dirname(dirname(realpathSync(join(tools, 'opencode')))) : standInRuntime().root;
  const asked: unknown[] = [];
  // Packing needs the registry's origin, so the server has to run before there is a file to serve.
  // The handler reads this variable at each request, by which time it is set.
  let file = '';
  const registry = await startSecureService((request, response) => {
    asked.push(request.url);
    createReadStream(file).pipe(response);
  });
  const packed = packRuntime(installed, registry.origin);
  ({ file } = packed);

  const folder = makeRepository({ 'log.md': '# Harbour log\n' });
  const own = agentEnvironment({ home, tools, modelUrl: model.url });
  // Node reads NODE_EXTRA_CA_CERTS once, as a process starts, so the registry's certificate has to
  // be in the environment from the beginning.
  await using application = await startApplication({
    folder,
    home,
    builtinPackages: [await bundleCompanion(makeFolder())],
    parameters: [`--vorn-home=${home}`],
    environment: { ...nothingBut(own), NODE_EXTRA_CA_CERTS: registry.certificate },
  });
  // The path of the build is known only from the started application, and the registry has to be
  // in place before Install is pressed.
  publish(application.dist, registry.origin, packed.catalogue);
  const { panel, press, says } = await openCompanion(application);
  await press('Install');
  await says(/Install: .*"verified":true/, SLOW);
  expect(asked).toHaveLength(1);

  await panel.getByLabel('Model', { exact: true }).fill(model.url);
  await press('Start');
  await says(/Start: .*"running":true/, SLOW);
  // Both replies are queued before the work starts: the model first asks for the file to be
  // written, then ends with a text.
  model.next(
    { tool: 'write', input: { filePath: 'tide.txt', content: 'high at noon\n' } },
    { text: 'The tide is high.' },
  );
  await press('Work');
  await says('Work: create tide.txt', SLOW);
  // The agent reported tide.txt as created, yet the project still holds only its log, so the file
  // was written elsewhere, in the copy.
  expect(globSync('*', { cwd: folder })).toEqual(['log.md']);

  await press('Session');
  const shown = () => application.page.locator('.xterm-rows').innerText();
  // The `s` flag lets the pattern run across line breaks, as the terminal's text comes in rows.
  await expect.poll(shown, { timeout: SLOW }).toMatch(hasRealTools ? /The tide is high/ : /view of http.*ses_1/s);
  await application.takePicture('runtime-session');

  // What the runtime has started goes too.
  const runtimes = () => processesWith(join(home, 'ManagedRuntimes'));
  // Without this check, the empty list expected below would also pass if no runtime had been found
  // in the first place.
  expect(runtimes()).not.toEqual([]);
  // SIGKILL can't be caught, so the host gets no chance to stop its children itself.
  application.host.kill('SIGKILL');
  await expect.poll(runtimes, { timeout: 30_000 }).toEqual([]);
});
