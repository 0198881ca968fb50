/*
 * Checks the whole rule table through validatePluginManifest, starting from one manifest that
 * passes. Most cases copy that manifest, change one member and compare the key of the issue that
 * comes back. Further tests cover the start conditions, files absent from the package and hostile
 * values in any member. Issues from changed members are also matched against the message
 * catalogue, so a sentence that asks for a variable the rule does not supply fails here. Since
 * validation gives one issue at most, the order of the rules decides which key a case expects.
 */
import { expect, test } from 'vitest';
import { findMessage } from '../../../shared/i18n/catalogue.ts';
import { hostileValues, withHostileMembers } from '../../workers/testing/hostile-values.ts';
import type { PluginManifestIssue } from '../manifest-issue.ts';
import { validatePluginManifest } from '../manifest-validation.ts';
import { FULL_MANIFEST, withMember } from '../testing.ts';
import { workerManifestPolicyIssue } from '../worker-policy.ts';

/**
 * As a function it is called by withMember with the element before the path's index, and it
 * returns that element unchanged. At secretSlots.2 this repeats the slot at index 1, which makes a
 * duplicate id.
 */
const again = (row: unknown) => row;
/**
 * These prefixes point into the first origin, capture, host service and task of the full manifest,
 * so reordering those lists changes what the rows test.
 */
const SCOPE = 'permissionScopes.http.origins.0';
const CAPTURE = `${SCOPE}.responseCaptures.0`;
const HOST_SERVICE = 'dependencies.hostServices.0';
const TASK = 'contributes.backgroundTasks.0';
const AGENTS = 'contributes.agentContributions';

/**
 * The first slot stays the single token slot of 1024 bytes; the others become record slots with
 * their own ids. With 4 slots of 1 byte, three times 256 gives 768 records and 768 bytes, plus the
 * first slot. With 48 * 1024 bytes the three record slots alone could hold 36 MiB.
 */
const manySlots = (count: number, maxBytes: number) =>
  Array.from({ length: count }, (_, index) => ({
    ...FULL_MANIFEST.secretSlots?.[0],
    ...(index > 0 && { id: `s${index}`, cardinality: 'record', maxRecords: 256, maxBytes }),
  }));

/** The variables that a sentence of either language asks for and the issue lacks. */
function missingVariables({ key, vars }: PluginManifestIssue): string[] {
  // An unknown key must not pass silently: its English text becomes a sentence that asks for text,
  // which is then reported as missing unless the issue has a variable of that name. An absent
  // Russian text adds only the word undefined, which has no placeholder.
  const { en = '{{text}}', ru } = findMessage(`pluginErrors.${key}`) ?? {};
  // The test is for the key, not the value, so a variable that is present but undefined counts as
  // supplied. A name used in both languages and lacking is listed twice.
  return Array.from(`${en} ${ru}`.matchAll(/\{\{(\w+)\}\}/g), ([, name]) => name!).filter((name) => !(name in vars));
}

test('a manifest with every block passes', () => {
  // Version 0.1.7 lies within the first half of the declared range, ^0.1.0, so the engines rule
  // passes with a real version to compare.
  expect(validatePluginManifest(FULL_MANIFEST, { productVersion: '0.1.7' })).toBeNull();
  // The worker policy is a separate check with its own tier argument, so the sample must satisfy
  // it as well as the rules.
  expect(workerManifestPolicyIssue(FULL_MANIFEST, 'product')).toBeNull();
  // Only one of the two totals is passed.
  expect(validatePluginManifest(withMember(FULL_MANIFEST, 'secretSlots', manySlots(4, 1)))).toBeNull();
});

