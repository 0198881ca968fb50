import { chmod, link, mkdtemp, rename, rm, symlink, writeFile } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { isAgentUsageSnapshot } from '#contracts/plugin-api/services/usage-snapshot.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { MessageBoxOptions } from '#contracts/shared/shell/index.ts';
import { startLocalService } from '#test/driver/local-service.ts';
import { PluginConsentJournal } from '../permissions/consent/journal.ts';
import type { HostServiceGrant } from './authority/host-service-broker.ts';
import { PluginPackageAuthority } from './authority/package-authority.ts';
import { acquireHostServiceCallFlight, revokeHostServiceCallFlights, type HostServiceFlight } from './call-flights.ts';
import { authorizeForeignHostServiceCredential } from './credentials/authorization.ts';
import { readBoundedJson } from './credentials/bounded-response.ts';
import { credentialHttpFileIssue } from './credentials/credential-file.ts';
import {
  admittedForeignCredentialFlightScope,
  enforceForeignCredentialConsent,
  foreignCredentialGrant,
  retireDisplacedForeignCredentialConsent,
} from './credentials/grants.ts';
import { captureCredentialHttp } from './credentials/recipe.ts';
import { currentForeignCredentialReviewForManifest } from './credentials/review.ts';
import { callCredentialHttpUsage } from './credentials/usage-request.ts';
import { inspectProductHostServices } from './inspection.ts';
import { createSampleProduct, credentialDescriptor, USAGE_DESCRIPTOR, USAGE_SNAPSHOT } from './testing.ts';
import { assertContract } from './usage/descriptor.ts';
import { utilityUsageInputReady, utilityUsageSnapshot } from './usage/projection.ts';
import { captureNativeUsage } from './usage/recipe.ts';
import { createNativeUsageToolBindings } from './usage/tools.ts';

async function createHost() {
  setLanguage('en');
  const homeDir = await mkdtemp(join(tmpdir(), 'host-services-'));
  const file = join(homeDir, 'token.json');
  const store = (facts = {}) => writeFile(file, JSON.stringify({ token: 'secret', ...facts }), { mode: 0o600 });
  await store();
  const service = await startLocalService((_path, response) => sink.answer(response));
  const sink = {
    got: () => service.requests.map(({ path, authorization }) => [path, authorization]),
    answer: (response: ServerResponse): unknown => response.end(JSON.stringify(USAGE_SNAPSHOT)),
  };
  const journal = new PluginConsentJournal();
  onTestFinished(async () => {
    journal.dispose();
    await rm(homeDir, { recursive: true });
  });

  const { origin } = service;
  const product = createSampleProduct(origin);
  const { manifest, packages, pool } = product;
  const authority = new PluginPackageAuthority({ hostCatalogue: product.catalogue });
  authority.ensureLoaded('quota', 1, manifest);
  const installationId = journal.installationFor('quota');
  const subject = {
    installationId,
    pluginId: 'quota',
    pluginVersion: '1',
    packageDigest: 'first',
    authorityDigests: [],
  };
  const review = (grant: HostServiceGrant) =>
    currentForeignCredentialReviewForManifest(manifest, subject, grant, packages);
  const resolve = (localId: string) =>
    enforceForeignCredentialConsent(
      authority.resolveHostService('quota', localId, 'read', { granted: manifest.capabilities }),
      (grant) => foreignCredentialGrant(journal, grant, review),
    );
  const bindings = createNativeUsageToolBindings({ execute: () => expect.fail('nothing is run'), path: homeDir });
  const portsOf = (grant: HostServiceGrant) => {
    const recipe = captureCredentialHttp(grant, packages, pool);
    return recipe && { recipe, homeDir };
  };
  const inspect = (...localIds: string[]) =>
    inspectProductHostServices(localIds, localIds.map(resolve), {
      credential: portsOf,
      nativeUsage: (grant) => ({ recipe: captureNativeUsage(grant, packages, pool)!, bindings, path: homeDir }),
      product: () => null,
    });
  const show = vi.fn(async (_box: MessageBoxOptions) => 0);
  const manager = {
    consent: journal,
    resolveHostService: (_id: string, localId: string) => resolve(localId),
    foreignCredentialReview: (_id: string, grant: HostServiceGrant) => review(grant),
  };
  return {
    ...product,
    homeDir,
    file,
    store,
    sink,
    origin,
    journal,
    subject,
    show,
    inspect,
    stateOf: async (localId = 'account') => (await inspect(localId)).services[0]?.state,
    authorize: (localId = 'account') =>
      authorizeForeignHostServiceCredential({
        id: 'quota',
        localId,
        manifest,
        journal,
        authority,
        generation: 1,
        review,
        show,
      }),
    revoke: () => foreignCredentialGrant(journal, resolve('account'), review, true),
    async call() {
      const grant = resolve('account') as HostServiceGrant;
      const scopeKey = admittedForeignCredentialFlightScope(manager, 'quota', grant)!;
      const close = () => revokeHostServiceCallFlights(journal, installationId, scopeKey);
      journal.registerDerived({
        installationId,
        capability: 'external-credential',
        scopeKey,
        resourceClass: 'resource-handle',
        close,
      });
      const asked = { installationId, scopeKey, effect: false, timeoutMs: 15_000 };
      const { signal, remainingMs, release } = (await acquireHostServiceCallFlight(
        journal,
        asked,
      )) as HostServiceFlight;
      return callCredentialHttpUsage(null, portsOf(grant)!, { signal, timeoutMs: remainingMs() }).finally(release);
    },
  };
}
type Host = Awaited<ReturnType<typeof createHost>>;

