/** From an operation's input to the service and back. */
import { randomBytes } from 'node:crypto';
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import { errorCode, nullIfAbsent } from '#core/main/filesystem/file-errors.ts';
import type { HostServiceGrant } from '#core/main/plugin-host/services/authority/host-service-broker.ts';
import { acquireHostServiceCallFlight } from '#core/main/plugin-host/services/call-flights.ts';
import type { HostServiceCaller } from '#core/main/plugin-host/services/calls/admission.ts';
import type { PluginHostServiceEffectJournal } from '#core/main/plugin-host/services/calls/effect-journal.ts';
import { codedError } from '#core/main/plugin-host/services/contract.ts';
import { HOST_CODEC_DEADLINE_MS } from '#core/main/plugin-host/services/limits.ts';
import { rejected } from '../native-services/outcomes.ts';
import type { CapturedProductHostContract, ProjectBinding } from './contract.ts';
import type { QuorvaneOperation } from './descriptor.ts';
import {
  type DiscoverRemote,
  type QuorvaneDiscovery,
  readDiscoveryFile,
  type RemoteQuorvaneDiscovery,
  runtimeDiscovery,
} from './discovery.ts';
import { dispatchHostServiceEffect, enterHostServiceEffectFlight, replayHostServiceEffect } from './effects.ts';
import {
  type CredentialContext,
  projectHostServiceCallResult,
  type QuorvaneFlight,
  type QuorvaneRequest,
  type QuorvaneResult,
  requestQuorvaneHost,
  withDeclaredRefusal,
} from './requests.ts';

/**
 * All that one call needs. The grant names the operation, the captured contract holds its policy
 * and codec, and the journal both owns the flight and records writes.
 */
export interface QuorvaneCall {
  readonly homeDir: string;
  readonly grant: HostServiceGrant;
  readonly input: unknown;
  /** Its check covers the call's admission too. */
  readonly captured: CapturedProductHostContract;
  /**
   * When given, it replaces the discovery file in the home folder.
   */
  readonly remote: DiscoverRemote | undefined;
  readonly project: ProjectBinding;
  readonly subject: HostServiceCaller;
  readonly journal: PluginHostServiceEffectJournal;
  readonly idempotencyKey?: string | undefined;
  readonly credential?: CredentialContext | undefined;
  readonly onDispatchedEffect?: (() => void) | undefined;
  readonly fetch?: typeof fetch | undefined;
}

export async function callQuorvaneHostService(call: QuorvaneCall): Promise<HostServiceCallOutcome> {
  const { grant, captured, journal, subject } = call;
  // Undeclared operations, and those that need a project storage when none is set, are refused
  // before a flight is taken.
  const policy = captured.policy(grant.operationId);
  if (!policy) return rejected('host_service_operation_undeclared');
  if (policy.storage && call.project.primary === '') return rejected('project_storage_unset');
  const { timeoutMs } = policy;
  // Whatever is not a read counts as an effect, for the flight here and for the journal later.
  const effect = policy.effect !== 'read';
  const flight = await acquireHostServiceCallFlight(journal, {
    installationId: subject.installationId,
    effect,
    timeoutMs,
  });
  if (!flight.ok) return rejected(flight.code);
  try {
    const result = await exchange(call, policy, flight);
    return projectHostServiceCallResult(result, policy.envelopes);
  } catch (error) {
    // The transport's own words may hold the address or the token.
    if (flight.signal.aborted || errorCode(error) === 'host_service_revoked') return rejected('host_service_revoked');
    // May throw, and then the error leaves this function instead of becoming an outcome. Past this
    // point the cause is either time or the service, and both are marked retriable.
    captured.assertCurrent();
    if (errorCode(error) === 'deadline_exceeded' || flight.remainingMs() <= 0)
      return rejected('deadline_exceeded', true);
    return rejected('service_unreachable', true);
  } finally {
    flight.release();
  }
}

/**
 * Encodes the input, finds the service and sends. Reads go out directly; writes pass through the
 * journal in once.
 */
