/*
 * Checks the release rules from two sides. The first table calls the pure rule with hand-made
 * package sets. The other tests run the gate over a temporary data folder: a gate at the old
 * version admits an update, then a new gate, as after a restart, tells which acceptances count for
 * the version it runs. The two gates are separate objects that share the folder, so an acceptance
 * has to outlast the gate that took it. A mocked confirmation stands for the person who is asked.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { pluginApplicationReleaseCompatibility } from '#core/shared/plugin-api/packages/release-compatibility.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import type { HealthWindow } from '../../updates/rules/health.ts';
import { versionOf } from '../testing.ts';
import { createPluginApplicationReleaseGate, releaseTargetMessage } from './gate.ts';
import { admitPluginApplicationRelease } from './rules.ts';

const running = pluginApplicationReleaseCompatibility();
/**
 * Has to differ from what runs now, or nothing below would be blocked.
 */
const coming = { ...running, wireCodec: 2 };

it.each([
  ['ok', { target: { version: '2.0.0', ...running } }],
  ['ok', { revoked: ['one'] }],
  ['ok', { decision: 'accept' }],
  ['app_release_invalid', { target: { version: '' } }],
  ['app_release_target_unverified', { target: { version: '2.0.0' }, decision: 'accept' }],
  ['app_release_rollback_unlaunchable', { attended: false, decision: 'accept' }],
  ['app_release_decision_required', { target: { version: '3.0.0', ...running } }],
  ['app_release_rollback_pending', { decision: 'rollback' }],
])('answers %s for %j', (expected, input) => {
  // The range admits 2.0.0, so in the default case it is the differing wireCodec that keeps this
  // set from launching. Version 3.0.0 in the table fails by the range instead, although its other
  // numbers match.
  const set = { ...running, installationId: 'one', api: 3, engines: { vorn: '^2.0.0' } };
  // Only the second set can block; the first has no role and merely counts as degraded.
  const sets = [set, { ...set, role: 'rollback', healthOpen: true }];
  const target = { version: '2.0.0', ...coming };
  // The row is spread last, so it replaces just the defaults that it names.
  const answer = admitPluginApplicationRelease({ target, sets, attended: true, ...input });
  expect(answer.ok ? 'ok' : answer.code).toBe(expected);
});

it.each([
  ['runs', '>=0.1.0', null, true],
  ['does not run', '^0.1.0', null, false],
  ['does not run', '^0.1.0', 'accept', true],
] as const)(
  'while a plugin may go back to a version that %s there (%s), the answer %s lets the application be updated: %s',
  async (_runs, vorn, answer, isAdmitted) => {
    const members = [{ installationId: 'one', pluginId: 'notes' }];
    const kept = { pluginId: 'notes', path: versionOf('notes', '1.0.0', { engines: { vorn } }) };
    // The folder is declared further down, which works because it is read only when a gate is
    // made.
    const gateAt = (version: string) =>
      createPluginApplicationReleaseGate({
        userDataDir,
        version,
        compatibility: running,
        installed: () => [],
        healthWindows: () => [
          { opId: 'update', state: 'pending', members, retained: [kept] } as unknown as HealthWindow,
        ],
      });
    const userDataDir = temporaryFolder();
    const confirm = vi.fn(() => Promise.resolve(answer));
    expect(await gateAt('1.0.0').admit('2.0.0', confirm)).toBe(isAdmitted);
    // ">=0.1.0" covers 2.0.0, so nobody is asked; "^0.1.0" ends before 0.2.0, so the person is
    // asked once.
    expect(confirm).toHaveBeenCalledTimes(vorn === '^0.1.0' ? 1 : 0);
    // Only an accepted operation comes back. The first row is admitted too, but nothing was
    // accepted there.
    expect(gateAt('2.0.0').resume()).toEqual(answer ? ['update'] : []);
  },
);

it("carries a person's acceptance to the signed target alone", async () => {
  const userDataDir = temporaryFolder();
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const members = [{ installationId: 'one', pluginId: 'notes' }];
  const watched = { opId: 'update', members, retained: [{ pluginId: 'notes', path: versionOf('notes', '1.0.0') }] };
  const gateAt = (version: string, compatibility = running) =>
    createPluginApplicationReleaseGate({
      userDataDir,
      version,
      compatibility,
      keys: new Map([['key', publicKey]]),
      installed: () => [],
      healthWindows: () => [watched as unknown as HealthWindow],
    });
  // Signed once, over the coming target. Ed25519 takes no separate digest, hence the null.
  const signature = sign(null, releaseTargetMessage({ version: '2.0.0', ...coming }), privateKey).toString('base64');
  // Reuses that one signature whatever it describes, so describing any other compatibility gives a
  // descriptor that doesn't verify.
  const describeAs = (compatibility: object): void => {
    const descriptor = { schemaVersion: 1, target: { version: '2.0.0', ...compatibility }, keyId: 'key', signature };
    mkdirSync(path.join(userDataDir, 'updates'), { recursive: true });
    writeFileSync(path.join(userDataDir, 'updates/plugin-release-2.0.0.json'), JSON.stringify(descriptor));
  };
  // The first answer is still unused after the rejected call, since that one fails before anyone
  // is asked.
  const confirm = vi.fn<() => Promise<'accept' | null>>().mockResolvedValueOnce(null).mockResolvedValue('accept');

  describeAs(running);
  await expect(gateAt('1.0.0').admit('2.0.0', confirm)).rejects.toMatchObject({
    code: 'app_release_target_unverified',
  });
  describeAs(coming);
  expect(await gateAt('1.0.0').admit('2.0.0', confirm)).toBe(false);
  // A declined update leaves no acceptance behind, even for the exact target.
  expect(gateAt('2.0.0', coming).resume()).toEqual([]);
  expect(await gateAt('1.0.0').admit('2.0.0', confirm)).toBe(true);
  // The old version and the right version with another compatibility get nothing; both parts have
  // to match.
  expect([gateAt('1.0.0'), gateAt('2.0.0'), gateAt('2.0.0', coming)].map((gate) => gate.resume())).toEqual([
    [],
    [],
    ['update'],
  ]);
});
