/*
 * Checks the containment backends for Linux and macOS with probes that answer from fixed tables,
 * so neither platform nor its tools need to be present. Enclosing is judged by the command line it
 * returns or by the code of its refusal, and attesting by the concerns it lists and by its digest.
 * The tests start from one complete enclosure and one full set of tools, and each varies only what
 * it is about.
 */
import { expect, test } from 'vitest';
import type { Enclosure } from '../../../platform/containment/contract.ts';
import { containmentBackendFor } from './backend.ts';
import type { ContainmentProbes, ToolReport } from './contract.ts';

/**
 * Two values are odd on purpose: the quotes in a runtime root have to survive or be escaped, and
 * the trailing slash after .git has to be gone from the results.
 */
const ENCLOSURE: Enclosure = {
  workspaceRoot: '/g/workspace',
  ephemeralHome: '/g/home',
  privateTemp: '/g/tmp',
  runtimeClosure: ['/usr', '/opt/"node"'],
  sealedInputs: ['/sealed'],
  readOnlyWithin: ['/g/workspace/.git/'],
  label: 'a1',
};

/**
 * Version 0.10.0 is accepted and 0.7.9 further down is too old, which holds only if the parts are
 * compared as numbers; as text 0.10.0 would sort first.
 */
const TOOLS: Readonly<Record<string, ToolReport>> = {
  'sandbox-exec': { path: '/usr/bin/sandbox-exec', version: '' },
  'systemd-run': { path: '/usr/bin/systemd-run', version: 'systemd 252 (252.38-1)' },
  bwrap: { path: '/usr/bin/bwrap', version: 'bubblewrap 0.10.0' },
};

function backendOf(
  platform: NodeJS.Platform,
  tools: Readonly<Record<string, ToolReport>> = TOOLS,
  missingObject?: string,
) {
  // A tool that is not in the table is reported as null. Without a missingObject every kernel
  // object counts as present.
  const probes: ContainmentProbes = {
    tool: (name) => tools[name] ?? null,
    kernelObject: (name) => name !== missingObject,
  };
  const backend = containmentBackendFor(platform, probes);
  if (backend === null) throw new Error(`no backend on ${platform}`);
  return backend;
}

test('on Linux the folders are mounted under fixed names, the read-only ones over the workspace', () => {
  // The program lies in the second runtime root, so its path has to turn into /runtime/1/bin/node,
  // the name it has inside.
  const command = { file: '/opt/"node"/bin/node', argv: ['a.js'] };
  const { file, argv } = backendOf('linux').enclose(command, ENCLOSURE);
  expect(file).toBe('/usr/bin/systemd-run');
  expect(argv.slice(0, 5)).toEqual(['--user', '--scope', '--quiet', '--collect', '--unit=vorn-agent-a1']);
  // The order matters: a later mount covers an earlier one. If .git were bound before the
  // workspace, the writable workspace would hide it. Flags before the first --ro-bind are not
  // compared here.
  expect(argv.slice(argv.indexOf('--ro-bind'))).toEqual([
    '--ro-bind',
    '/usr',
    '/runtime/0',
    '--ro-bind',
    '/opt/"node"',
    '/runtime/1',
    '--ro-bind',
    '/sealed',
    '/inputs/0',
    '--bind',
    '/g/workspace',
    '/workspace',
    '--bind',
    '/g/home',
    '/home',
    '--bind',
    '/g/tmp',
    '/tmp',
    '--ro-bind',
    '/g/workspace/.git',
    '/workspace/.git',
    '--chdir',
    '/workspace',
    '--',
    '/runtime/1/bin/node',
    'a.js',
  ]);
});

