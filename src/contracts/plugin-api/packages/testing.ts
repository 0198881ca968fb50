/*
 * Supplies the manifest that tests start from and the helper that changes one member of it. The
 * manifest is built from the sample contributions, a shared pin and a shared text slot, with the
 * other blocks written out. Its blocks refer to each other by id: the automation and the host
 * service name the target 'tool', the descriptor names 'codec', and the toolbar and an event name
 * the command 'sample.run'. Changing one of those ids means changing the others too. Tests address
 * members by list position, so the order of the lists matters as well.
 */
import { SAMPLE_DIGEST } from '../views/testing.ts';
import { SAMPLE_CONTRIBUTIONS } from './contributions/testing.ts';
import type { PluginManifest } from './manifest.ts';

/** A copy with the member at a dotted path set. A function in place of the value is given the element before it. */
export function withMember(record: object, path: string, value: unknown): any {
  // The round trip through JSON makes a deep copy, so the shared manifest stays untouched. Members
  // that are undefined are lost on the way, as JSON has no form for them.
  const copy = JSON.parse(JSON.stringify(record));
  const steps = path.split('.');
  // The last step is taken off because it is assigned, not read. For secretSlots.0.title the steps
  // left are secretSlots and 0.
  const last = steps.pop()!;
  // List positions work as steps because an array accepts its index as a string. A missing holder
  // on the way makes this throw, so a mistyped path usually fails at once; a mistyped last step
  // just adds a member.
  const holder = steps.reduce((outer, step) => outer[step], copy);
  // An index equal to the length appends: secretSlots.2 on two slots calls the function with the
  // slot at index 1 and stores the result as a third. If the last step is not a number, the
  // function gets undefined. Returning the argument itself puts one object in two places of the
  // copy.
  holder[last] = typeof value === 'function' ? value(holder[Number(last) - 1]) : value;
  return copy;
}

/**
 * Both kinds are taken out here because the sample leaves out native programs; the two names exist
 * only to keep them from the rest.
 */
const { languageServers: _servers, debugAdapters: _adapters, ...WORKBENCH } = SAMPLE_CONTRIBUTIONS;
/**
 * Targets, automations and host services all spread this pin, so a change here reaches the three
 * kinds of dependency at once.
 */
const PIN = { catalog: 'vorn.companion', contractDigest: SAMPLE_DIGEST, required: true };
/**
 * Spread before the slot's own members, so a slot can override it: 'hosts' replaces the kind with
 * 'opaque-bytes' and keeps the limit of 1024 bytes. The const assertion keeps the literal types
 * that the manifest type asks for.
 */
const TEXT_SLOT = { title: 'Token', kind: 'utf8-text', scope: 'project', maxBytes: 1024 } as const;