// A row holds the path, the new value, the expected key and, if useful, some of the variables. The
// refusal may come from a later block than the one changed: without hostCodecs the codec check
// passes, and the descriptor that names the codec fails. Likewise, capabilities cut down to
// 'secrets' are valid in themselves but leave privateHttp without what it requires. A new row must
// therefore pass every rule that stands before the one it aims at.
test.each<[string, unknown, string, object?]>([
  ['engines', [], 'manifestEngines'],
  ['engines.sdk', '1.2', 'manifestEngineRange', { field: 'engines.sdk' }],
  ['engines.node', '*', 'manifestUnknownField', { field: 'engines.node' }],
  ['optionalCapabilities.0', 'http', 'manifestCapabilities', { field: 'optionalCapabilities' }],
  ['readPaths.0', '.config/../..', 'manifestReadPaths'],
  ['writePaths.1.kind', undefined, 'manifestWritePaths'],
  ['dataScope', 'user', 'manifestDataScope'],
  ['featureEntries', {}, 'featureEntriesLimit'],
  ['featureEntries.charts', 'main.js', 'featureEntryDuplicate', { name: 'main.js' }],
  ['featureEntries.constructor', 'c.js', 'featureEntry'],
  ['workerEntries', [], 'workerEntriesArray'],
  ['workerEntries.1', 'other/sum.mjs', 'workerEntryDuplicate'],
  ['workerEntries.0', 'sum.ts', 'workerEntry'],
  ['hostCodecs.0.entry', 'codec.js', 'hostCodec'],
  ['hostCodecs.1', again, 'hostCodec'],
  ['hostCodecs', undefined, 'hostDescriptor'],
  ['hostDescriptors', [], 'hostDescriptorsArray'],
  ['hostDescriptors.0.schema', 'config-targets@2', 'hostDescriptor'],
  ['assets.logo', 'C:/logo.png', 'manifestAssetPath', { id: 'logo' }],
  ['build.packageData.0', 'a//b', 'manifestBuildPaths'],
  ['dataSchema.versions.cache', 1, 'manifestUnknownField', { field: 'dataSchema.versions.cache' }],
  ['dataSchema.versions.secrets', null, 'manifestDataSchema', { field: 'dataSchema.versions.secrets' }],
  ['dataSchema.versions.storage', 3, 'manifestDataSchema', { field: 'dataSchema.migrations' }],

  ['processIsolation', 'shared', 'manifestProcessIsolation'],
  ['privateHttp.0.hostname', '127.1', 'manifestPrivateHttp'],
  ['privateHttp.0.hostname', '0:0:0:0:0:0:0:1', 'manifestPrivateHttp'],
  ['privateHttp.0.port.to', 2999, 'manifestPrivateHttp'],
  ['privateHttp.1', (row: object) => ({ ...row, hostname: 'localhost' }), 'manifestPrivateHttpDuplicate'],
  ['capabilities', ['secrets'], 'manifestPrivateHttpRequiresCapability'],
  ['secretSlots', [], 'manifestSecretSlots'],
  ['secretSlots.0.maxRecords', 1, 'manifestSecretSlot', { id: 'token', field: 'maxRecords' }],
  ['secretSlots.0.title', { en: 'Token', ru: ' ' }, 'manifestSecretSlot', { field: 'title' }],
  ['secretSlots.1.importTextFormat', 'single-line-token', 'manifestSecretSlot', { field: 'importTextFormat' }],
  ['secretSlots.2', again, 'manifestSecretSlot', { field: 'duplicate id' }],
  ['secretSlots', manySlots(4, 48 * 1024), 'manifestSecretSlotsComposition'],
  ['permissionScopes', {}, 'manifestPermissionScopes', { field: 'http' }],
  ['capabilities.0', 'files-workspace', 'manifestHttpOriginScope', { field: 'largeDownload requires files' }],
  [`${SCOPE}.fixed`, [], 'manifestHttpOriginScope', { field: 'fixed' }],
  [`${SCOPE}.clientAuth`, false, 'manifestHttpOriginScope', { field: 'requestSecretSlots.placement.type' }],
  [
    `${SCOPE}.requestSecretSlots.0.placement.name`,
    'x-api-key',
    'manifestHttpOriginScope',
    { field: 'requestSecretSlots.placement.scheme' },
  ],
  [
    `${SCOPE}.requestSecretSlots.0.kind`,
    'opaque-bytes',
    'manifestHttpOriginScope',
    { field: 'requestSecretSlots.kind' },
  ],
  [
    `${SCOPE}.requestSecretSlots.1.placement.pointer`,
    '/env/0',
    'manifestHttpOriginScope',
    { field: 'requestSecretSlots.placement.pointer' },
  ],
  [`${SCOPE}.largeDownload.idleTimeoutMs`, 1, 'manifestHttpOriginScope', { field: 'largeDownload.idleTimeoutMs' }],
  [`${CAPTURE}.allowedHttpBindings.0.slotId`, 'env', 'manifestHttpOriginScope', { field: 'responseCaptures.login' }],
  [
    `${CAPTURE}.allowedHttpBindings.0.originScopeId`,
    'other',
    'manifestHttpOriginScope',
    { field: 'responseCaptures.login' },
  ],
  [`${CAPTURE}.allowedSecretSlots.0`, 'hosts', 'manifestHttpOriginScope', { field: 'responseCaptures.login' }],

  ['services.provides.0.compatibleFrom', 3, 'serviceField', { field: 'compatibleFrom' }],
  ['services.provides.0.effectBindings', [{}], 'serviceField', { field: 'effectBindings' }],
  ['services.requires.0.delegatedEffects.1', again, 'serviceField', { field: 'delegatedEffects' }],
  ['services.requires.1', { name: 'acme.tunnel' }, 'serviceDuplicate'],
  ['dependencies.configTargets.0.required', undefined, 'configTarget', { id: 'tool' }],
  ['dependencies.configTargets.0.contractDigest', 'abc', 'configTargetDigest'],
  ['dependencies.configTargets.0.operations', ['read', 'read'], 'configTargetOperation', { operation: 'read' }],
  ['dependencies.configAutomations.0.id', 'tool', 'configAutomationDuplicate'],
  ['dependencies.configAutomations.0.targetIds', [], 'configAutomationTargets'],
  ['dependencies.configAutomations.0.targetIds.1', again, 'configAutomationTargetDuplicate'],
  ['dependencies.configAutomations.0.targetIds.0', ['tool'], 'configAutomationTargetUnknown'],
  [`${HOST_SERVICE}.url`, 'http://example.com', 'hostServiceField', { field: 'url' }],
  [`${HOST_SERVICE}.credential`, 'foreign-app', 'hostServiceField', { field: 'foreignSource' }],
  [`${HOST_SERVICE}.service`, 'acme.other', 'hostServiceField', { field: 'service' }],
  ['capabilities.4', 'network-tunnel', 'hostServiceCapability', { capability: 'host-service' }],
  ['dependencies.hostServices.1', again, 'hostServiceDuplicate'],

  [`${TASK}.catchUp.mode`, 'none', 'backgroundTaskField', { field: 'catchUp' }],
  [`${TASK}.intervalMinutes.suggested`, 4, 'backgroundTaskField', { field: 'intervalMinutes' }],
  [`${AGENTS}.0.config.tools.0`, 'search', 'agentContributionField', { id: 'review', field: 'config' }],
  [`${AGENTS}.0.config.routeCapabilities`, ['delivery'], 'agentContributionField', { field: 'config' }],
  [`${AGENTS}.1.config.modes.1`, 'direct', 'agentContributionField', { id: 'box', field: 'config' }],
  [`${AGENTS}.2.config`, { nested: {} }, 'agentContributionField', { id: 'facts', field: 'config' }],
  [`${AGENTS}.2.config`, { profile: 'evidence' }, 'agentContributionField', { field: 'config' }],
  [`${AGENTS}.2.kind`, 'constructor', 'agentContributionField', { field: 'kind' }],
  ['contributes.agentRequirements.0.kind', 'agent.delivery@1', 'agentRequirement'],
  ['contributes.agentTaskAccess', { scope: 'own', operations: ['get', 'get'] }, 'agentTaskAccess'],
  ['contributes.commands.1', again, 'commandDuplicate'],
  ['contributes.commands.0.actionSlots', ['dialog', 'dialog'], 'commandActionSlotDuplicate'],
  ['contributes.commands.0.actionSlots', ['terminal-launch'], 'commandActionSlotCapability', { capability: 'exec' }],
  ['contributes.settings.0.key', 'constructor', 'settingField', { field: 'key' }],
  ['contributes.settings.2', again, 'settingDuplicate'],
  ['contributes.toolbar.0.command', 'file.save', 'rowUnknownCommand'],
  ['contributes.activityActions.0.id', 'history', 'sidePanelDuplicate'],
  ['contributes.themes.0.type', 'blue', 'rowField', { field: 'type' }],

  ['activationEvents', 'onStartup', 'manifestActivationEventsArray'],
  ['activationEvents', [], 'manifestActivationTargetUnreachable', { target: 'command sample.run' }],
  ['activationEvents.1', 'onView:form', 'manifestActivationTargetUnreachable', { target: 'panel tree' }],
  ['activationEvents.0', 'onService:acme.spell', 'manifestActivationEventDuplicate'],
  ['activationEvents.0', 'onStartup:', 'manifestActivationEvent'],
  ['activationEvents', ['onStartup', 'onSchedule:other'], 'manifestActivationEventUnknownSchedule', { id: 'other' }],
  ['activationEvents.0', 'onTerminalAdvisor:other', 'manifestActivationEventUnknownAdvisor'],
])('%s = %j is refused as %s', (path, value, key, vars = {}) => {
  // The manifest is copied for each row, so no change reaches the next one.
  const issue = validatePluginManifest(withMember(FULL_MANIFEST, path, value));
  // The match is partial: a row without variables accepts whatever the issue carries, and a row
  // with some checks those alone.
  expect(issue).toMatchObject({ key, vars });
  // A null issue has already failed the line above, so the assertion that it exists holds here.
  expect(missingVariables(issue!)).toEqual([]);
});

