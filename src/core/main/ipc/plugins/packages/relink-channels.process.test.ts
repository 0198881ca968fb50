/*
 * Follows one plugin's tool through denial, an undeclared name, a cancelled dialog, linking,
 * status and unlinking. A shell script plays the picked program and leaves a file when it runs, so
 * the test can prove that refused requests started nothing. The permission is changed through the
 * same API that a window uses.
 */
import { chmodSync, existsSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { NATIVE_MANIFEST, sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { createProcessExecution } from '../../../platform/process/process-execution.ts';
import { startPluginTestHost } from '../../../plugin-host/manager/testing.ts';

test('a plugin that may run programs relinks its tool to a picked one; a denied one gets no dialog and no run', async () => {
  const { tools, operations } = NATIVE_MANIFEST.nativeOperations!;
  // Keeps the sample operation but fixes its arguments to one literal, and clears the parameters
  // and bindings that went with the old ones.
  const status = { ...operations[0], argv: [{ literal: 'status' }], params: undefined, bindings: undefined };
  const manifest = {
    capabilities: ['exec'],
    nativeProfiles: [sampleNativeProfile()],
    nativeOperations: { tools, operations: [status] },
  };
  const { api, shell, host } = await startPluginTestHost({ vcs: manifest });
  // The test host has no built execution thread.
  vi.spyOn(host.processes, 'executeProcess').mockImplementation(createProcessExecution().executeProcess);
  await api.pluginsSetEnabled('vcs', true);
  // Asks for a new listing each time, so no principal from before a permission decision is used
  // after it.
  const bearer = async () => (await api.pluginsRuntimeList())[0]!.principal!;
  // Any run creates `git.ran`. A version is printed for `--version` alone; with other arguments
  // the script ends with a failure.
  const folder = makeFolder({ git: '#!/bin/sh\n: > "$0.ran"\n[ "$1" = --version ] && echo "git version 2.47.1"\n' });
  const program = path.join(folder, 'git');
  chmodSync(program, 0o755);
  const openDialog = (shell.answers.openDialog = vi.fn((): string[] | null => [program]));
  shell.answers.messageBox = () => 0;
  async function decide(decision: 'grant' | 'deny'): Promise<void> {
    // Digest and generation are read again for each decision, so the second does not rest on
    // values from before the first.
    const { packageDigest, generation } = (await api.pluginsPermissions('vcs'))!;
    await api.pluginsPermissionDecide('vcs', 'exec', decision, packageDigest, generation);
  }

  await decide('deny');
  await expect(api.pluginToolRelink(await bearer(), 'git')).rejects.toThrow();
  await decide('grant');
  expect(await api.pluginToolRelink(await bearer(), 'other')).toEqual({ ok: false, code: 'tool_relink_undeclared' });
  // Neither the denied request nor the undeclared name has opened a dialog or run the program.
  expect([openDialog.mock.calls.length, existsSync(`${program}.ran`)]).toEqual([0, false]);

  // Null stands for a cancelled dialog, once. The next call falls back to the program's path.
  openDialog.mockReturnValueOnce(null);
  expect(await api.pluginToolRelink(await bearer(), 'git')).toEqual({ ok: false, code: 'tool_relink_cancelled' });
  const bound = { ok: true, value: { bound: true, version: '2.47.1' } };
  expect(await api.pluginToolRelink(await bearer(), 'git')).toEqual(bound);
  // The status repeats what linking answered, so the link outlasts the request that made it.
  expect(await api.pluginToolRelinkStatus(await bearer(), 'git')).toEqual(bound);
  expect(await api.pluginToolUnlink(await bearer(), 'git')).toEqual({ ok: true, value: { unlinked: true } });
}, 60_000);
