/*
 * Checks the rules for sidecars, native profiles and native operations through
 * validatePluginManifest, starting from a manifest that passes. issueWith() sets one member by its
 * path and returns the resulting issue, and three tables list the faults: profiles and general
 * ones, sidecars, and operations. The first table also renders its issues in both languages, which
 * changes a language setting shared by the module, so that is put back after each test. The last
 * test calls the rules directly with hostile values and asks only that they return.
 */
import { afterEach, expect, test } from 'vitest';
import { setLanguage } from '../../../shared/i18n/translation.ts';
import { pluginNativeAuthorityDigest } from '../../native/authority-digest.ts';
import { pluginNativeOperationsIssue } from '../../native/operations/catalogue-rule.ts';
import { pluginNativeProfilesIssue } from '../../native/profiles.ts';
import { NATIVE_MANIFEST, SAMPLE_LISTENER, sampleNativeProfile } from '../../native/testing.ts';
import { pluginSidecarsIssue } from '../../sidecars/rule.ts';
import { hostileValues, withHostileMembers } from '../../workers/testing/hostile-values.ts';
import { manifestIssueText } from '../manifest-issue.ts';
import { validatePluginManifest } from '../manifest-validation.ts';
import { withMember } from '../testing.ts';

/**
 * Given as a value to repeat a row, so that the expected issue is one about a duplicate.
 */
const again = (row: unknown) => row;
const issueWith = (path: string, value: unknown) => validatePluginManifest(withMember(NATIVE_MANIFEST, path, value));

// The first table leaves the language at Russian. Without this reset the English check of its next
// row would read the Russian sentence.
afterEach(() => setLanguage('en'));

test('a manifest with sidecars, profiles and operations passes, if its scripts are there', () => {
  // Without an entryExists callback the presence of the scripts is not checked, so the sample
  // passes although no files are supplied.
  expect(validatePluginManifest(NATIVE_MANIFEST)).toBeNull();
  // A further profile for a platform of its own is no duplicate, whereas repeating a row in the
  // table below is refused with the platform named.
  expect(issueWith('nativeProfiles.2', sampleNativeProfile({ platform: 'darwin' }))).toBeNull();
  // The callback denies just the paths with "windows" in them, so the issue has to name that one
  // script and the sidecar it belongs to.
  expect(validatePluginManifest(NATIVE_MANIFEST, { entryExists: (path) => !path.includes('windows') })).toEqual({
    key: 'sidecarEntryMissing',
    vars: { id: 'bridge', path: 'sidecars/bridge-windows.js' },
  });
});

