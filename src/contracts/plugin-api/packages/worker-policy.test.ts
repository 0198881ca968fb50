/*
 * Checks what a manifest may declare under each trust tier, and how the facts about a package
 * decide its tier and whether it runs. The policy cases go through one helper that lays a few
 * fields over a small manifest, so a case states just what it is about. The first table runs each
 * declaration under both tiers, the two tests after it cover what the product tier is refused as
 * well, and the last table covers admission alone.
 */
import { expect, test } from 'vitest';
import { resolvePluginAdmission } from './admission.ts';
import { workerManifestPolicyIssue } from './worker-policy.ts';

/**
 * The fields are spread last, so a case may replace `id` or `api`; the change to `id: 'other'`
 * below relies on this. What is left out after them falls to the defaults of the tested function.
 */
const issueOf = (fields: object, ...how: [tier: 'product' | 'standard', authoring?: boolean, policy?: object]) =>
  workerManifestPolicyIssue({ id: 'ssh', api: 3, ...fields }, ...how);

/**
 * The icon has to be a known one, because icons are checked before the count: with a bad one this
 * row would end in `workerIconUnsupported`.
 */
const panels = Array.from({ length: 33 }, (_, index) => ({ id: `p${index}`, title: 'P', icon: 'play' }));

test.each([
  [{ hostCodecs: [{}] }, 'workerHostCodecsUnsupported'],
  [{ hostDescriptors: [{}] }, 'workerHostDescriptorsUnsupported'],
  [{ services: { provides: [{ name: 'a', contracts: [] }] } }, 'workerServiceProvidersUnsupported'],
  [{ services: { provides: [{ name: 'AI', contracts: [{}] }] } }, 'workerServiceProvidersUnsupported'],
  [{ services: { requires: [{ name: 'a', version: 1 }] } }, 'workerServicesUnsupported'],
  [{ writePaths: ['.cache'] }, 'workerHomePathsUnsupported'],
  [{ contributes: { toolbar: [{}, { icon: '<svg/>' }] } }, 'workerIconUnsupported'],
  [{ contributes: { sidePanels: panels } }, 'workerChromeLimit'],
  [{ contributes: { terminalLocations: [{ remoteText: {} }] } }, 'workerTerminalLocationsUnsupported'],
  [{ dataScope: 'machine' }, 'workerMachineScopeUnsupported'],
  [{ contributes: { settings: [{ key: 'a', scope: 'machine' }] } }, 'workerMachineScopeUnsupported'],
  [{ capabilities: ['http', 'agent-orchestration'] }, 'workerCapabilityUnsupported'],
])('only a product package may declare this (%#)', (fields, key) => {
  // The provider named 'AI' has one contract, so its refusal comes from its name and not from an
  // empty contract list.
  const policy = { legacyServiceAliases: ['ai'] };
  expect(issueOf(fields, 'standard', false, policy)?.key).toBe(key);
  expect(issueOf(fields, 'product', false, policy)).toBeNull();
});

test('a project package of the product keeps a machine secret only exactly as it was reviewed', () => {
  const slot = { id: 'key', scope: 'machine', kind: 'opaque-bytes' };
  const descriptor = { schema: 'credential-http@1' };
  const policy = { infrastructureCredentials: [{ id: 'ssh', slot, machineSettings: ['hosts'], descriptor }] };
  const reviewed = {
    secretSlots: [{ ...slot, maxBytes: 9 }],
    hostDescriptors: [descriptor],
    contributes: { settings: [{ key: 'hosts', scope: 'machine' }] },
  };
  // The slot's extra `maxBytes` is not part of the policy's record and does not spoil the match.
  expect(issueOf(reviewed, 'product', false, policy)).toBeNull();
  const changes = [
    { id: 'other' },
    { secretSlots: [{ ...slot, kind: 'utf8-text' }] },
    { hostDescriptors: [] },
    { contributes: {} },
  ];
  // Each change breaks one of the four parts that are compared: the package id, the slot, the
  // descriptor and the machine settings.
  for (const change of changes) {
    const manifest = { ...reviewed, ...change };
    expect(issueOf(manifest, 'product', false, policy)?.vars).toEqual({
      surface: 'secretSlots',
      id: 'key',
      tier: 'product',
    });
    // While the package is written, the same difference passes, because the authoring check is not
    // given the policy's credentials.
    expect(issueOf(manifest, 'product', true, policy)).toBeNull();
  }
});

test('a task of the profile needs a machine package, also while it is written', () => {
  const contributes = { backgroundTasks: [{ id: 'sync', scope: 'profile' }] };
  expect(issueOf({ contributes }, 'product', true)?.vars).toMatchObject({ surface: 'backgroundTasks', id: 'sync' });
  expect(issueOf({ contributes, dataScope: 'machine' }, 'product')).toBeNull();
});

// 'untrusted' blocks a built-in package but not another one, which is of the standard tier anyway.
// The version must be the number 3: 2 is retired, and the text '3' is unknown.
test.each([
  [{ builtin: true, api: 3, packageValid: true }, 'worker', 'product'],
  [{ builtin: true, api: 3, packageValid: true, attestation: 'unattested' }, 'worker', 'standard'],
  [{ builtin: true, api: 3, packageValid: true, attestation: 'untrusted' }, 'package-untrusted', 'standard'],
  [{ builtin: false, api: 3, packageValid: true, attestation: 'untrusted' }, 'worker', 'standard'],
  [{ builtin: false, api: 3 }, 'package-invalid', 'standard'],
  [{ builtin: false, api: 2, packageValid: true }, 'retired-api', 'standard'],
  [{ builtin: false, api: '3', packageValid: true }, 'unknown-api', 'standard'],
] as const)('%j is admitted as %s, %s', (facts, reason, tier) => {
  expect(resolvePluginAdmission(facts)).toMatchObject({
    reason,
    tier,
    runtime: reason === 'worker' ? reason : 'blocked',
  });
});
