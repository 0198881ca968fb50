/** Tools, terminals and sidecars that plugins start, in the whole application. */
import { execFileSync } from 'node:child_process';
import { chmodSync, cpSync, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { commitAll, makeFolder } from '../../driver/fixture.ts';
import { switchPlugin } from '../../driver/plugins.ts';
import { startOnce } from '../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../plugins/bundle.ts';
import { HANDSHAKE, PROCESSES_FILES, PROCESSES_MANIFEST } from '../../plugins/processes/package.ts';
import { program } from '../../program.ts';

const SECRET = 'correct-horse-battery';
const patience = { timeout: 60_000 };
const long = { timeout: 300_000 };

/** The package of the process tests, with git's status as a stream too, and a slot that takes a stored secret. */
function toolboxManifest(): Partial<PluginManifest> {
  const manifest = JSON.parse(JSON.stringify(PROCESSES_MANIFEST));
  const { operations } = manifest.nativeOperations;
  operations.push({ ...operations[0], id: 'statusStream', stdout: { mode: 'text-stream-log' } });
  manifest.sidecars[0].operations[0].bindingSlots[0].refKinds = ['SecretRef', 'SecretDraftRef'];
  return manifest;
}

const INSPECTION = {
  Id: 'abc123',
  Config: { User: 'web', WorkingDir: '/srv', Env: ['DB_PASSWORD=hunter2-hunter2', 'MODE=plain-value'] },
  Mounts: [{ Type: 'bind', Source: '/home/someone/site', Destination: '/srv', Mode: 'ro', RW: false }],
  NetworkSettings: { Ports: { '80/tcp': [{ HostIp: '0.0.0.0', HostPort: '8080' }] } },
};

function dockerManifest(): Partial<PluginManifest> {
  const ids = ['container-details', 'inspect-redacted'];
  const platform = process.platform as 'linux';
  const output = { stdout: 'projected-data', stderr: 'discard' } as const;
  const streams = { stdin: 'none', stdout: { mode: 'text' }, stderr: { mode: 'discard' } } as const;
  const inspect = { tool: 'docker', argv: [{ literal: 'inspect' }], effect: 'read', cwd: 'none', ...streams } as const;
  return {
    nativeProfiles: ['process.exec', ...ids.map((id) => `process.exec.${id}`)].map((id) =>
      sampleNativeProfile({ id, platform }, { output }),
    ),
    nativeOperations: {
      tools: [{ id: 'docker', command: 'docker' }],
      operations: ids.map((id) => ({ ...inspect, id })),
    },
  };
}

const version = {
  id: 'version',
  tool: 'git',
  kind: 'pty',
  effect: 'read',
  cwd: 'none',
  argv: [{ literal: 'version' }],
};

function bridgesManifest(): Partial<PluginManifest> {
  const { nativeOperations } = PROCESSES_MANIFEST;
  const operations = [...nativeOperations.operations, version];
  return { ...PROCESSES_MANIFEST, nativeOperations: { ...nativeOperations, operations } } as Partial<PluginManifest>;
}

/** One red page with a word on it. A reader finds the objects also without their table. */
const PDF = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 120 80] /Contents 4 0 R /Resources <</Font <</F 5 0 R>>>>>> endobj
4 0 obj <</Length 62>> stream
1 0 0 rg 0 0 120 80 re f 0 g BT /F 12 Tf 20 20 Td (Tide) Tj ET
endstream endobj
5 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>> endobj
trailer <</Root 1 0 R>>
%%EOF`;

/** The samples in a repository, with a stand-in for docker. */
const running = startOnce(async () => {
  const folder = commitAll(makeFolder({ 'kept.txt': '', 'changed.txt': '' }));
  const remote = ['remote', 'add', 'origin', 'https://example.test/notes.git'];
  execFileSync(program('git'), remote, { cwd: folder });
  writeFileSync(join(folder, 'changed.txt'), 'changed');
  writeFileSync(join(folder, 'новый.txt'), '');
  writeFileSync(join(folder, '.git/handshake'), JSON.stringify(HANDSHAKE));
  writeFileSync(join(folder, '.git/page.pdf'), PDF);
  const toolbox = await bundleSamplePlugin('toolbox', makeFolder({}), toolboxManifest());
  const bridges = await bundleSamplePlugin('bridges', makeFolder({}), bridgesManifest());
  for (const sample of [toolbox, bridges]) cpSync(makeFolder(PROCESSES_FILES), sample.folder, { recursive: true });
  const docker = await bundleSamplePlugin('docker', makeFolder({}), dockerManifest());
  const tools = makeFolder({ docker: `#!/bin/sh\necho '${JSON.stringify([INSPECTION])}'\n` });
  chmodSync(join(tools, 'docker'), 0o755);
  const temporary = makeFolder({});
  const application = await startApplication({
    folder,
    builtinPackages: [toolbox, bridges, docker].map((sample) => sample.folder),
    // The programs of the last test's terminals still run when the window closes.
    settings: { terminalConfirmOnClose: false },
    environment: { TMPDIR: temporary, PATH: `${tools}:${process.env['PATH']}` },
  });
  const panel = application.page.locator('[data-plugin-view="toolbox"]');
  const status = async () => JSON.parse((await panel.locator('p[role=status]').textContent())!);
  async function press(name: string) {
    if (!(await panel.isVisible())) await application.page.locator('[data-panel-key="toolbox:toolbox"]').click();
    const [turn] = await status();
    await panel.getByRole('button', { name, exact: true }).click();
    await expect.poll(async () => (await status())[0], patience).toBe(turn + 1);
    return (await status())[1];
  }
  const launchRoots = () => readdirSync(temporary).filter((name) => name.startsWith('vorn-native-'));
  const dispose = () => application[Symbol.asyncDispose]();
  return { application, folder, panel, press, launchRoots, [Symbol.asyncDispose]: dispose };
});

