/*
 * Exercises the host-service broker, the native registry and the authority that puts both behind
 * one gate. The fixtures at the top are shared and stay unchanged, while each case builds its own
 * instance, so no loaded plugin carries over between cases. In the tables a code names the refusal
 * that is expected, and `undefined` in its place means success. Cases load a manifest first and
 * question it afterwards, since answers come from what was loaded.
 */
import { describe, expect, it, vi } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import type { ConfigApplyManyCoordinator } from './config-ports.ts';
import { PluginHostServiceBroker } from './host-service-broker.ts';
import { PluginNativeRegistry } from './native-registry.ts';
import { PluginPackageAuthority } from './package-authority.ts';

/**
 * One digest serves the catalogue entry and the declared row, so that the two agree. The native
 * table uses it again as a digest that is well formed but belongs to no profile there.
 */
const contractDigest = `sha256:${'a'.repeat(64)}`;
const entry = {
  coordinate: 'usage',
  contractVersion: 2,
  contractDigest,
  operations: ['read'],
  address: 'own-deployment',
  credential: 'none',
};
const hostCatalogue = { generation: 1, signed: true, entries: [entry] };
/**
 * Plugins ask by `id`, here "quota", while `catalog` names the coordinate of the catalogue entry,
 * here "usage". Address and credential are left out, and single cases add them to provoke a
 * refusal.
 */
const row = { id: 'quota', catalog: 'usage', contractDigest, operations: ['read'] };
/**
 * Rows are `unknown` so that faulty ones, even null, can be passed. Both capabilities are
 * declared, which leaves the grant as the reason when a foreign credential is refused.
 */
const declaring = (...hostServices: unknown[]) => ({
  capabilities: ['host-service', 'external-credential'],
  dependencies: { hostServices },
});
/**
 * Leaves out "external-credential", on which the foreign credential case depends.
 */
const granted = { granted: ['host-service'] };

describe('the host-service broker', () => {
  // Equal rows of one name count as one, and differing ones make the name ambiguous. The 33 rows
  // are all equal and still refused, so the size of the list is judged before repeats are merged.
  it.each([
    ['a row', [row], undefined],
    ['a repeated row', [row, row], undefined],
    ['a row before a faulty one of its name', [row, { ...row, operations: [] }, null], undefined],
    ['a faulty row', [{ ...row, url: '' }], 'host_service_malformed'],
    [
      'two different rows, whatever follows',
      [row, { ...row, catalog: 'other' }, row, { id: 'quota' }],
      'host_service_ambiguous',
    ],
    ['too many rows', Array.from({ length: 33 }, () => row), 'host_service_undeclared'],
    ['another operation', [{ ...row, operations: ['list'] }], 'host_service_operation_undeclared'],
    [
      'a foreign credential',
      [{ ...row, credential: 'foreign-app', foreignSource: 'file' }],
      'host_service_credential_ungranted',
    ],
    ['another address class', [{ ...row, address: 'user-setting' }], 'host_service_catalogue_class_mismatch'],
  ])('answers for %s', (_name, rows, code) => {
    const broker = new PluginHostServiceBroker(hostCatalogue);
    broker.load('p', 1, declaring(...rows));
    expect(broker.resolve('p', 'quota', 'read', granted)).toMatchObject(
      code ? { code } : { ok: true, contractVersion: 2, binding: null },
    );
  });

  it('holds the highest generations, each under the catalogue that it was loaded with', () => {
    const broker = new PluginHostServiceBroker(hostCatalogue);
    // Passes no `granted`, and the broker still answers: the host-service capability is checked by
    // the authority's gate, not here. Without a generation the highest one held is meant.
    const at = (generation?: number) => broker.resolve('p', 'quota', 'read', { generation });
    // The order matters: 7 arrives last but is lower than the three already held, so it is not
    // kept.
    for (const generation of [8, 9, 10, 7]) broker.load('p', generation, declaring(row));
    expect([at(7), at(8), at()]).toMatchObject([
      { code: 'host_service_generation_revoked' },
      { ok: true },
      { generation: 10 },
    ]);
    broker.replaceCatalogue({ ...hostCatalogue, generation: 2 });
    broker.load('p', 11, declaring(row));
    // Generation 10 was loaded under catalogue 1 and is refused once catalogue 2 is in place.
    // Generation 11 was loaded after the change and answers under it.
    expect([at(10), at()]).toMatchObject([
      { code: 'host_service_catalogue_generation_changed' },
      { catalogueGeneration: 2 },
    ]);
    // Three generations are held at a time. Loading 11 pushed out 8 and left 9, 10 and 11, so
    // revoking 10 counts 1, revoking the rest counts 2, and a further call finds 0.
    expect([broker.revoke('p', 10), broker.revoke('p'), broker.revoke('p')]).toEqual([1, 2, 0]);
    expect(at()).toMatchObject({ code: 'host_service_package_unknown' });
  });
});