test('what starts a plugin', () => {
  // The smallest manifest in use here. It has neither contributions nor events, so the cases below
  // add just what they are about.
  const bare = { id: 'a', name: 'A', version: '1', api: 3, main: 'a.js' };
  // A manifest that passes gives null, and the optional access turns that into undefined, which is
  // why success is tested with toBeUndefined.
  const keyOf = (fields: object) => validatePluginManifest({ ...bare, ...fields })?.key;
  const contributes = { commands: [{ id: 'run', title: 'Run' }], fileHandlers: [{ id: 'book', types: ['.book'] }] };
  const onFile = { activationEvents: ['onWorkspaceContains:go.mod'] };
  // At api 3 a plugin with no contributions and no events is refused, as nothing would start it;
  // the next line shows that api 2 still allows it.
  expect(keyOf({})).toBe('manifestActivationEventsRequired');
  expect(keyOf({ api: 2 })).toBeUndefined();
  expect(keyOf({ contributes })).toBeUndefined();
  // onStartup is enough for the command although no event names it. An empty list is different:
  // the table above expects the command to be unreachable then.
  expect(keyOf({ contributes, activationEvents: ['onStartup'] })).toBeUndefined();
  // Watching for a workspace file needs a capability that covers the workspace. files-private does
  // not satisfy it; files-workspace does.
  expect(keyOf({ ...onFile, capabilities: ['files-private'] })).toBe('manifestActivationEventScope');
  expect(keyOf({ ...onFile, capabilities: ['files-workspace'] })).toBeUndefined();
});

