/*
 * Runs callUsageProbe against a real shell script and checks both the outcome and that the process
 * is gone afterwards. The script echoes the line it is given, so each case's input is also the
 * tool's answer. The codec written here recognises the greeting and cuts the echo out of the
 * output, while spawning and process execution are the real ones.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '#core/main/filesystem/testing/temporary-folder.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { createProcessExecution } from '#core/main/platform/process/process-execution.ts';
import { spawnDirectly } from '#core/main/platform/process/supervised-child.ts';
import type { HostCodec } from '#core/main/plugin-host/services/contract.ts';
import { USAGE_DESCRIPTOR, USAGE_SNAPSHOT } from '#core/main/plugin-host/services/testing.ts';
import { createNativeUsageToolBindings } from '#core/main/plugin-host/services/usage/tools.ts';
import { callUsageProbe } from './usage-probe.ts';

/** Once it has greeted, the tool writes back what it is asked. */
const TOOL = `#!/bin/sh
if [ "$1" = --version ]; then echo v1; exit; fi
echo $$ > pid
echo hello
read line
echo "$line"
if [ \${#line} -gt 200 ]; then exec sleep 60; fi
`;

/**
 * Sets up a fresh folder with the script in it and returns a function that makes the call, along
 * with the place of the pid file.
 */
function useTool(input: string) {
  const homeDir = temporaryFolder();
  const tool = path.join(homeDir, 'sample-tool');
  writeFileSync(tool, TOOL);
  chmodSync(tool, 0o755);
  const [probe] = USAGE_DESCRIPTOR.probes;
  const [contract] = probe!.contracts;
  const codec: HostCodec = {
    async run({ operation, bytes }) {
      const text = new TextDecoder().decode(bytes);
      // Ready means the greeting and nothing else, so the input is held back until the tool has
      // greeted.
      if (operation === 'ready') return { ok: true, facts: { ready: text === 'hello\n' }, bytes: new Uint8Array() };
      // The second line is the echo: "hello\n{}\n" gives "{}".
      return { ok: true, facts: {}, bytes: new TextEncoder().encode(text.split('\n')[1]) };
    },
  };
  const { executeProcess: execute } = createProcessExecution();
  const call = (): ReturnType<typeof callUsageProbe> =>
    callUsageProbe(
      null,
      {
        recipe: {
          probe: probe!,
          contract: contract!,
          operation: { ...contract!.operations[0]!, input: `${input}\n`, captureBytes: 200 },
          codec,
          assertCurrent() {},
        },
        execute,
        homeDir,
        workspaceDir: null,
        path: process.env['PATH']!,
        bindings: createNativeUsageToolBindings({ execute, path: homeDir }),
      },
      { installationId: 'one', flightOwner: {}, spawn: spawnDirectly, environment: {} },
    );
  // The script writes its pid into its working folder, which is homeDir because workspaceDir is
  // null.
  return { call, pidFile: path.join(homeDir, 'pid') };
}

const answer = JSON.stringify(USAGE_SNAPSHOT);
test.each<[string, string, object]>([
  ['is asked and answers', answer, { outcome: 'ok', value: USAGE_SNAPSHOT }],
  ['answers something else', '{}', { outcome: 'rejected', code: 'usage_unreadable' }],
  ['says too much', answer.repeat(2), { outcome: 'rejected', code: 'usage_output_limit' }],
])('a tool that %s', async (_case, input, outcome) => {
  const { call, pidFile } = useTool(input);
  expect(await call()).toMatchObject(outcome);
  // In the long case exec keeps the shell's pid for sleep, so this pid still names the process
  // that would otherwise stay for a minute.
  const pid = Number(readFileSync(pidFile, 'utf8'));
  await vi.waitFor(() => expect(isProcessAlive(pid)).toBe(false));
});