describe('the native registry', () => {
  const profile = sampleNativeProfile({ id: 'run', platform: 'linux' });
  // Shares id and platform with `profile` and differs in its output, so both rows are valid by
  // themselves and only their meeting is ambiguous.
  const other = sampleNativeProfile(
    { id: 'run', platform: 'linux' },
    { output: { stdout: 'discard', stderr: 'discard' } },
  );

  // Repeating the first row after a different one does not settle the ambiguity. A profile for
  // another platform gets a code of its own, apart from a name that was not declared at all.
  it.each([
    ['a repeated row', [profile, profile], undefined],
    ['two different rows', [profile, other, profile], 'native_profile_ambiguous'],
    ['a false digest', [{ ...profile, authorityDigest: contractDigest }], 'native_profile_digest_mismatch'],
    ['a faulty row', [{ ...profile, surface: 'other' }], 'native_profile_malformed'],
    ['another platform', [sampleNativeProfile({ id: 'run', platform: 'darwin' })], 'native_profile_platform_absent'],
    ['no row', [], 'native_profile_undeclared'],
  ])('answers for %s', (_name, nativeProfiles, code) => {
    const registry = new PluginNativeRegistry();
    // The generation of -1 is deliberate: the answer below is expected to carry 0.
    const { admitted, duplicates, rejected } = registry.load('p', -1, {
      capabilities: ['exec', 'service'],
      nativeProfiles,
    });
    expect(registry.resolve('p', 'run', 'linux')).toMatchObject(
      code ? { code } : { generation: 0, authority: profile.profile },
    );
    // `load` answers the rejected rows as a list, whereas `counts` gives their number. The package
    // is counted even when no row of it was admitted.
    expect(registry.counts()).toMatchObject({ packages: 1, admitted, duplicates, rejected: rejected.length });
  });
});

