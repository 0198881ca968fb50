/*
 * Builds sample authorities, rows and one full manifest for tests of native profiles. Everything
 * starts from a minimal authority; a builder lays changes over it and computes the digest, so a
 * changed fixture keeps a digest that fits. The manifest is put together while the module loads,
 * so the constants it draws on, directly or through the builder, have to stand above it. Its parts
 * refer to each other by id, and a renamed id has to be changed wherever it is named.
 */
import type { PluginManifest } from '../packages/manifest.ts';
import { pluginNativeAuthorityDigest } from './authority-digest.ts';
import { pluginNativeChildProtocolDigest, type PluginNativeChildProtocol } from './children.ts';
import type { PluginNativeListener } from './listeners.ts';
import type { PluginNativeAuthority, PluginNativeProfile } from './profile-vocabulary.ts';

/**
 * The smallest authority: no children, no uses, no network and no listener. The lists are empty
 * rather than absent, because they are part of the text that the digest is taken from. The test of
 * the digest's preimage spells out this object member by member, so a change to it must be made
 * there as well. Its nested lists and objects are shared by the rows built on it, so a test should
 * copy them and not write to them.
 */
export const QUIET_AUTHORITY: PluginNativeAuthority = {
  launchEnvironment: 'minimal-headless',
  workingDirectory: 'private',
  childProcesses: 'none',
  osInteractions: [],
  helperClasses: [],
  sourceUses: [],
  writeUses: [],
  network: { mode: 'none' },
  listener: { mode: 'none' },
  output: { stdout: 'domain-text', stderr: 'discard' },
};

/**
 * A listener whose port is chosen by the tool between 1024 and 65535 and then reported. The digest
 * has the form of a SHA-256 in hex, 64 digits after the prefix. Tests also pass this object as the
 * handshake of a start, and the rich authority and the configuration target below reuse its
 * digest, so a change here reaches all of them.
 */
export const SAMPLE_LISTENER: PluginNativeListener = {
  mode: 'private-service',
  bind: 'numeric-loopback',
  exposure: 'main-proxy-only',
  authentication: 'per-launch-secret',
  readiness: 'authenticated-health',
  lifetime: 'process',
  ownerScope: 'plugin-generation',
  protocolContractDigest: `sha256:${'1'.repeat(64)}`,
  port: { mode: 'auto', min: 1024, max: 65_535, acquisition: 'tool-auto-reported' },
};

/** A row with its right digest. The surface "tool" needs the capability "exec", "sidecar" needs "service". */
export function sampleNativeProfile(
  row: Partial<Pick<PluginNativeProfile, 'id' | 'platform' | 'surface'>> = {},
  authority: Partial<PluginNativeAuthority> = {},
): PluginNativeProfile {
  // Both overlays go one level deep. A given member replaces the default one entirely: a row built
  // with only a listener keeps the quiet network and output, but takes nothing from the quiet
  // listener. The profile is set after the row's members, so its content comes only from the two
  // authorities. Nothing here checks whether the surface may have what it is given; for instance,
  // a listener on the default surface "tool" gets a right digest but would fail the profile rules.
  const content = {
    id: 'process.exec',
    platform: 'linux',
    surface: 'tool',
    ...row,
    profile: { ...QUIET_AUTHORITY, ...authority },
  } as const;
  // The digest comes last because it has to cover the overlays. It is computed from a row that has
  // no authorityDigest yet, while the manifest's check computes it from the complete row. The two
  // can only agree because the digest leaves that member out of account.
  return { ...content, authorityDigest: pluginNativeAuthorityDigest(content) };
}

/**
 * A small protocol of two requests and one event. Its handshake names "initialize", which is also
 * among the requests. The native child in the manifest below carries this object together with a
 * digest computed from it, so a change here needs no second edit there.
 */
export const SAMPLE_CHILD_PROTOCOL: PluginNativeChildProtocol = {
  framing: 'json-lines-rpc',
  requests: ['initialize', 'usage/read'],
  events: ['progress'],
  handshake: ['initialize'],
  maxCalls: 2,
};

/**
 * Fills the members that the quiet authority leaves empty, for a sidecar. The ids hang together:
 * the target "helper" names the source uses "config" and "agent" and the helper class
 * "ssh-client", all declared above it, and "settings" is a configuration target of the manifest.
 * The fixed port 4100 lies within its configurable range of 4000 to 4999. Several lists are not in
 * alphabetical order, such as "b" before "a", so they show whether a digest depends on order.
 * There is no sessionProtocol, since only the surface "agent-session" may have one.
 */
const RICH_AUTHORITY: Partial<PluginNativeAuthority> = {
  workingDirectory: 'bound-root',
  childProcesses: 'declared-helpers',
  osInteractions: ['notification', 'clipboard'],
  helperClasses: ['ssh-client', 'signer'],
  sourceUses: [
    { id: 'config', required: true, class: 'ssh-config', access: 'read', resolution: 'native-discovery' },
    { id: 'agent', required: false, class: 'ssh-agent', access: 'invoke', resolution: 'host-binding' },
  ],
  writeUses: [{ id: 'work', required: true, class: 'bound-root', operations: ['modify', 'create'] }],
  network: {
    mode: 'declared',
    targets: [
      {
        id: 'remote',
        mode: 'validated-parameter',
        parameterIds: ['remote-url', 'config'],
        targetPolicyIds: ['git-remote-url'],
      },
      { id: 'helper', mode: 'declared-helper-owned', sourceUseIds: ['config', 'agent'], helperClasses: ['ssh-client'] },
    ],
  },
  listener: {
    ...SAMPLE_LISTENER,
    exposure: 'semantic-config-targets',
    lifetime: 'application',
    ownerScope: 'application-service',
    port: { mode: 'fixed', port: 4100, configured: { setting: 'port', min: 4000, max: 4999 } },
    consumerBindingIds: ['b', 'a'],
    configTargetIds: ['settings'],
  },
  catalogueContractDigest: SAMPLE_LISTENER.protocolContractDigest,
  interactiveHelpers: { pager: 'disabled', askpass: 'user' },
};