test('on macOS programs start from the closure only, and the last rule keeps the metadata read-only', () => {
  const backend = backendOf('darwin');
  const { argv } = backend.enclose({ file: '/usr/bin/env', argv: ['x'] }, ENCLOSURE);
  // On macOS the command keeps its own paths, since nothing is mounted under another name. The
  // profile is the text in argv[1].
  expect(argv.slice(2)).toEqual(['--', '/usr/bin/env', 'x']);
  // The quotes in the path need backslashes, or they would end the string inside the profile.
  expect(argv[1]).toContain(String.raw`(allow process-exec* (subpath "/usr") (subpath "/opt/\"node\""))`);
  // The dollar sign pins the deny rule to the very end. The last matching rule wins, so an allow
  // for the workspace after it would make .git writable again.
  expect(argv[1]).toMatch(
    /\(allow file-write\* \(subpath "\/g\/workspace"\) \(subpath "\/g\/home"\) \(subpath "\/g\/tmp"\)\) \(deny file-write\* \(subpath "\/g\/workspace\/\.git"\)\)$/,
  );
  expect(backend.view?.(ENCLOSURE)).toEqual({ workspace: '/g/workspace', home: '/g/home', temp: '/g/tmp' });
  // A program in the writable workspace is refused, for the run could have written it itself.
  expect(() => backend.enclose({ file: '/g/workspace/run', argv: [] }, ENCLOSURE)).toThrow(
    expect.objectContaining({ code: 'containment_backend_path_outside_enclosure' }),
  );
});

// The first row is wrong in two ways and so fixes which one is reported. The next two tell real
// containment from a shared prefix: the workspace is not inside itself, and /g/workspace2 only
// begins with the same letters.
test.each<[Partial<Enclosure>, string]>([
  [{ runtimeClosure: [], workspaceRoot: 'x' }, 'the enclosure names no runtime closure'],
  [{ readOnlyWithin: ['/g/workspace/'] }, 'read-only root /g/workspace/ is not inside the isolated workspace'],
  [{ readOnlyWithin: ['/g/workspace2'] }, 'read-only root /g/workspace2 is not inside the isolated workspace'],
  [{ readOnlyWithin: ['/g/workspace/../home'] }, 'root /g/workspace/../home is not canonical'],
  [{ sealedInputs: ['/'] }, 'root / is not canonical'],
  [{ label: 'a/b' }, 'the label is not made of letters, digits and hyphens'],
])('an incomplete enclosure is refused: %j', (change, message) => {
  expect(() => backendOf('linux').enclose({ file: '/usr/bin/env', argv: [] }, { ...ENCLOSURE, ...change })).toThrow(
    expect.objectContaining({ code: 'containment_backend_enclosure_incomplete', message }),
  );
});

test('what is missing or too old proves nothing, and changes the digest', () => {
  const whole = backendOf('linux').attest('6.1.0-18-amd64');
  expect(whole?.proves).toEqual([
    'filesystem-view',
    'network',
    'process-tree',
    'detached-processes',
    'resource-limits',
  ]);
  // Losing cgroup-v2 takes three concerns at once, because each of them needs it even where
  // another primitive serves it too.
  const noGroups = backendOf('linux', TOOLS, 'cgroup-v2').attest('6.1.0-18-amd64');
  expect(noGroups?.proves).toEqual(['filesystem-view', 'network']);
  expect(noGroups?.auditDigest).not.toBe(whole?.auditDigest);
  // A version that is too old counts like a missing tool. Only resource-limits is left, the one
  // concern that does not rest on bwrap.
  const old = backendOf('linux', { ...TOOLS, bwrap: { path: '/usr/bin/bwrap', version: 'bubblewrap 0.7.9' } });
  expect(old.attest('6.1.0')?.proves).toEqual(['resource-limits']);
  // Enclosing refuses by itself, so a caller who ignores the attestation still gets no command
  // line.
  expect(() => old.enclose({ file: '/usr/bin/env', argv: [] }, ENCLOSURE)).toThrow(
    expect.objectContaining({ code: 'containment_backend_primitive_too_old' }),
  );
  expect(backendOf('linux').attest('a build')).toBeNull();
  // The two concerns that macOS lists as unheld stay out although its tool is there.
  expect(backendOf('darwin').attest('23.5.0')?.proves).toEqual(['filesystem-view', 'network', 'process-tree']);
});
