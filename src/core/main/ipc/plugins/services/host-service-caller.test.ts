/*
 * Drives PluginHostServiceCalls against stubbed dispatchers, with a real consent journal and real
 * call flights beneath it. createPlugin keeps the grant, package digest and credential scope in
 * one mutable state object, and the tests change it before or during a call to see what the caller
 * then refuses. The refusals are checked by code, or by text where the text is what counts. The
 * last test goes one layer deeper and runs the managed agent runtime ports over a fake host, so
 * that operation names, inputs and failures pass through the real mapping.
 */
import { expect, test, vi } from 'vitest';
import { MANAGED_AGENT_RUNTIME_COORDINATE } from '#contracts/plugin-api/services/host-contracts.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type {
  HostServiceGrant,
  HostServiceResolution,
} from '../../../plugin-host/services/authority/host-service-broker.ts';
import { acquireHostServiceCallFlight, type HostServiceFlight } from '../../../plugin-host/services/call-flights.ts';
import { createHostServiceConsentFlights } from '../../../plugin-host/services/calls/consent-flights.ts';
import {
  NO_HOST_SERVICE_DISPATCHERS,
  type HostServiceDispatchers,
} from '../../../plugin-host/services/calls/dispatchers.ts';
import {
  createPluginHostRuntimePorts,
  ManagedRuntimeFailure,
  type ManagedAgentRuntimeHost,
} from '../../../plugin-host/services/calls/managed-runtime.ts';
import { PluginConsentJournal } from '../../../plugin-host/permissions/consent/journal.ts';
import { PluginHostServiceCalls } from './host-service-caller.ts';

const page = {} as Page;
const principal = 'bearer' as unknown as PluginPrincipal;
const target = { sender: page, principal, localId: 'notes', operationId: 'add' };
const OK = { outcome: 'ok', sourceRevision: 'r', value: null } as const;

function createPlugin(dispatchers: Partial<HostServiceDispatchers> = {}, catalog = 'sample.notes') {
  const consent = new PluginConsentJournal();
  const grant = { ok: true, pluginId: 'sample', generation: 1, localId: 'notes', operationId: 'add', catalog };
  // The ports read this object when they are called and hold no copy of its fields. A test that
  // assigns a new resolution, digest or scope therefore changes what the next check sees, even
  // while a call is running.
  const state = {
    consent,
    flights: {},
    packageDigest: 'first',
    resolution: { ...grant, credential: 'none' } as HostServiceResolution,
    scope: 'scope' as string | null,
  };
  // Built anew for each call, so a changed packageDigest shows in the subject at once, while the
  // installation stays the one that the consent journal gives for the plugin.
  const subject = () => ({ installationId: consent.installationFor('sample'), packageDigest: state.packageDigest });
  const calls = new PluginHostServiceCalls({
    plugins: { consent, hostServiceEffectSubject: subject, resolveHostService: () => state.resolution },
    resolvePluginPrincipal: () => 'sample',
    dispatchers: { ...NO_HOST_SERVICE_DISPATCHERS, ...dispatchers },
    hostServiceCallsHangFromConsent: createHostServiceConsentFlights(consent, state.flights),
    foreignCredentialScope: () => state.scope,
    windowOwnerId: () => 'window',
    onDispatchedEffect: vi.fn(),
  });
  // Object.assign returns the state object itself and not a copy, which is what lets writes to the
  // returned plugin reach the ports.
  return Object.assign(state, { calls, subject });
}

type Plugin = ReturnType<typeof createPlugin>;

// Each row moves one thing that the call was admitted on: the consent is revoked, the package
// digest goes from 'first' to 'second', or the grant gains another catalogueDigest.
test.each<[string, (plugin: Plugin) => unknown]>([
  ['the consent', (plugin) => plugin.consent.revoke(plugin.subject().installationId)],
  ['the package', (plugin) => Object.assign(plugin, { packageDigest: 'second' })],
  ['the grant', (plugin) => Object.assign(plugin, { resolution: { ...plugin.resolution, catalogueDigest: 'new' } })],
])('a running call is refused once %s has moved', async (_what, move) => {
  const plugin = createPlugin({
    async callNativeHostService(_grant, _input, { assertCurrent }) {
      // This first check must pass, which shows that the refusal comes from the move and not from
      // the setup. The move then happens after an await, as it would in a call that is already
      // under way.
      assertCurrent();
      await Promise.resolve();
      move(plugin);
      assertCurrent();
      return OK;
    },
  });
  await expect(plugin.calls.call(target, null)).rejects.toMatchObject({ code: 'host_service_revoked' });
});

test('withdrawing a consent ends the calls that rest on it, again and again', async () => {
  const signals: AbortSignal[] = [];
  const plugin = createPlugin({
    async callNativeHostService(_grant, _input, { installationId, scopeKey }) {
      const subject = { installationId, scopeKey, effect: false, timeoutMs: 60_000 };
      // The flight is never released here, so it stays open after the call has returned and its
      // signal can still be aborted by a later withdrawal.
      const flight = (await acquireHostServiceCallFlight(plugin.flights, subject)) as HostServiceFlight;
      signals.push(flight.signal);
      return OK;
    },
  });
  const { installationId } = plugin.subject();
  const started = async (credential: string) => {
    // A new resolution object per call, so that the credential of one call does not reach back
    // into the grant of an earlier one.
    plugin.resolution = { ...(plugin.resolution as HostServiceGrant), credential };
    await plugin.calls.call(target, null);
  };
  const aborted = () => signals.map((signal) => signal.aborted);
  await started('foreign-app');
  await started('none');
  // The first call used a foreign credential and hangs from the scope 'scope'; the second has a
  // null scope. Withdrawing that one credential consent therefore ends the first and leaves the
  // second running.
  plugin.consent.revoke(installationId, { capability: 'external-credential', scopeKey: 'scope' });
  expect(aborted()).toEqual([true, false]);
  plugin.consent.revoke(installationId, { capability: 'host-service' });
  expect(aborted()).toEqual([true, true]);
  // A call begun after a withdrawal gets a fresh signal, and the next withdrawal must reach it
  // too. This one names no capability and so takes back everything of the installation.
  await started('none');
  plugin.consent.revoke(installationId);
  expect(aborted()).toEqual([true, true, true]);
});