/** A valid manifest with every member of sidecars, profiles and operations. */
export const NATIVE_MANIFEST: PluginManifest = {
  id: 'native-sample',
  name: 'Native sample',
  version: '1.0.0',
  api: 3,
  main: 'main.js',
  activationEvents: ['onStartup'],
  capabilities: ['exec', 'service', 'external-config'],
  dependencies: {
    configTargets: [
      {
        id: 'settings',
        catalog: 'vorn.tool',
        contractDigest: SAMPLE_LISTENER.protocolContractDigest,
        required: true,
        operations: ['set'],
      },
    ],
  },
  nativeProfiles: [
    sampleNativeProfile({ id: 'service.start', surface: 'sidecar' }, RICH_AUTHORITY),
    sampleNativeProfile(),
  ],
  nativeOperations: {
    tools: [
      {
        id: 'git',
        command: 'git',
        argvPrefix: ['--no-pager'],
        env: { GIT_PAGER: '' },
        relink: { binding: 'git', versionArgs: ['--version'] },
      },
    ],
    operations: [
      {
        id: 'log',
        tool: 'git',
        argv: [
          { literal: 'log' },
          { join: [{ literal: '-n' }, { param: 'count' }] },
          { binding: 'key' },
          { param: 'paths' },
        ],
        params: [
          { name: 'count', type: 'integer', min: 1, max: 9, optional: true },
          { name: 'paths', type: 'relative-path-list' },
        ],
        bindings: [
          { id: 'key', kind: 'secret', sink: 'private-file', format: 'ssh-private-key' },
          { id: 'token', kind: 'secret', sink: 'env', env: 'TOKEN' },
        ],
        effect: 'read',
        cwd: 'bound-root',
        stdin: 'none',
        stdout: { mode: 'text', maxBytes: 4096, fold: 'full' },
        stderr: { mode: 'discard' },
        timeoutMs: 5000,
      },
      {
        id: 'shell',
        tool: 'git',
        kind: 'pty',
        argv: [{ binding: 'context' }, { param: 'name' }],
        params: [
          { name: 'name', type: 'value' },
          { name: 'key', type: 'credential' },
        ],
        env: { MODE: { literal: 'plain' }, KEY: { param: 'key' } },
        bindings: [{ id: 'context', kind: 'native-entity', sink: 'argv', entity: 'docker.context', required: false }],
        effect: 'external',
        cwd: 'location',
        profile: 'terminal.launch',
        backgroundOnClose: 'allowed',
      },
      {
        id: 'serve',
        tool: 'git',
        kind: 'child',
        argv: [{ literal: 'serve' }],
        stderr: { mode: 'discard' },
        stopGraceMs: 500,
        effect: 'read',
        cwd: 'none',
      },
    ],
  },
  sidecars: [
    {
      id: 'bridge',
      entry: 'sidecars/bridge.js',
      transport: 'framed-stdio',
      platformEntries: [{ platform: 'win32', entry: 'sidecars/bridge-windows.js' }],
      operations: [
        {
          id: 'open',
          mode: 'call',
          bindingSlots: [
            { kind: 'secret', id: 'password', pointer: '/auth', refKinds: ['SecretRef'], secretKind: 'utf8-text' },
            { kind: 'resource', id: 'certificate', pointer: '/authority', refKinds: ['ResourceRef'], maxBytes: 1024 },
            { kind: 'package-root', id: 'root', package: 'driver', subpath: 'lib/tool' },
          ],
          sink: { id: 'connection', keyPointer: '/connId' },
        },
        { id: 'close', mode: 'call', releasesSink: { id: 'connection', keyPointer: '/connId' } },
        {
          id: 'put',
          mode: 'transfer',
          direction: 'upload',
          maxBytes: 1024,
          byteSlotId: 'file',
          bindingSlots: [{ id: 'file', refKinds: ['TransferSourceRef'] }],
          stagingProtocol: 's3-multipart-v1',
          recoveryOpenOperation: 'open',
          recoverySecrets: { secretKey: 'key:{connId}' },
        },
      ],
      classification: [
        { operation: 'close', position: 'value', pointer: '', class: 'projected-data', projector: 'closed@1' },
        { operation: 'close', position: 'error', pointer: '', class: 'drop' },
        {
          operation: 'open',
          position: 'value',
          pointer: '/url',
          class: 'sensitive-text',
          sensitiveClass: 'connection-string',
        },
      ],
      nativeChildren: [
        {
          id: 'server',
          kind: 'native-child',
          tool: 'git',
          operation: 'serve',
          sidecarOperationIds: ['open'],
          helperClasses: ['provider-child'],
          lifetime: 'sidecar',
          maxInstances: 1,
          protocol: SAMPLE_CHILD_PROTOCOL,
          protocolContractDigest: pluginNativeChildProtocolDigest(SAMPLE_CHILD_PROTOCOL),
        },
      ],
      readCalls: [{ path: '/rpc', operation: 'list' }],
    },
  ],
};
