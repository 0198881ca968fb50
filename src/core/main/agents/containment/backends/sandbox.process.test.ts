/*
 * Starts a real `bwrap` through the Linux backend and lets a script inside report what it can see
 * and write. The probes name the `bwrap` found on this machine and a small shell script in place
 * of `systemd-run`. The report comes back as JSON on the standard output and is compared as a
 * whole.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { containedLaunchEnvironment } from '../launch/environment.ts';
import { containmentBackendFor } from './backend.ts';
import { versionOf } from './probes.ts';

/**
 * Without `bwrap` in PATH this is undefined, and the test is skipped.
 */
const bwrap = (process.env['PATH'] ?? '')
  .split(delimiter)
  .map((folder) => join(folder, 'bwrap'))
  .find((file) => existsSync(file));

/**
 * `attempt` turns a refusal into its error code, so one failed step doesn't stop the others. The
 * relative paths work because the sandbox starts the program in the workspace.
 */
const SCRIPT = `
const { readdirSync, writeFileSync } = require('node:fs');
const attempt = (work) => { try { return work() ?? 'done'; } catch (error) { return error.code; } };
const interfaces = Object.keys(require('node:os').networkInterfaces());
console.log(JSON.stringify({
  root: readdirSync('/').sort(),
  interfaces: interfaces.filter((name) => name !== 'lo'),
  project: attempt(() => readdirSync(process.argv[2])),
  git: attempt(() => writeFileSync('.git/config', 'x')),
  file: attempt(() => writeFileSync('made.txt', 'x')),
  bus: process.env.XDG_RUNTIME_DIR ?? null,
}));
`;

test.skipIf(bwrap === undefined)(
  'a contained script sees no network and no project, and writes its workspace only',
  () => {
    // The `project` folder does exist on the host, so ENOENT inside means that it is hidden, not
    // that it was never made.
    const folder = temporaryFolder();
    const at = (name: string): string => join(folder, name);
    for (const name of ['workspace/.git', 'home', 'tmp', 'project']) mkdirSync(at(name), { recursive: true });
    writeFileSync(at('workspace/run.cjs'), SCRIPT);
    // No user's service manager runs in tests: this one only starts the command.
    writeFileSync(at('systemd-run'), '#!/bin/sh\nwhile [ "$1" != -- ]; do shift; done\nshift\nexec "$@"\n');
    chmodSync(at('systemd-run'), 0o755);
    const path = bwrap ?? '';
    const backend = containmentBackendFor('linux', {
      tool: (name) =>
        name === 'bwrap' ? { path, version: versionOf(path, name) } : { path: at('systemd-run'), version: '252' },
      kernelObject: () => true,
    });
    // `/usr` has to come first, because the links `/usr`, `/lib` and `/bin` in the sandbox lead to
    // `runtime/0`. The folder of Node is added so that Node can be started even when it is
    // installed outside `/usr`.
    const command = backend?.enclose(
      { file: process.execPath, argv: ['run.cjs', at('project')] },
      {
        workspaceRoot: at('workspace'),
        ephemeralHome: at('home'),
        privateTemp: at('tmp'),
        runtimeClosure: ['/usr', dirname(process.execPath)],
        readOnlyWithin: [at('workspace/.git')],
      },
    );
    // The variable is set on purpose: otherwise a null `bus` would not show that the sandbox
    // removed it.
    const env = {
      ...containedLaunchEnvironment({ platform: 'linux', operationEnv: {} }),
      XDG_RUNTIME_DIR: '/run/user/0',
    };
    const { stdout, stderr } = spawnSync(command?.file ?? '', command?.argv ?? [], { env, encoding: 'utf8' });
    // Checked before the output is parsed, so a failed start shows its own message and not a JSON
    // error.
    expect(stderr).toBe('');
    // The list of the root is exact, so one more host folder fails the test. EROFS shows that the
    // read-only `.git` lies over the writable workspace.
    expect(JSON.parse(stdout)).toEqual({
      root: ['bin', 'dev', 'home', 'lib', 'lib64', 'proc', 'runtime', 'tmp', 'usr', 'workspace'],
      interfaces: [],
      project: 'ENOENT',
      git: 'EROFS',
      file: 'done',
      bus: null,
    });
    // Read from the host: the workspace inside is the real folder and not a copy.
    expect(readFileSync(at('workspace/made.txt'), 'utf8')).toBe('x');
  },
);
