/** A package with two sidecars and a tool, for the tests of the processes that plugins start. */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { pluginNativeChildProtocolDigest } from '#contracts/plugin-api/native/children.ts';
import type { PluginNativeAuthority, PluginNativeProfile } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { SAMPLE_CHILD_PROTOCOL, SAMPLE_LISTENER, sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';

/**
 * http.mjs answers /hello with the protocol "sample" in version 2, which lies within the range of
 * 1 to 2.
 */
export const HANDSHAKE = {
  protocol: 'sample',
  protocolContractDigest: SAMPLE_LISTENER.protocolContractDigest,
  minVersion: 1,
  maxVersion: 2,
  handshakePath: '/hello',
};

/**
 * Builds a profile for the platform that the tests run on. An output given in authority replaces
 * the default one as a whole, so such a caller has to name both stdout and stderr.
 */
function profile(id: string, surface: PluginNativeProfile['surface'], authority: Partial<PluginNativeAuthority> = {}) {
  const platform = process.platform as PluginNativeProfile['platform'];
  return sampleNativeProfile(
    { id, surface, platform },
    { output: { stdout: 'domain-text', stderr: 'domain-text' }, ...authority },
  );
}

/**
 * Describes an operation that takes no input, discards stderr and runs the tool with one fixed
 * verb. The fields in more are spread last and so replace any of these, as "cat" does with stdin
 * and "flood" with stdout.
 */
function operation(id: string, verb: string, stdout: string, more: object = {}) {
  const streams = { stdin: 'none', stdout: { mode: stdout }, stderr: { mode: 'discard' } };
  return { id, tool: 'tool', argv: [{ literal: verb }], effect: 'read', cwd: 'none', ...streams, ...more };
}

/**
 * Adds one operand after the verb. A run of "flood" with the value "4096" calls the tool with the
 * arguments "flood" and "4096". This replaces the argv from operation, so it has to repeat the
 * verb.
 */
const valued = (verb: string) => ({
  argv: [{ literal: verb }, { param: 'value' }],
  params: [{ name: 'value', type: 'operand' }],
});
/**
 * The secret reaches the tool through the environment variable TOKEN, not through its arguments.
 */
const token = { bindings: [{ id: 'token', kind: 'secret', sink: 'env', env: 'TOKEN' }] };
/**
 * The pointer "/auth" matches the payload.auth that http.mjs reads from the body.
 */
const secretSlot = {
  kind: 'secret',
  id: 'password',
  pointer: '/auth',
  refKinds: ['SecretDraftRef'],
  secretKind: 'utf8-text',
};
/**
 * "open" and "close" share this, so that closing finds by its name the connection that opening
 * made. "open" adds that only one may live at a time.
 */
const sink = { id: 'connection', keyPointer: '/name' };

/**
 * Declares what the tests may start, and much of it exists to be refused. The tool "absent" names
 * a command that should not exist, so that starting it fails. The same verb often appears under
 * two ids with different streams: "flood" has a ceiling of 4096 bytes, and "floodStream" sets none
 * here. "shell" and "serve" are written out in full because they are a terminal and a child
 * instead of plain runs. The tests filter the profiles by the prefix "service.", so their ids
 * matter.
 */
export const PROCESSES_MANIFEST = {
  capabilities: ['exec', 'service', 'secrets', 'files-workspace'],
  nativeProfiles: [
    profile('process.exec', 'tool', { workingDirectory: 'bound-root' }),
    profile('process.exec.contexts', 'tool', { output: { stdout: 'projected-data', stderr: 'discard' } }),
    profile('service.start', 'sidecar', { listener: SAMPLE_LISTENER }),
    profile('service.start.framed', 'sidecar', { output: { stdout: 'framed-protocol', stderr: 'domain-text' } }),
    profile('terminal.launch', 'terminal', {
      workingDirectory: 'interactive-profile',
      output: { stdout: 'visible-terminal', stderr: 'visible-terminal' },
    }),
  ],
  nativeOperations: {
    tools: [
      { id: 'tool', command: 'node', argvPrefix: [path.join(import.meta.dirname, 'tool.mjs')] },
      { id: 'git', command: 'git' },
      { id: 'absent', command: 'vorn-no-such-tool' },
    ],
    operations: [
      operation('status', 'status', 'text', { tool: 'git', cwd: 'bound-root' }),
      operation('missing', 'run', 'text-stream-log', { tool: 'absent' }),
      operation('where', 'where', 'text', { cwd: 'bound-root' }),
      operation('whereStream', 'where', 'text-stream-log', { cwd: 'bound-root' }),
      operation('cat', 'cat', 'text-stream-data', { stdin: 'interactive-text' }),
      operation('echo', 'cat', 'resource', { stdin: 'initial-json' }),
      operation('facts', 'facts', 'json', { ...valued('facts'), ...token }),
      operation('file', 'file', 'json', {
        argv: [{ literal: 'file' }, { binding: 'key' }],
        bindings: [{ id: 'key', kind: 'secret', sink: 'private-file', format: 'ssh-private-key' }],
      }),
      operation('leak', 'leak', 'text-stream-log', token),
      operation('flood', 'flood', 'text', { ...valued('flood'), stdout: { mode: 'text', maxBytes: 4096 } }),
      operation('floodStream', 'flood', 'text-stream-data', valued('flood')),
      operation('sleep', 'sleep', 'text-stream-log'),
      operation('contexts', 'contexts', 'text'),
      { id: 'shell', tool: 'tool', kind: 'pty', effect: 'read', cwd: 'none', ...valued('facts'), ...token },
      {
        id: 'serve',
        tool: 'tool',
        kind: 'child',
        stopGraceMs: 500,
        argv: [{ literal: 'serve' }],
        stderr: { mode: 'discard' },
        effect: 'read',
        cwd: 'none',
      },
    ],
  },
  sidecars: [
    {
      id: 'http',
      entry: 'sidecars/http.mjs',
      transport: 'loopback-http',
      operations: [
        { id: 'open', mode: 'call', bindingSlots: [secretSlot], sink: { ...sink, maxLive: 1 } },
        { id: 'close', mode: 'call', releasesSink: sink },
      ],
    },
    {
      id: 'framed',
      entry: 'sidecars/framed.mjs',
      transport: 'framed-stdio',
      classification: [
        {
          operation: 'ask',
          position: 'value',
          pointer: '/token',
          class: 'sensitive-text',
          sensitiveClass: 'credential',
        },
      ],
      nativeChildren: [
        {
          id: 'server',
          kind: 'native-child',
          tool: 'tool',
          operation: 'serve',
          sidecarOperationIds: ['ask'],
          helperClasses: ['provider-child'],
          lifetime: 'call',
          maxInstances: 1,
          protocol: SAMPLE_CHILD_PROTOCOL,
          protocolContractDigest: pluginNativeChildProtocolDigest(SAMPLE_CHILD_PROTOCOL),
        },
      ],
    },
  ],
};

/**
 * Maps paths within the plugin to file contents. The keys must match the entry of each sidecar in
 * the manifest, because the host setup writes the files under exactly these names.
 */
export const PROCESSES_FILES = Object.fromEntries(
  ['http.mjs', 'framed.mjs'].map((name) => [
    `sidecars/${name}`,
    readFileSync(path.join(import.meta.dirname, name), 'utf8'),
  ]),
);
