/*
 * Runs two plugin packages in one application over a small git repository: one starts tools and a
 * sidecar, the other calls docker, which here is a script that prints a fixed inspection. The
 * tests press buttons in a panel and read its status line, a JSON pair of a turn counter and the
 * result of the last press. From there they check what plugins learn, what is left on disk and
 * which processes stay alive. The last test closes the application, so it has to stay at the end.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, cpSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { startApplication } from '../../driver/application.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { startOnce } from '../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../plugins/bundle.ts';
import { HANDSHAKE, PROCESSES_FILES, PROCESSES_MANIFEST } from '../../plugins/processes/package.ts';
import { program } from '../../program.ts';

const SECRET = 'correct-horse-battery';
const patience = { timeout: 60_000 };
const long = { timeout: 300_000 };

/** The package of the process tests, with git's status as a stream too, and a slot that takes a stored secret. */
function toolboxManifest(): Partial<PluginManifest> {
  // Copied through JSON, because the manifest is imported and the lines below change it in depth.
  const manifest = JSON.parse(JSON.stringify(PROCESSES_MANIFEST));
  const { operations } = manifest.nativeOperations;
  operations.push({ ...operations[0], id: 'statusStream', stdout: { mode: 'text-stream-log' } });
  manifest.sidecars[0].operations[0].bindingSlots[0].refKinds = ['SecretRef', 'SecretDraftRef'];
  return manifest;
}

/**
 * Holds values that must not reach the plugin, two environment values and a path in a home folder,
 * next to ones that may, such as the port and the mount's destination.
 */
const INSPECTION = {
  Id: 'abc123',
  Config: { User: 'web', WorkingDir: '/srv', Env: ['DB_PASSWORD=hunter2-hunter2', 'MODE=plain-value'] },
  Mounts: [{ Type: 'bind', Source: '/home/someone/site', Destination: '/srv', Mode: 'ro', RW: false }],
  NetworkSettings: { Ports: { '80/tcp': [{ HostIp: '0.0.0.0', HostPort: '8080' }] } },
};

function dockerManifest(): Partial<PluginManifest> {
  // Both operations run the same "docker inspect" and differ in nothing but their id. With the
  // general profile that makes three: process.exec, process.exec.container-details and
  // process.exec.inspect-redacted.
  const ids = ['container-details', 'inspect-redacted'];
  // The cast is for the type checker alone; the value stays the platform that the tests run on.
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

/** Both samples in a repository, with a stand-in for docker. */
const running = startOnce(async () => {
  const folder = makeFolder({ 'src/notes.txt': '' });
  for (const line of ['init -q', 'add .']) execFileSync(program('git'), line.split(' '), { cwd: folder });
  // Inside .git the file does not show up in the status that the first test reads.
  writeFileSync(join(folder, '.git/handshake'), JSON.stringify(HANDSHAKE));
  const sample = await bundleSamplePlugin('toolbox', makeFolder({}), toolboxManifest());
  cpSync(makeFolder(PROCESSES_FILES), sample.folder, { recursive: true });
  const docker = await bundleSamplePlugin('docker', makeFolder({}), dockerManifest());
  // The script ignores its arguments and prints the inspection as an array of one, the form in
  // which docker inspect answers. The JSON stands in single quotes, so INSPECTION must not contain
  // one.
  const tools = makeFolder({ docker: `#!/bin/sh\necho '${JSON.stringify([INSPECTION])}'\n` });
  chmodSync(join(tools, 'docker'), 0o755);
  // A temporary folder of its own, so that launchRoots counts what this application made and
  // nothing from other runs.
  const temporary = makeFolder({});
  const application = await startApplication({
    folder,
    builtinPackages: [sample.folder, docker.folder],
    environment: { TMPDIR: temporary, PATH: `${tools}:${process.env['PATH']}` },
  });
  const panel = application.page.locator('[data-plugin-view="toolbox"]');
  const status = async () => JSON.parse((await panel.locator('p[role=status]').textContent())!);
  // Opens the panel if need be, then waits for the counter to go up by exactly one, say from 3 to
  // 4, before it returns the result. Without the counter, a result equal to the last one could not
  // be told from an old one.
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
    // The streamed output has to equal the output that came in one piece, which in turn has to
    // name the added file.
    expect([once, streamed]).toEqual([expect.stringMatching(/\ssrc\/notes\.txt/), once]);
    expect(paths).toEqual(Array(2).fill('src/a.c and . and <path>/b.c\n'));

    await press('Start');
    await panel.getByLabel('Token').pressSequentially(SECRET);
    // The sidecar answers with the secret reversed. That proves it received the text, without
    // sending back the text itself, which is reported as an echo.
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
    // Reads each file below the user data except the browser's own. A file may vanish between the
    // listing and the look at it, which gives undefined instead of an error. As latin1 each byte
    // becomes one character, so binary files can be searched as well.
    const stored = readdirSync(application.userData, { recursive: true, encoding: 'utf8' })
      .map((name) => join(application.userData, name))
      .filter((file) => statSync(file, { throwIfNoEntry: false })?.isFile() && !file.includes('/browser/'))
      .map((file) => readFileSync(file, 'latin1'));
    // Searching for "correct-ho" and "rse-battery" separately also finds a secret that was cut in
    // two at that place or stored in part.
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
  // Checked on the raw text before it is parsed, so it covers each field of the answer, also those
  // that are not looked at below.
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

  // These two stay running through the crashes below and are looked at again afterwards.
  const left = [await press('Start'), await press('Grandchild')];
  for (let crash = 0; crash < 5; crash++) {
    const pid = await press('Start');
    // A guard before the kill: a refusal would be text and fail here, and 0 or a negative number
    // would signal a whole process group.
    expect(pid).toBeGreaterThan(1);
    process.kill(pid, 'SIGKILL');
    // Waits until the plugin has heard of the death, so that the crashes are counted one after the
    // other.
    expect(await press('Await end')).toBe(-1);
  }
  expect(await press('Start')).toContain('quarantined');

  // Quarantine refuses new starts but leaves alone what was already running. It is the closing of
  // the window that ends these two.
  expect(left.map(isProcessAlive)).toEqual([true, true]);
  expect(await application.close()).toBe(0);
  await expect.poll(() => [left.filter(isProcessAlive), launchRoots()], patience).toEqual([[], []]);
});