const PROFILE = 'nativeProfiles.0.profile';
// The fourth column lists only the variables that matter, as the match is partial. Changing
// launchEnvironment leaves the declared digest stale, and the digest issue is then expected. Other
// edits inside the profile expect a more exact key, so those checks have to come before the
// comparison of digests. Taking "service" out of the capabilities, or the dependencies out of the
// manifest, shows that a profile is also judged against the rest of the manifest.
test.each<[string, unknown, string, object?]>([
  ['nativeProfiles', [], 'nativeProfiles'],
  ['nativeProfiles.2', again, 'nativeProfileDuplicate', { platform: 'linux' }],
  ['nativeProfiles.0.note', 1, 'nativeProfile', { id: 'service.start' }],
  ['nativeProfiles.0.platform', 7, 'nativeProfileEnum', { field: 'platform', value: '7' }],
  ['nativeProfiles.0.authorityDigest', undefined, 'nativeProfileDigestMissing'],
  ['nativeProfiles.0.surface', 'tool', 'nativeProfileSurface', { field: 'listener' }],
  ['nativeProfiles.1.surface', 'terminal', 'nativeProfileOutputRoute', { stream: 'stdout' }],
  ['nativeProfiles.1.surface', 'agent-session', 'nativeProfileEnum', { field: 'sessionProtocol' }],
  ['capabilities', ['exec', 'external-config'], 'nativeProfileCapability', { capability: 'service' }],
  ['dependencies', undefined, 'manifestGraphDangling', { reference: 'settings' }],
  [`${PROFILE}.launchEnvironment`, 'interactive-user-profile', 'nativeProfileDigest'],
  [`${PROFILE}.root`, true, 'nativeProfileUse', { field: 'profile.root' }],
  [`${PROFILE}.osInteractions`, 'all', 'nativeProfileField'],
  [`${PROFILE}.sourceUses.1.id`, 'config', 'nativeProfileUseId', { use: 'config' }],
  [`${PROFILE}.writeUses.0.operations`, ['create', 'create'], 'nativeProfileEnum', { value: 'create' }],
  [`${PROFILE}.writeUses.0.operations`, [], 'nativeProfileReferences'],
  [`${PROFILE}.network.mode`, 'none', 'nativeProfileUse', { field: 'network.targets' }],
  [`${PROFILE}.network.targets.0`, 1, 'nativeProfileEnum', { field: 'network.targets.mode', value: 'undefined' }],
  [`${PROFILE}.network.targets.0.targetPolicyIds`, undefined, 'nativeProfileReferences'],
  [`${PROFILE}.network.targets.1.sourceUseIds`, ['work'], 'nativeProfileReference', { reference: 'work' }],
  [`${PROFILE}.helperClasses`, ['signer'], 'nativeProfileReference', { reference: 'ssh-client' }],
  [`${PROFILE}.childProcesses`, 'none', 'nativeProfileHelperOwned', { childProcesses: 'none' }],
  [`${PROFILE}.listener.bind`, '0.0.0.0', 'nativeProfileEnum', { field: 'listener.bind' }],
  [`${PROFILE}.listener.configTargetIds`, [], 'nativeProfileListenerExposure'],
  [`${PROFILE}.listener.port.port`, 5000, 'nativeProfileListenerPort', { min: 1, max: 65_535 }],
  [`${PROFILE}.listener.port`, SAMPLE_LISTENER.port, 'nativeProfileEnum', { field: 'listener.port.mode' }],
  [
    `${PROFILE}.listener`,
    withMember(SAMPLE_LISTENER, 'port.configured', {}),
    'nativeProfileUse',
    { field: 'listener.port.configured' },
  ],
  [`${PROFILE}.output.stderr`, 'framed-protocol', 'nativeProfileOutputRoute', { stream: 'stderr' }],
  ['sidecars', [], 'sidecars'],
  ['sidecars.1', again, 'sidecarDuplicate'],
  [
    'sidecars.0.nativeChildren',
    undefined,
    'nativeChildrenCatalogue',
    { detail: 'operation serve: a child operation no sidecar slot hosts' },
  ],
  [
    'sidecars.0.nativeChildren.0.tool',
    'ssh',
    'nativeChildrenCatalogue',
    { detail: 'native-child server: no child operation ssh/serve' },
  ],
])('%s = %j is refused as %s, in both languages', (path, value, key, vars = {}) => {
  // A null here fails at the match on the next line, so the assertion hides nothing.
  const issue = issueWith(path, value)!;
  expect(issue).toMatchObject({ key, vars });
  // Neither an unfilled placeholder nor a raw catalogue key may show in the sentence.
  expect(manifestIssueText(issue)).not.toMatch(/\{\{|pluginErrors/);
  // The same issue is rendered a second time: it holds a key and variables, and the language is
  // chosen only when the text is made.
  setLanguage('ru');
  // The lookahead rejects a leftover placeholder anywhere in the line, and the rest asks for a
  // Cyrillic letter.
  expect(manifestIssueText(issue)).toMatch(/^(?!.*\{\{).*[а-я]/);
});

// Paths start inside the first sidecar, and the last column is the field that the issue must name.
// "/~2" is no valid JSON Pointer, where a tilde may be followed only by 0 or 1. The subpath with
// backslashes climbs out of its folder just as one with slashes would. Changing maxCalls is
// reported at the protocol's contract digest, since the digest no longer fits the changed
// protocol.
test.each<[string, unknown, string]>([
  ['entry', '../bridge.js', 'entry'],
  ['transport', 'loopback-http', 'transport'],
  ['readCalls.1', again, 'readCalls'],
  ['classification.1.pointer', '/message', 'classification.error'],
  ['classification.0.pointer', '/a', 'classification.projector'],
  ['classification.2.pointer', '', 'classification.sensitive'],
  ['classification.2.pointer', '/~2', 'classification.pointer'],
  ['classification.3', again, 'classification.duplicate'],
  ['nativeChildren.0.maxInstances', 2, 'nativeChildren.maxInstances'],
  ['nativeChildren.0.sidecarOperationIds', ['other'], 'nativeChildren.sidecarOperationIds'],
  ['nativeChildren.0.protocol.handshake', ['hello'], 'nativeChildren.protocol.handshake'],
  ['nativeChildren.0.protocol.maxCalls', 3, 'nativeChildren.protocolContractDigest'],
  ['operations.0.', 1, ''],
  ['operations.0.bindingSlots.1.pointer', '/auth/token', 'bindingSlots.pointer'],
  ['operations.0.bindingSlots.0.pointer', '/root/key', 'bindingSlots.pointer'],
  ['operations.0.bindingSlots.2.id', 'password', 'bindingSlots'],
  ['operations.0.bindingSlots.2.subpath', 'lib\\..\\..', 'bindingSlots.subpath'],
  ['operations.0.bindingSlots', [{ kind: 'package-root', id: 'root', package: 'driver' }], 'sink'],
  ['operations.1.bindingSlots', [], 'releasesSink'],
  ['operations.1.releasesSink.id', 'other', 'releasesSink'],
  ['operations.1.id', 'vorn.host.abort-recorded', 'id'],
  ['operations.2.direction', 'download', 'bindingSlots.refKinds'],
  ['operations.2.recoverySecrets', {}, 'recoverySecrets'],
])('a sidecar with %s = %j is refused at "%s"', (path, value, field) => {
  // Only the field is compared. If the sidecar passed, the field would be undefined and the row
  // would still fail.
  expect(issueWith(`sidecars.0.${path}`, value)?.vars['field']).toBe(field);
});

// Paths start inside "nativeOperations". The expected text names the operation by its id and then
// the member, so a fault in the first operation reads "operation log: ...". The member blamed may
// be another than the one changed: raising a parameter's minimum to 10 is reported at its maximum.
// LD_PRELOAD is refused for its name, even with a harmless literal, because the dynamic loader on
// Linux loads the libraries it lists into the process.
test.each<[string, unknown, string]>([
  ['tools', [], 'tools'],
  ['tools.1', again, 'tool.id'],
  ['tools.0.command', '/bin/sh', 'tool.command'],
  ['tools.0.relink.versionArgs', [], 'tool.relink.versionArgs'],
  ['tools.0.env.TOKEN', 'x', 'operation log: env.name'],
  ['operations.3', again, 'operation serve: duplicate'],
  ['operations.0.tool', 'ssh', 'operation log: tool'],
  ['operations.0.bindings.0.sink', 'argv', 'operation log: bindings.sink'],
  ['operations.0.bindings.0.format', 'pem', 'operation log: bindings.format'],
  ['operations.0.bindings.1.kind', 'resource', 'operation log: bindings.env'],
  ['operations.0.argv.4', { binding: 'key' }, 'operation log: bindings.position'],
  ['operations.0.argv.4', { binding: 'token' }, 'operation log: bindings.position'],
  ['operations.0.argv.4', { param: 'other' }, 'operation log: argv.param'],
  ['operations.0.argv.1.join.2', { param: 'paths' }, 'operation log: argv.join'],
  ['operations.0.params.0.min', 10, 'operation log: params.max'],
  ['operations.0.stderr.fold', 'full', 'operation log: stderr.fold'],
  ['operations.0.stdout.maxBytes', 0, 'operation log: stdout.maxBytes'],
  ['operations.1.timeoutMs', 1, 'operation shell: timeoutMs'],
  [
    'operations.1.bindings.0',
    { id: 'context', kind: 'resource', sink: 'private-file' },
    'operation shell: bindings.kind',
  ],
  ['operations.1.bindings.1', { id: 'input', kind: 'secret', sink: 'stdin' }, 'operation shell: bindings.sink'],
  ['operations.1.env.LD_PRELOAD', { literal: 'x' }, 'operation shell: env.name'],
  ['operations.1.argv.2', { join: [{ param: 'key' }] }, 'operation shell: env.param'],
  ['operations.1.params.0.type', 'credential', 'operation shell: argv.param'],
  ['operations.1.profile', 'process.exec', 'operation shell: profile'],
  ['operations.2.stopGraceMs', undefined, 'operation serve: stopGraceMs'],
  ['operations.2.stderr.maxBytes', 1, 'operation serve: stderr'],
  ['operations.2.cwd', 'bound-root', 'operation serve: cwd'],
])('native operations with %s = %j are refused at "%s"', (path, value, field) => {
  // The match is exact, so the issue may carry no variable besides the field.
  expect(issueWith(`nativeOperations.${path}`, value)).toEqual({ key: 'nativeOperations', vars: { field } });
});

test('whatever stands in any member, no rule and no digest throws or hangs', () => {
  const hostile = hostileValues();
  // The same hostile values serve for the four shapes below.
  const changes = (value: unknown) => withHostileMembers(value, hostile, 7);
  const { nativeProfiles, nativeOperations, sidecars, capabilities } = NATIVE_MANIFEST;
  for (const row of changes(nativeProfiles![0])) {
    // A digest is expected even for a malformed row, so computing it may not depend on the row
    // having passed the rules first.
    expect(pluginNativeAuthorityDigest(row)).toMatch(/^sha256:/);
    // The result is dropped on purpose: a hostile row may or may not be refused, and only a throw
    // or a hang fails the test.
    pluginNativeProfilesIssue({ capabilities, nativeProfiles: [row] });
  }
  // The rule is called directly, so the hostile catalogue reaches it without another rule of the
  // manifest answering first.
  for (const catalogue of changes(nativeOperations)) pluginNativeOperationsIssue(catalogue);
  for (const changed of changes(sidecars)) pluginSidecarsIssue(changed);
  // The third operation is varied on its own and put back as the only one of the first sidecar.
  // The changes then begin at its own members instead of at the list of sidecars.
  for (const operation of changes(sidecars![0]!.operations![2]))
    pluginSidecarsIssue([{ ...sidecars![0], operations: [operation] }]);
});