async function exchange(
  call: QuorvaneCall,
  policy: QuorvaneOperation,
  flight: QuorvaneFlight,
): Promise<QuorvaneResult> {
  const { captured, credential, remote } = call;
  // Comes before discovery, so that the token is not in memory while the codec works, and a
  // refused input needs no discovery at all.
  const request = await encode(call, policy);
  const discovery = await discover(call);
  if (!discovery) return { offline: true };
  try {
    captured.assertCurrent();
    const send = async (): Promise<QuorvaneResult> =>
      withDeclaredRefusal(
        await requestQuorvaneHost(discovery, captured, request, flight, { fetch: call.fetch, remote }, credential),
        policy.envelopes,
      );
    // The awaits matter: returning the bare promise would run the finally block at once and wipe
    // the token before the request is done with it.
    return policy.effect === 'read' ? await send() : await once(call, policy.effect, discovery.sourceRevision, send);
  } finally {
    discovery.token.fill(0);
  }
}

/** The service as it is now, or null while it does not run. */
async function discover(call: QuorvaneCall): Promise<QuorvaneDiscovery | RemoteQuorvaneDiscovery | null> {
  const { captured, homeDir, remote } = call;
  if (remote) return await remote();
  // A missing file becomes null, which ends as offline; other read errors go on to the caller.
  const bytes = await readDiscoveryFile(homeDir, captured).catch(nullIfAbsent);
  if (!bytes) return null;
  try {
    // Awaited so that the bytes are wiped after the codec has read them, not before.
    return await runtimeDiscovery(bytes, captured.codec, captured);
  } finally {
    bytes.fill(0);
  }
}

/**
 * Records a write in the journal before sending it. Depending on what the journal finds, it
 * refuses, answers from the record or sends.
 */
async function once(
  call: QuorvaneCall,
  effect: 'idempotent-write' | 'write',
  sourceRevision: string,
  send: () => Promise<QuorvaneResult>,
): Promise<QuorvaneResult> {
  const { grant, journal, subject: caller, input } = call;
  const { localId, operationId, catalogueDigest } = grant;
  // Without a key of the plugin's, one of ours lets the person settle an unknown outcome.
  const idempotencyKey = call.idempotencyKey ?? randomBytes(32).toString('base64url');
  const { installationId, packageDigest } = caller;
  const subject = { installationId, packageDigest, catalogueDigest, sourceRevision };
  // The input and the source revision belong to what is recorded, next to the key and the caller.
  const whole = { ...subject, localId, operationId, effect, idempotencyKey, input };
  const began = journal.begin(whole);
  // No record means nothing was begun and nothing is sent: either the key conflicts or the journal
  // has no room, which is told as status 429.
  if (!('record' in began)) {
    return began.outcome === 'conflict'
      ? { error: 'idempotency_key_conflict', sourceRevision }
      : { status: 429, error: 'effect_journal_capacity', sourceRevision };
  }
  // A replay is answered from the record, without calling send.
  if (began.outcome === 'replay') return replayHostServiceEffect(began.record);
  return await enterHostServiceEffectFlight(journal, whole, began, (record) =>
    dispatchHostServiceEffect(record, send, journal, call.onDispatchedEffect),
  );
}

/** The provider's program writes the body. It gets the secret too, when there is one. */
async function encode(
  { captured, input, project, credential }: QuorvaneCall,
  policy: QuorvaneOperation,
): Promise<QuorvaneRequest> {
  const { method, path, timeoutMs, codecOperation, storage } = policy;
  const request = { method, path, timeoutMs, ...(storage && { storage: project.primary }) };
  // Without a codec operation the input is not sent; the request is just the method, the path and
  // the limits.
  if (codecOperation === undefined) return request;
  const { references } = project;
  const given = { input, references, ...(credential && { credential: credential.value }) };
  // These bytes may hold the credential, so they are wiped as soon as the codec has ended, whether
  // or not it succeeded.
  const bytes = new TextEncoder().encode(JSON.stringify(given));
  captured.assertCurrent();
  const reply = await captured.codec
    .run({ operation: codecOperation, bytes, deadlineMs: HOST_CODEC_DEADLINE_MS })
    .finally(() => bytes.fill(0));
  if (!reply.ok) throw codedError('host_service_input_refused');
  try {
    // With fatal set, invalid UTF-8 throws instead of turning into replacement characters.
    const text = new TextDecoder('utf-8', { fatal: true }).decode(reply.bytes);
    // For a GET the text is a query, which URLSearchParams encodes anew: path "/a" with "x=1&y=b
    // c" gives "/a?x=1&y=b+c". Empty text leaves the path without a question mark.
    if (method === 'GET') return { ...request, path: text === '' ? path : `${path}?${new URLSearchParams(text)}` };
    // Parsed just to make sure it is JSON; the body goes out exactly as the codec wrote it.
    JSON.parse(text);
    return { ...request, body: text };
  } finally {
    reply.bytes.fill(0);
  }
}