function expectWiped({ buffers }: Host): void {
  expect(buffers.flatMap((bytes) => [...bytes]).filter(Boolean)).toEqual([]);
}

describe("another application's credential", () => {
  it('is not read until the person allows it, and then goes to its sink alone', async () => {
    const host = await createHost();
    expect([await host.stateOf(), host.buffers]).toEqual(['not-authorized', []]);
    expect(await Promise.all([host.authorize(), host.authorize()])).toMatchObject([
      { outcome: 'authorized' },
      { outcome: 'authorized' },
    ]);
    await host.authorize();
    expect(host.show.mock.calls.map(([box]) => box)).toEqual([
      {
        type: 'question',
        title: 'Authorize external credential',
        message: 'Allow Quota (quota) to read your quota?',
        detail: `Source: ~/token.json and nothing else. Sink: ${host.origin}/usage; it gets the token. Operations: account:read. Package: first. Credentials stay in Vorn MAIN and are never sent to the plugin.`,
        buttons: ['Allow', 'Cancel'],
        defaultId: 1,
        cancelId: 1,
      },
    ]);
    const { services, revision } = await host.inspect('account');
    expect(services).toMatchObject([
      { label: 'Sample account', state: 'ready', facts: [{ id: 'required', value: true }] },
    ]);
    expect(await host.call()).toEqual({
      outcome: 'ok',
      sourceRevision: services[0]?.sourceRevision,
      value: USAGE_SNAPSHOT,
    });
    expect(host.sink.got()).toEqual([['/usage', 'Bearer secret']]);
    expect((await host.inspect('account')).revision).toBe(revision);
    await host.store({ token: 'other' });
    expect((await host.inspect('account')).revision).not.toBe(revision);
    expectWiped(host);
  });

  it.each<[string, (host: Host) => unknown, string]>([
    ['that its group may read', ({ file }) => chmod(file, 0o640), 'unavailable'],
    ['with a second name', ({ file }) => link(file, `${file}2`), 'unavailable'],
    ['behind a link', ({ file }) => rename(file, `${file}2`).then(() => symlink(`${file}2`, file)), 'unavailable'],
    ['that is too large', ({ store }) => store({ token: 'x'.repeat(1024) }), 'unavailable'],
    ['that is gone', ({ file }) => rm(file), 'credential-missing'],
    ['that has expired', ({ store }) => store({ expiresAt: 1 }), 'credential-expired'],
    ['with a further fact', ({ store }) => store({ account: 'me' }), 'malformed'],
    ['with a wrong length', ({ store }) => store({ tokenBytes: 5 }), 'malformed'],
    ['without a token', ({ store }) => store({ token: '' }), 'malformed'],
  ])('is not used from a file %s', async (_name, spoil, state) => {
    const host = await createHost();
    await host.authorize();
    await spoil(host);
    expect(await host.stateOf()).toBe(state);
    expect([(await host.call()).outcome, host.sink.got()]).toEqual(['rejected', []]);
    expectWiped(host);
  });

  it('is wiped when its provider is retired while the codec runs', async () => {
    const host = await createHost();
    await host.authorize();
    host.state.duringCodec = () => void (host.state.retired = true);
    expect([await host.call(), host.sink.got()]).toMatchObject([{ code: 'host_service_revoked' }, []]);
    expectWiped(host);
  });

  it.each<[string, (response: ServerResponse) => unknown]>([
    ['credential_rejected', (response) => response.writeHead(401).end('secret')],
    ['sink_refused', (response) => response.writeHead(302, { location: '/elsewhere' }).end()],
    ['sink_response_invalid', (response) => response.end('{"echo":"secret"}')],
    ['sink_unavailable', (response) => response.destroy()],
  ])('tells the plugin no more than %s', async (code, answer) => {
    const host = await createHost();
    await host.authorize();
    host.sink.answer = answer;
    expect(await host.call()).toEqual({ outcome: 'rejected', code, retriable: code === 'sink_unavailable' });
    expect(host.sink.got()).toHaveLength(1);
  });

  it('stops being used in mid-call when consent is revoked', async () => {
    const host = await createHost();
    await host.authorize();
    host.sink.answer = host.revoke;
    expect(await host.call()).toMatchObject({ code: 'host_service_revoked' });
    expect(await host.stateOf()).toBe('not-authorized');
  });

  it.each<[string, (host: Host) => unknown]>([
    ['package', ({ subject }) => (subject.packageDigest = 'second')],
    [
      'file',
      ({ state }) => (state.http = { ...state.http, source: { ...state.http.source, relativePath: '.ssh/id' } }),
    ],
  ])('is asked for again when the %s changes', async (_name, change) => {
    const host = await createHost();
    await host.authorize();
    change(host);
    expect(await host.stateOf()).toBe('not-authorized');
    host.show.mockResolvedValueOnce(1);
    expect(await host.authorize()).toEqual({ outcome: 'cancelled' });
    expect(host.show.mock.lastCall?.[0].title).toBe('Review changed external credential access');
    expect(host.journal.snapshot(host.subject.installationId).map(({ decision }) => decision)).toEqual([
      'deny',
      'deny',
    ]);
  });

  it('is not allowed by going back to a displaced package, or by an answer that came too late', async () => {
    const host = await createHost();
    await host.authorize();
    retireDisplacedForeignCredentialConsent(host.journal, host.subject.installationId, 'second');
    host.show.mockImplementationOnce(async () => ((host.state.retired = true), 0));
    await expect(host.authorize()).rejects.toThrow('retired');
    host.state.retired = false;
    expect(await host.stateOf()).toBe('not-authorized');
    expect([await host.authorize('tool'), await host.authorize('other')]).toEqual([
      { outcome: 'dismissed' },
      { outcome: 'dismissed' },
    ]);
  });

  it('crosses no network in the clear, and minds owner and mode except on Windows', () => {
    expect(() => credentialDescriptor('http://example.test')).toThrow('credential_http_descriptor_invalid');
    const status = { nlink: 1, uid: 2, mode: 0o666 };
    expect([credentialHttpFileIssue(status, 'linux', 1), credentialHttpFileIssue(status, 'win32')]).toEqual([
      'credential_wrong_owner',
      null,
    ]);
  });

  it("reads its sink's answer up to the limit", async () => {
    const read = (body: string | ReadableStream | null) =>
      readBoundedJson(new Response(body), { asset: { response: { maxBytes: 20 } }, assertCurrent() {} }, () => {});
    expect([await read(null), await read('1'.padEnd(20))]).toEqual([null, 1]);
    await expect(read('1'.padEnd(21))).rejects.toThrow('Response exceeded its byte limit');
    await expect(read('{"__proto__":1}')).rejects.toThrow('Unsafe response value');
    await expect(read(new ReadableStream({ pull: (stream) => stream.error(new Error('cut')) }))).rejects.toThrow('cut');
    const stuck = new ReadableStream({
      pull: (stream) => stream.enqueue(new Uint8Array(30)),
      cancel: () => expect.fail(),
    });
    await expect(read(stuck)).rejects.toMatchObject({ name: 'CredentialHttpCleanupError', errors: { length: 2 } });
  });
});