test(
  'a tool runs in the project; it and a sidecar get a typed secret that their plugin never hears',
  long,
  async () => {
    const { application, folder, panel, press, launchRoots } = await running();
    const { once, streamed, paths } = await press('Status');
    expect([once, streamed]).toEqual([expect.stringMatching(/\schanged\.txt/), once]);
    expect(paths).toEqual(Array(2).fill('src/a.c and . and <path>/b.c\n'));

    await press('Start');
    await panel.getByLabel('Token').pressSequentially(SECRET);
    const backwards = SECRET.split('').toReversed().join('');
    expect(await press('Bind')).toEqual({
      typed: backwards,
      stored: backwards,
      length: SECRET.length,
      echoed: expect.stringContaining('secret_echo_detected'),
      streamed: expect.stringMatching(/^(token )?secret_echo_detected$/),
      printed: 'starting\n<[redacted]>\n',
    });

    await press('Tell');
    const heard = readFileSync(join(folder, '.git/heard'), 'utf8');
    expect(heard).toContain('Bearer [redacted]');
    const stored = readdirSync(application.userData, { recursive: true, encoding: 'utf8' })
      .map((name) => join(application.userData, name))
      .filter((file) => statSync(file, { throwIfNoEntry: false })?.isFile() && !file.includes('/browser/'))
      .map((file) => readFileSync(file, 'latin1'));
    const halves = [SECRET.slice(0, 10), SECRET.slice(10)];
    const texts = [heard, application.output, ...stored];
    expect(halves.filter((half) => texts.some((text) => text.includes(half)))).toEqual([]);
    await press('Stop');
    await expect.poll(launchRoots, patience).toEqual([]);
  },
);

test("the product's plugin gets the projection of a container's inspection, and no value of it", long, async () => {
  const { application } = await running();
  await application.page.locator('[data-panel-key="docker:details"]').click();
  const panel = application.page.locator('[data-plugin-view="docker"]');
  const text = (await panel.locator('p[role=status]').textContent(patience))!;
  await application.takePicture('plugin-projection');
  expect(text).not.toMatch(/hunter2|plain-value|someone/);
  const { details, redacted, byExec, withoutView, unnamed } = JSON.parse(text);
  for (const { projection } of [details, byExec]) {
    expect(projection.dto).toMatchObject({
      id: 'abc123',
      ports: [{ container: '80/tcp', host: '0.0.0.0:8080' }],
      mounts: [{ destination: '/srv', readOnly: true }],
      environment: [{ name: 'DB_PASSWORD' }, { name: 'MODE' }],
    });
  }
  expect(redacted.projection.dto.Config.Env[0]).toMatch(/^DB_PASSWORD=/);
  expect(withoutView).toContain('sensitive_text_view_required');
  expect(unnamed).toEqual({ code: 0, stdout: '', stderr: '' });
});