describe('the package authority', () => {
  it('refuses before the broker is asked', () => {
    const authority = new PluginPackageAuthority({ hostCatalogue });
    authority.ensureLoaded('p', 1, declaring(row));
    // The empty options hold no `granted`, which the gate reads as an empty list.
    expect(authority.resolveHostService('p', 'quota', 'read', {})).toMatchObject({
      code: 'host_service_capability_ungranted',
    });
    authority.bindHostCatalogueBarrier(() => false);
    const refusal = { code: 'host_service_catalogue_unavailable' };
    // "other" was never declared, yet it gets the same refusal as "quota", which shows that the
    // gate answered for both.
    expect(authority.inspectHostServices('p', ['quota', 'other'], granted)).toMatchObject([refusal, refusal]);
  });

  it('loads a generation once, and revokes it everywhere although a registry fails', () => {
    const authority = new PluginPackageAuthority({ hostCatalogue });
    const resolves = () => authority.resolveHostService('p', 'quota', 'read', granted).ok;
    const revoke = vi.fn();
    // `expect.fail` throws. This revoker is attached first, so the call recorded by the second one
    // proves that the loop went on after the failure.
    authority.attachRevoker({ revoke: () => expect.fail('stuck') });
    authority.attachRevoker({ revoke });
    authority.ensureLoaded('p', 1, declaring(row), 'first');
    // The same generation again: the empty manifest is ignored, so "quota" still resolves, but the
    // installation id is replaced.
    authority.ensureLoaded('p', 1, declaring(), 'second');
    expect([resolves(), authority.installationIdFor('p')]).toEqual([true, 'second']);
    expect(() => authority.revokeAll()).toThrow('stuck');
    expect([resolves(), authority.installationIdFor('p'), revoke.mock.calls]).toEqual([false, null, [['p']]]);
    // Generation 1 loads again only because revoking forgot it, although a registry had failed.
    authority.ensureLoaded('p', 1, declaring(row));
    expect(resolves()).toBe(true);
  });

  const subject = { installationId: 'i', packageDigest: 'd' };
  const requests = [{ localId: 'a' }, { localId: 'b' }];
  // The order of the ids counts: a result for "b", "a" does not answer requests for "a", "b" and
  // is expected to be refused.
  const resultFor = (...ids: string[]) => ({
    outcome: 'applied',
    mutationRevision: mintPluginRefHandle(),
    targets: ids.map((localId) => ({ localId, state: 'applied' })),
  });
  const planned = { ok: true, outcome: 'planned', planId: 'plan' };
  const catalogue = {
    digest: () => 'c',
    generation: () => 1,
    descriptorForCoordinate: () => null,
    hasSourceConsumer: () => false,
  };

  // Columns are the plan, the result of applying it, whether "b" is blocked for recovery, and the
  // expected code. The result is null where the plan alone settles the answer. In the last case
  // one blocked target turns an applied result into "recovery-required" for the whole request.
  it.each([
    [planned, resultFor('a', 'b'), false, undefined],
    [{ ok: true, outcome: 'complete', result: resultFor('a', 'b') }, null, false, undefined],
    [planned, resultFor('b', 'a'), false, 'unavailable'],
    [planned, { ok: false, code: 'config_target_stale' }, false, 'stale'],
    [{ ok: false, code: 'config_target_capacity' }, null, false, 'unavailable'],
    [planned, resultFor('a', 'b'), true, 'recovery-required'],
  ])("answers an automation's apply %#", async (plan, applied, blocked, code) => {
    const authority = new PluginPackageAuthority({
      createConfigTargetCatalogue: () => catalogue,
      createConfigApplyMany: () =>
        ({ plan: async () => plan, apply: async () => applied }) as ConfigApplyManyCoordinator,
      configRecoveryBlocker: { isBlocked: (_installation, localId) => blocked && localId === 'b' },
    });
    expect(await authority.applyConfigTargetsInternal('p', {}, subject, requests, 'key')).toMatchObject(
      code ? { code } : { ok: true },
    );
  });

  it('applies for a person only with a catalogue, and only while the plugin is loaded', async () => {
    const apply = (authority: PluginPackageAuthority) => authority.applyConfigTargets('p', {}, subject, requests);
    await expect(apply(new PluginPackageAuthority())).rejects.toMatchObject({ code: 'config_target_unavailable' });
    // The stub surface hands back what `isCurrent` says, so the test can read the check itself. It
    // needs a `revoke` because the authority calls that on the surface when the plugin is revoked.
    const authority = new PluginPackageAuthority({
      createConfigTargetCatalogue: () => catalogue,
      createConfigApplySurface: (_coordinator, _presenter, isCurrent) => ({
        applyMany: async (context) => isCurrent(context) as never,
        revoke() {},
      }),
    });
    // The installation id must equal the one in `subject`, or the call would not count as current.
    authority.ensureLoaded('p', 1, {}, 'i');
    expect(await apply(authority)).toBe(true);
    authority.revoke('p');
    expect(await apply(authority)).toBe(false);
  });
});