describe("an agent tool's usage", () => {
  it('is ready once the tool is installed; an undeclared service fails the whole inspection', async () => {
    const host = await createHost();
    expect(await host.stateOf('tool')).toBe('unavailable');
    await writeFile(join(host.homeDir, 'sample-tool'), '#!/bin/sh\n', { mode: 0o700 });
    expect((await host.inspect('tool', 'account')).services).toMatchObject([
      { label: 'Sample tool', state: 'ready' },
      { state: 'not-authorized' },
    ]);
    await expect(host.inspect('tool', 'other')).rejects.toMatchObject({ code: 'host_service_undeclared' });
    host.state.retired = true;
    expect(await host.stateOf('tool')).toBe('unavailable');
  });

  it.each([{ timeoutMs: 15_001 }, { captureBytes: 4_194_305 }, { input: '\0' }])(
    'is not read under a contract with %j',
    (change) => {
      const contract = USAGE_DESCRIPTOR.probes[0]!.contracts[0]!;
      expect(() => assertContract({ ...contract, operations: [{ ...contract.operations[0], ...change }] })).toThrow(
        TypeError,
      );
    },
  );

  it.each([
    [{ unlimited: true, remainingPercent: null, usedRequests: 1e12 }, true],
    [{ unlimited: true, remainingPercent: 0 }, false],
    [{ remainingPercent: null }, false],
    [{ resetsAt: undefined }, false],
    [{ usedRequests: 1e12 + 1 }, false],
    [{ account: 'me' }, false],
  ])('may have a window with %j: %s', (change, valid) => {
    expect(isAgentUsageSnapshot({ ...USAGE_SNAPSHOT, windows: [{ ...USAGE_SNAPSHOT.windows[0], ...change }] })).toBe(
      valid,
    );
  });

  it('is taken only from a clean projection that came in time', async () => {
    const snapshot = JSON.stringify(USAGE_SNAPSHOT);
    function portsOf(facts: Record<string, unknown>, text: string, lasts = 1) {
      let left = 100;
      const run = async () => ((left -= lasts), { ok: true as const, facts, bytes: new TextEncoder().encode(text) });
      return { signal: new AbortController().signal, remainingMs: () => left, codec: { run } };
    }
    const projections = [
      portsOf({}, snapshot),
      portsOf({ a: 1 }, snapshot),
      portsOf({}, '{'),
      portsOf({}, snapshot, 100),
    ];
    expect(await Promise.all(projections.map((ports) => utilityUsageSnapshot('usage', '', ports)))).toEqual([
      USAGE_SNAPSHOT,
      null,
      null,
      null,
    ]);
    const readiness = [portsOf({ ready: true }, ''), portsOf({ ready: true }, 'x'), portsOf({ ready: true, a: 1 }, '')];
    expect(await Promise.all(readiness.map((ports) => utilityUsageInputReady('ready', '', ports)))).toEqual([
      true,
      false,
      false,
    ]);
  });
});
