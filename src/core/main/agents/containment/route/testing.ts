/** Real sandboxes for tests, on machines where no user's service manager runs. */
import { chmodSync, existsSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { release } from 'node:os';
import path from 'node:path';
import { program } from '#test/program.ts';
import { containmentBackendFor } from '../backends/backend.ts';
import { createLinuxDescriptorAudit } from '../backends/descriptor-audit.ts';
import type { ContainedProbes } from '../backends/process-probes.ts';
import { versionOf } from '../backends/probes.ts';
import type { ContainmentBackend, ContainmentProfile } from '../../../platform/containment/contract.ts';
import type { ContainedRuntime } from './contract.ts';

/** Confines with the real bubblewrap. The stand-in for `systemd-run` only starts the command. */
export function testBackend(folder: string): ContainmentBackend {
  // This looks up the real program on the machine, so its version below is asked of the program
  // itself.
  const bwrap = program('bwrap');
  const scope = path.join(folder, 'systemd-run');
  // The script drops its arguments up to and including the first `--` and then becomes the rest:
  // `--scope -- bwrap x` runs `bwrap x`. Through `exec` the command keeps the pid of the script,
  // so a walk from that pid still finds it.
  writeFileSync(scope, '#!/bin/sh\nwhile [ "$1" != -- ]; do shift; done\nshift\nexec "$@"\n');
  // `writeFileSync` gives a new file no execute permission, so without this step it could not be
  // started.
  chmodSync(scope, 0o755);
  return containmentBackendFor('linux', {
    tool: (name) =>
      name === 'bwrap' ? { path: bwrap, version: versionOf(bwrap, name) } : { path: scope, version: '252' },
    kernelObject: () => true,
  })!;
}

/** Without a scope, a run is what descends from its first process. */
async function descendants(pid: number): Promise<number[]> {
  // The kernel lists direct children with spaces between, as in `12 15 `, and the filter drops the
  // empty piece at the end. A process that is gone has no children here.
  const children = await readFile(`/proc/${pid}/task/${pid}/children`, 'latin1').catch(() => '');
  const below = await Promise.all(children.split(' ').filter(Boolean).map(Number).map(descendants));
  // Looked up after the walk below it: for 10 with the children 12 and 15, of which 12 has ended
  // without children, the answer is [10, 15].
  return existsSync(`/proc/${pid}`) ? [pid, ...below.flat()] : below.flat();
}

/**
 * Both probes use the same walk, so they agree on which processes belong to a run.
 */
export const TEST_PROBES: ContainedProbes = {
  tree: { survivors: (pid) => descendants(pid) },
  descriptors: createLinuxDescriptorAudit('/proc', (_label, _proc, rootPid) => descendants(rootPid)),
};

export function testProfile(backend: ContainmentBackend, change: Partial<ContainmentProfile> = {}): ContainmentProfile {
  // `change` comes last and replaces whole fields: a `network` given there must bring its own
  // `operationIds`.
  return {
    backendId: backend.backendId,
    auditDigest: backend.attest(release())!.auditDigest,
    workspaceView: 'isolated-read-write',
    network: { mode: 'none', operationIds: [] },
    ...change,
  };
}

/** Runs a script with this very Node. */
export function testRuntime(
  profile: ContainmentProfile,
  script: string,
  change: Partial<ContainedRuntime> = {},
): ContainedRuntime {
  return {
    profile,
    operationId: 'agent.run',
    runtimeId: 'node',
    runtimeClosure: ['/usr', path.dirname(process.execPath)],
    executable: process.execPath,
    argv: ['--eval', script],
    operationEnv: {},
    deadlineMs: 60_000,
    auth: profile.network.mode === 'none' ? 'none' : 'host-model-gateway',
    ...change,
  };
}
