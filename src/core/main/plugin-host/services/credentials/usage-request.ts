/** The one request that another application's credential is used for. The plugin gets a snapshot or a code, no more. */
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import type { PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import { utilityUsageSnapshot } from '../usage/projection.ts';
import { readBoundedJson } from './bounded-response.ts';
import { isCredentialExpired, isCredentialMissing, readCredential, type Credential } from './credential-file.ts';
import type { CredentialHttpPorts, CredentialHttpRecipe } from './recipe.ts';

export interface CredentialHttpControl {
  /** The flight's. */
  readonly signal: AbortSignal;
  readonly timeoutMs: number;
  readonly fetch?: typeof fetch | undefined;
}

function rejected(code: string, retriable = false): HostServiceCallOutcome {
  return Object.freeze({ outcome: 'rejected', code, retriable });
}

/** It never throws: an error's text could hold the token, or whatever the sink has sent. */
export async function callCredentialHttpUsage(
  input: unknown,
  ports: CredentialHttpPorts,
  control: CredentialHttpControl,
): Promise<HostServiceCallOutcome> {
  if (input !== null && input !== undefined) return rejected('invalid_input');
  const deadline = performance.now() + control.timeoutMs;
  const signal = AbortSignal.any([control.signal, AbortSignal.timeout(control.timeoutMs)]);
  const interruption = (): HostServiceCallOutcome | null => {
    if (control.signal.aborted || isRetired(ports.recipe)) return rejected('host_service_revoked');
    return signal.aborted ? rejected('deadline_exceeded', true) : null;
  };
  let credential: Credential | null = null;
  try {
    credential = await readCredential(ports);
    if (!credential?.token.every(isTokenByte)) return rejected('credential_malformed');
    if (isCredentialExpired(credential)) return rejected('credential_expired');
    ports.recipe.assertCurrent();
    const remainingMs = (): number => Math.floor(deadline - performance.now());
    const outcome = await request(ports.recipe, credential, { ...control, signal }, remainingMs);
    return interruption() ?? outcome;
  } catch (error) {
    if (credential) return interruption() ?? rejected('sink_unavailable', true);
    return interruption() ?? rejected(isCredentialMissing(error) ? 'credential_missing' : 'credential_unavailable');
  } finally {
    credential?.token.fill(0);
  }
}

function isTokenByte(byte: number): boolean {
  return byte > 0x20 && byte < 0x7f;
}

function isRetired(recipe: CredentialHttpRecipe): boolean {
  try {
    recipe.assertCurrent();
    return false;
  } catch {
    return true;
  }
}

async function request(
  recipe: CredentialHttpRecipe,
  { token, sourceRevision }: Credential,
  { signal, fetch: send = fetch }: CredentialHttpControl,
  remainingMs: () => number,
): Promise<HostServiceCallOutcome> {
  const { method, headers } = recipe.operation;
  const response = await send(recipe.reviewBinding.sink, {
    method,
    headers: { accept: 'application/json', ...headers, authorization: `Bearer ${new TextDecoder().decode(token)}` },
    // The person allowed this address and no other.
    redirect: 'manual',
    signal,
  });
  token.fill(0);
  const { status } = response;
  if (!response.ok) {
    await response.body?.cancel();
    if (status === 401 || status === 403) return rejected('credential_rejected');
    return status === 429 || status >= 500 ? rejected('sink_unavailable', true) : rejected('sink_refused');
  }
  const { codec, asset } = recipe;
  const snapshot = await readBoundedJson(response, recipe, () => {}).then(
    (answer) =>
      utilityUsageSnapshot(asset.response.codecOperation, JSON.stringify(answer), { signal, remainingMs, codec }),
    () => null,
  );
  if (!snapshot) return rejected('sink_response_invalid');
  return Object.freeze({ outcome: 'ok', sourceRevision, value: snapshot as PluginWorkerValue });
}
