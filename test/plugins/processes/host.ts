/*
 * Starts a plugin test host that runs real programs, with one package installed under two ids. The
 * package files are written first, then each plugin is enabled and its missing permissions are
 * granted, and last a secret is stored for "tools". The result carries the bearer of both plugins,
 * so that a test can act as the owner or as a stranger. Output and exits are gathered in shared
 * objects that go on filling while the test runs.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished, vi } from 'vitest';
import type { ServiceExit } from '#contracts/plugin-api/sidecars/answers.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { HostServices } from '#core/main/bootstrap/feature.ts';
import { startPluginTestHost } from '#core/main/plugin-host/manager/testing.ts';
import { bundled } from '#test/bundled.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { PROCESSES_FILES, PROCESSES_MANIFEST } from './package.ts';

export const SECRET = 'correct-horse-battery';

/**
 * Returns the principal with which a running plugin makes its calls. A plugin that is missing or
 * did not start throws, with its error in the message.
 */
export async function bearerOf(api: HostApi, id: string): Promise<string> {
  const entry = (await api.pluginsRuntimeList()).find((one) => one.id === id);
  if (!entry?.principal) throw new Error(`${id} does not run: ${JSON.stringify(entry?.error)}`);
  return entry.principal;
}

function write(file: string, text: string): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
}

/** The real one, for a host that starts programs. */
export function placeExecutionThread(host: Pick<HostServices, 'worker'>): void {
  const thread = new URL('../../../src/core/main/platform/process/thread/process-exec.worker.ts', import.meta.url);
  // Puts a one-line module where the host looks for its worker. That module imports the bundled
  // thread by its URL.
  write(fileURLToPath(host.worker('process-exec')), `import(${JSON.stringify(bundled(thread).href)});`);
}

/** The whole host with the real execution thread, and the package switched on twice: as "tools" and as "other". */
export async function startProcessHost(manifest: object = {}) {
  // The merge is shallow: a nativeProfiles given by a test replaces the whole list.
  const whole = { ...PROCESSES_MANIFEST, ...manifest };
  const started = await startPluginTestHost({ tools: whole, other: whole });
  const { api, host, shell } = started;
  placeExecutionThread(host);
  // Answers each message box with button 0, so that no dialog holds up the start.
  shell.answers.messageBox = () => 0;
  for (const id of ['tools', 'other']) {
    for (const [name, text] of Object.entries(PROCESSES_FILES))
      write(path.join(host.userDataDirectory, 'plugins', id, name), text);
  }
  for (const id of ['tools', 'other']) {
    await api.pluginsSetEnabled(id, true);
    for (const { capability } of (await api.pluginsPermissions(id))!.rows.filter(({ permitted }) => !permitted)) {
      // Digest and generation are read again for each grant, so that a decision never rests on
      // values from before the previous one.
      const { packageDigest, generation } = (await api.pluginsPermissions(id))!;
      await api.pluginsPermissionDecide(id, capability, 'grant', packageDigest, generation);
    }
  }
  const temporary = makeFolder({});
  // A fresh temporary folder per host lets launchRoots see only what was left there during this
  // test.
  vi.stubEnv('TMPDIR', temporary);
  onTestFinished(() => void vi.unstubAllEnvs());
  const printed: Record<string, string> = {};
  const exits: ServiceExit[] = [];
  api.onServiceOutput(({ id, chunk }) => (printed[id] = (printed[id] ?? '') + chunk));
  api.onServiceExit((exit) => exits.push(exit));
  // Keys are stored under "tools:", so the plugin "other" has no secret of its own from here.
  const store = (key: string, value: string) =>
    host.contexts.run(started.page, () => host.secrets.set(`tools:${key}`, value));
  await store('token', SECRET);
  const launchRoots = (): string[] => readdirSync(temporary).filter((name) => name.startsWith('vorn-native-'));
  return {
    ...started,
    printed,
    exits,
    store,
    launchRoots,
    bearer: await bearerOf(api, 'tools'),
    other: await bearerOf(api, 'other'),
  };
}