/** A valid manifest of the "product" tier with every block but those of sidecars and native programs. */
export const FULL_MANIFEST: PluginManifest = {
  id: 'sample',
  name: 'Sample',
  version: '1.0.0',
  api: 3,
  main: 'main.js',
  engines: { vorn: '^0.1.0 || >=1.0.0', sdk: '*' },
  activationEvents: [
    'onCommand:sample.run',
    'onView:tree',
    'onView:history',
    'onService:ACME.spell',
    'onWorkspaceContains:**/*.book',
  ],
  capabilities: ['files', 'http', 'secrets', 'service', 'host-service', 'external-credential'],
  optionalCapabilities: ['exec'],
  readPaths: ['.config/tool'],
  writePaths: ['.cache/tool', { path: '.toolrc', kind: 'file', scope: 'machine' }],
  processIsolation: 'dedicated',
  privateHttp: [{ protocol: 'http:', hostname: 'LocalHost', port: { from: 3000, to: 3010 } }],
  featureEntries: { charts: 'features/charts.js' },
  workerEntries: ['workers/sum.js'],
  hostCodecs: [{ id: 'codec', entry: 'host/codec.mjs', operations: ['decode'] }],
  hostDescriptors: [{ id: 'targets', entry: 'host/targets.json', schema: 'config-targets@1', codecId: 'codec' }],
  assets: { logo: 'logo.png' },
  build: { visualScripts: ['chart/index.html', 'chart/draw.js'], packageData: ['logo.png', 'README.md'] },
  dataSchema: { versions: { storage: 2 }, migrations: [{ domain: 'storage', direction: 'forward', from: 1, to: 2 }] },
  secretSlots: [
    { id: 'token', ...TEXT_SLOT, cardinality: 'single', importTextFormat: 'single-line-token' },
    { id: 'hosts', ...TEXT_SLOT, kind: 'opaque-bytes', cardinality: 'record', maxRecords: 8 },
  ],
  permissionScopes: {
    http: {
      origins: [
        {
          id: 'api',
          fixed: ['https://example.com', 'http://[::1]:8080'],
          clientAuth: true,
          requestSecretSlots: [
            { id: 'auth', kind: 'utf8-text', placement: { type: 'header', name: 'authorization', scheme: 'bearer' } },
            { id: 'env', kind: 'utf8-text', placement: { type: 'json-object-members', pointer: '/env', maxItems: 4 } },
            { id: 'key', kind: 'opaque-bytes', placement: { type: 'client-private-key' } },
          ],
          responseCaptures: [
            {
              id: 'login',
              methods: ['POST'],
              maxBytes: 512,
              jsonPointer: '/auth/token',
              allowedSecretSlots: ['token'],
              allowedHttpBindings: [{ originScopeId: 'api', slotId: 'auth' }],
            },
          ],
          largeDownload: { maxBytes: 1e9, idleTimeoutMs: 5000, totalTimeoutMs: 60_000 },
        },
      ],
    },
  },
  services: {
    provides: [
      {
        name: 'Acme.Spell',
        version: 2,
        compatibleFrom: 1,
        contracts: [{ consumerVersion: 1, contract: 'spell.json', digest: SAMPLE_DIGEST }],
      },
    ],
    requires: [
      { name: 'Acme.Tunnel', version: 1, contractDigest: SAMPLE_DIGEST, delegatedEffects: ['network-tunnel'] },
    ],
  },
  dependencies: {
    configTargets: [{ id: 'tool', ...PIN, operations: [] }],
    configAutomations: [{ id: 'sync', ...PIN, targetIds: ['tool'] }],
    hostServices: [{ id: 'companion', ...PIN, operations: ['start'], configTarget: 'tool', service: 'ACME.spell' }],
  },
  contributes: {
    ...WORKBENCH,
    toolbar: [{ command: 'sample.run', title: 'Run', icon: 'play' }],
    activityActions: [{ id: 'go', command: 'sample.run', title: 'Run', icon: 'play', placement: 'bottom-left' }],
    themes: [{ id: 'dusk', name: 'Dusk', type: 'dark', colors: { bg: '#111' } }],
    backgroundTasks: [
      {
        id: 'refresh',
        scope: 'project',
        intervalMinutes: { min: 5, suggested: 15, max: 60 },
        catchUp: { mode: 'one', maxLatenessMinutes: 30 },
        productPregrant: { intervalSetting: 'rows' },
      },
    ],
    agentContributions: [
      {
        id: 'review',
        kind: 'agent.action@1',
        title: 'Review',
        config: {
          context: [],
          guidance: [],
          tools: ['other.plugin/search@1'],
          verifiers: [],
          deliveries: [],
          subjectKind: 'document',
          subjectSchema: 'sample.subject',
          subjectVersion: 1,
          subjectBytes: 1024,
          routeCapabilities: ['structured-result'],
          workspace: 'read-only',
          permissions: ['read'],
          resultSchema: 'sample.result',
          resultVersion: 1,
          resultBytes: 1024,
          resultDataSchema: { type: 'object' },
          risk: 'analysis',
        },
      },
      {
        id: 'box',
        kind: 'agent.workspace-provider@1',
        title: 'Box',
        config: { containment: true, modes: ['isolated'] },
      },
      { id: 'facts', kind: 'agent.context-source@1', title: 'Facts' },
    ],
    agentRequirements: [{ id: 'tools', kind: 'agent.tool@1', selection: 'set', providers: ['other.plugin/search'] }],
  },
};