test('a call that nobody serves, or that the person must allow, says so', async () => {
  const askers = { hostServiceRequiresPermission: () => true, callNativeHostServicePermission: () => OK };
  // With no dispatchers at all, the call falls through every route to the final error, which names
  // the catalog.
  await expect(createPlugin().calls.call(target, null)).rejects.toThrow('No host-service dispatcher for sample.notes');
  await expect(createPlugin(askers).calls.call(target, null)).rejects.toMatchObject({
    code: 'host_service_permission_required',
  });
  // The same askers that make `call` refuse serve callWithPermission, and toBe shows that the
  // dispatcher's answer is passed on as the same object.
  await expect(createPlugin(askers).calls.callWithPermission(target, null)).resolves.toBe(OK);
  await expect(createPlugin().calls.callWithPermission(target, null)).rejects.toMatchObject({
    code: 'host_service_permission_route_unknown',
  });
  // An agent session that no dispatcher answers is a resolved outcome and not a thrown refusal, so
  // the plugin can read code and retriable from it.
  await expect(createPlugin({}, 'vorn.services.agent-sessions').calls.call(target, null)).resolves.toEqual({
    outcome: 'rejected',
    code: 'agent_session_unavailable',
    retriable: false,
  });
  const foreign = createPlugin();
  foreign.resolution = { ...(foreign.resolution as HostServiceGrant), credential: 'foreign-app' };
  // A null scope means that the consent for the foreign credential has moved, and the call must
  // stop before any dispatcher sees it.
  foreign.scope = null;
  await expect(foreign.calls.call(target, null)).rejects.toMatchObject({ code: 'host_service_credential_ungranted' });
  foreign.resolution = { ok: false, code: 'host_service_undeclared', detail: 'none named notes' };
  // A plugin gets only the text.
  await expect(foreign.calls.call(target, null)).rejects.toThrow('host_service_undeclared: none named notes');
});

test('the managed agent runtime gets its secrets from two places, and answers its failures', async () => {
  const status = { running: true, generation: 1, configurationId: null, version: '1', log: '' };
  const secrets: unknown[] = [];
  const host: ManagedAgentRuntimeHost = {
    bindLeaseDirectory: () => '',
    async start(_owner, spec, resolveSecret, _onDispatchedEffect, prepareSecrets) {
      // Preparation comes before the secrets are resolved. It answers false for a gateway key
      // other than 'gateway', and the start then ends as secret_missing.
      if (!(await prepareSecrets?.(spec))) throw new ManagedRuntimeFailure('secret_missing');
      // The two keys take different routes: 'gateway' is a launch slot and gives 'gateway of
      // sample', while 'own' is none and comes back from otherSecret as it is.
      secrets.push(resolveSecret('A', { key: 'gateway' }), resolveSecret('B', { key: 'own' }));
      return status;
    },
    async stop() {
      throw new ManagedRuntimeFailure('runtime_configuration_busy');
    },
    status: () => status,
    async retire() {
      // An ordinary error, unlike the ManagedRuntimeFailure of stop, to see which code a failure
      // without one of its own gets.
      throw new Error('disk');
    },
    present: () => 'token',
  };
  const runtime = createPluginHostRuntimePorts(host, {
    gatewaySecret: (pluginId, key) => `${key} of ${pluginId}`,
    otherSecret: (_pluginId, { key }) => key,
    prepareGatewaySecret: async (_pluginId, key) => key === 'gateway',
    isHostLaunchSlot: (key) => key.startsWith('gateway'),
  });
  const { calls, ...plugin } = createPlugin({ managedAgentRuntime: () => runtime }, MANAGED_AGENT_RUNTIME_COORDINATE);
  const call = (operationId: string, input: unknown = null) => {
    // The operation is written into the resolution object itself. The rest pattern above made a
    // new plugin object, so assigning plugin.resolution would not reach the ports, but both still
    // share this inner object.
    Object.assign(plugin.resolution, { operationId });
    return calls.call(target, input);
  };
  expect(await call('start', { secrets: { A: { key: 'gateway' }, B: { key: 'own' } } })).toMatchObject({
    value: status,
  });
  expect(secrets).toEqual(['gateway of sample', 'own']);
  // 'gateway of another' starts with 'gateway' and so counts as a launch slot, but its preparation
  // answers false. The plain 'disk' error of retire becomes runtime_start_failed, and status
  // refuses the empty object that present accepts.
  const outcomes = [
    ['start', { secrets: { A: { key: 'gateway of another' } } }, { code: 'secret_missing', retriable: false }],
    ['stop', null, { code: 'runtime_configuration_busy', retriable: true }],
    ['retire', {}, { code: 'runtime_start_failed', retriable: true }],
    ['status', {}, { code: 'invalid_input' }],
    ['present', {}, { outcome: 'ok', value: { runToken: 'token' } }],
    ['other', null, { code: 'host_service_operation_undeclared' }],
  ] as const;
  // One after the other, because the calls share the operationId of a single resolution object.
  for (const [operationId, input, outcome] of outcomes) expect(await call(operationId, input)).toMatchObject(outcome);
});