test(
  'a plugin colours the explorer from git, runs tools, launches terminals, gives its sidecar a typed secret and draws a PDF page',
  long,
  async () => {
    const { application, folder } = await running();
    const { page } = application;
    const editing = new Editing(application);
    const report = async (name: string): Promise<Record<string, unknown>> => {
      const file = join(folder, `.git/${name}.json`);
      await expect.poll(() => existsSync(file), { timeout: 60_000 }).toBe(true);
      return JSON.parse(readFileSync(file, 'utf8'));
    };
    const coloured = (mark: string) => page.locator(`.tree-row.git-${mark} .tree-name`).allTextContents();

    await editing.run('Sample: Show git status');
    expect(await report('status')).toEqual({
      shown: [false, true],
      remote: 'https://example.test/notes.git',
      problems: [],
    });
    await expect
      .poll(() => Promise.all([coloured('modified'), coloured('added')]))
      .toEqual([['changed.txt'], ['новый.txt']]);

    await editing.run('Sample: Run tools');
    expect(await report('run')).toEqual({
      slept: -1,
      catEnded: 0,
      heard: 'purr',
      status: expect.stringContaining('changed.txt'),
      written: 'a line',
      hasGit: true,
    });

    await editing.run('Sample: Connect');
    const field = page.locator('.app-modal input[type=password]');
    await field.fill('open sesame');
    await field.press('Enter');
    const connected = await report('connect');
    expect(connected).toEqual({
      isReady: true,
      draft: 'prompt-1',
      pid: expect.any(Number),
      backwards: 'emases nepo',
      unasked: expect.stringMatching(/consent_required|action_context/),
    });

    await editing.run('Sample: Launch a terminal');
    expect(await report('terminal')).toEqual({
      revealed: true,
      second: expect.stringMatching(/consent_required|action_context/),
    });
    const job = page.locator('.terminal-tab').getByText('job-42');
    await job.waitFor();
    await editing.tab('Sample job').getByTitle('Close').click();
    await editing.tab('Sample job').waitFor({ state: 'detached' });
    await editing.run('Sample: Show the terminal');
    expect(await report('reveal')).toBe(true);
    await job.waitFor();

    await editing.run('Sample: Type a line');
    expect(await report('line')).toBeNull();
    await page.locator('.terminal-tab').getByText('line-42').waitFor();
    await editing.run('Sample: Launch an operation');
    expect(await report('operation')).toBeNull();
    await page.locator('.terminal-tab').getByText('git version').waitFor();

    await page.locator('[data-panel-key="bridges:page"]').click();
    const canvas = page.locator('canvas:has(+ p)');
    await expect.poll(() => page.locator('canvas + p').textContent(), patience).toBe('Tide');
    type Canvas = { getContext(kind: '2d'): { getImageData(...area: number[]): { data: Iterable<number> } } };
    const corner = await canvas.evaluate((node) => [
      ...(node as unknown as Canvas).getContext('2d').getImageData(2, 2, 1, 1).data,
    ]);
    expect(corner).toEqual([255, 0, 0, 255]);

    expect(isProcessAlive(connected['pid'] as number)).toBe(true);
    await switchPlugin(application, 'bridges', false);
    await expect.poll(() => isProcessAlive(connected['pid'] as number), patience).toBe(false);
    await expect.poll(() => coloured('modified')).toEqual([]);
  },
);

test('a sidecar is stopped, helped by a child, killed into quarantine; a closed window leaves none', long, async () => {
  const { application, press, launchRoots } = await running();
  const stopped = await press('Start');
  expect([isProcessAlive(stopped), launchRoots().length]).toEqual([true, 1]);
  await press('Stop');
  await expect.poll(() => [isProcessAlive(stopped), launchRoots()], patience).toEqual([false, []]);
  expect(await press('Framed')).toEqual({
    code: 0,
    answer: expect.objectContaining({ ok: true, correlationId: 'c1', value: { pid: expect.any(Number) } }),
  });

  const left = [await press('Start'), await press('Grandchild')];
  for (let crash = 0; crash < 5; crash++) {
    const pid = await press('Start');
    expect(pid).toBeGreaterThan(1);
    process.kill(pid, 'SIGKILL');
    expect(await press('Await end')).toBe(-1);
  }
  expect(await press('Start')).toContain('quarantined');

  expect(left.map(isProcessAlive)).toEqual([true, true]);
  await application.person.close((await application.person.windows())[0]!);
  expect(await application.ended()).toBe(0);
  await expect.poll(() => [left.filter(isProcessAlive), launchRoots()], patience).toEqual([[], []]);
});