// Feature and worker files share one key, while codecs and descriptors have keys of their own.
test.each([
  ['features/charts.js', 'manifestBuildResourceMissing'],
  ['workers/sum.js', 'manifestBuildResourceMissing'],
  ['host/codec.mjs', 'hostCodecMissing'],
  ['host/targets.json', 'hostDescriptorMissing'],
])('without %s the package is refused', (missing, key) => {
  // The lookup denies a single path, so main and the entries checked earlier are found and the
  // refusal comes from the missing file.
  expect(validatePluginManifest(FULL_MANIFEST, { entryExists: (path) => path !== missing })?.key).toBe(key);
});

// The time limit of 240,000 ms, four minutes, is set because two loops validate a large number of
// changed manifests.
test('whatever stands in any member, nothing throws and every sentence has its variables', () => {
  // Some of these are traps for careless code: 'constructor' is found on plain objects through
  // inheritance, and an object whose toString is a number throws when it is turned into a string.
  const values = [null, true, -1, '', 'constructor', [], [null], [[]], {}, [{}], JSON.parse('{"toString":1}')];
  for (const manifest of withHostileMembers(FULL_MANIFEST, values, 9)) {
    // Nothing is caught here, so a rule that throws fails the test before the variables are
    // compared.
    const issues = [validatePluginManifest(manifest), workerManifestPolicyIssue(manifest, 'product')];
    expect(issues.flatMap((issue) => (issue ? missingVariables(issue) : []))).toEqual([]);
  }
  // The second pass asks only that nothing throws. It takes its values from hostileValues, empties
  // the codec and descriptor lists and uses the 'standard' tier instead of 'product'.
  for (const manifest of withHostileMembers(
    { ...FULL_MANIFEST, hostCodecs: [], hostDescriptors: [] },
    hostileValues(),
    1,
  )) {
    expect(() => [validatePluginManifest(manifest), workerManifestPolicyIssue(manifest, 'standard')]).not.toThrow();
  }
}, 240_000);
