/** Asks an installed agent tool how much of the person's quota is left. The tool uses its own login. */
import { createHash } from 'node:crypto';
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import { childEnd, closeChildPipes, endProcessTree } from '#core/main/platform/process/child-end.ts';
import type { Environment } from '#core/main/platform/process/environment.ts';
import type { SpawnProcess, SupervisedChild } from '#core/main/platform/process/supervised-child.ts';
import { acquireHostServiceCallFlight, type HostServiceFlight } from '#core/main/plugin-host/services/call-flights.ts';
import { utilityUsageInputReady, utilityUsageSnapshot } from '#core/main/plugin-host/services/usage/projection.ts';
import { type NativeUsagePorts, nativeUsageToolSpec } from '#core/main/plugin-host/services/usage/tools.ts';
import { rejected, settled } from './outcomes.ts';

export interface UsageProbeContext {
  readonly installationId: string;
  readonly scopeKey?: string | null;
  /** The journal of effects, which owns the flights of all host-service calls. */
  readonly flightOwner: object;
  readonly spawn: SpawnProcess;
  /** The person's own variables. */
  readonly environment: Environment;
}

const ENDING = { graceMs: 0, confirmMs: 1000 };
/** Each look at the output costs a restricted process, so a burst of output gets one. */
const READINESS_PAUSE_MS = 200;

export async function callUsageProbe(
  input: unknown,
  ports: NativeUsagePorts,
  context: UsageProbeContext,
): Promise<HostServiceCallOutcome> {
  // The probe takes no input; null and undefined both stand for none.
  if (input !== null && input !== undefined) return rejected('invalid_input');
  const { installationId, scopeKey, flightOwner } = context;
  const { timeoutMs } = ports.recipe.operation;
  const subject = { installationId, scopeKey, background: true, effect: false, timeoutMs };
  // Admission can be refused with a code of its own, and then there is nothing to release. Once
  // admitted, all work lies inside the try, so the flight is released on every path.
  const flight = await acquireHostServiceCallFlight(flightOwner, subject);
  if (!flight.ok) return rejected(flight.code);
  try {
    return await probe(ports, context, flight);
  } catch {
    // What went wrong may name the account.
    if (flight.signal.aborted) return rejected('host_service_revoked');
    // Both answers are marked retriable, unlike the revocation above, which is checked first
    // because an abort also makes the work fail.
    return flight.remainingMs() <= 0 ? rejected('deadline_exceeded', true) : rejected('usage_probe_failed', true);
  } finally {
    flight.release();
  }
}

async function probe(
  { recipe, bindings, homeDir, workspaceDir, path }: NativeUsagePorts,
  { spawn, environment }: UsageProbeContext,
  { signal, remainingMs }: HostServiceFlight,
): Promise<HostServiceCallOutcome> {
  recipe.assertCurrent();
  const admitted = await bindings.ensure(nativeUsageToolSpec(recipe));
  if (!admitted.ok) return rejected(admitted.code);
  // The program started below is the one this second check returns, not the one from ensure.
  const checked = await bindings.recheck(admitted.value);
  if (!checked.ok) return rejected(checked.code);
  // Asked again because the call may have lost its standing during the two waits above.
  recipe.assertCurrent();
  const { operation, contract, codec, probe: described } = recipe;
  const inProject = contract.address.cwd === 'active-project-or-home';
  // Runs in the project only when the contract asks for it and a project is open, otherwise in the
  // home folder. PATH is set after the person's variables, so the given path wins.
  const child = spawn(checked.value.realPath, operation.argv, {
    cwd: (inProject ? workspaceDir : null) ?? homeDir,
    env: { ...environment, PATH: path },
    stdio: ['pipe', 'pipe'],
    detached: true,
  });
  const { codecOperations } = described;
  // Codec runs share the flight's signal and remaining time, so they count against the same limit
  // as the tool.
  const reading = { signal, remainingMs, codec };
  const isReady = (output: string): Promise<boolean> => utilityUsageInputReady(codecOperations.ready, output, reading);
  try {
    const output = await conversation(child, operation.input, operation.captureBytes, isReady, signal, remainingMs());
    if (output === null) return rejected('usage_output_limit');
    recipe.assertCurrent();
    const snapshot = await utilityUsageSnapshot(codecOperations.usage, output, reading);
    // Comes before the test for a missing snapshot, so that a revoked call is not told as
    // unreadable output.
    if (signal.aborted) return rejected('host_service_revoked');
    if (!snapshot) return remainingMs() <= 0 ? rejected('deadline_exceeded', true) : rejected('usage_unreadable');
    // The revision is a hash of the snapshot, so equal figures give an equal revision.
    return settled(createHash('sha256').update(JSON.stringify(snapshot)).digest('base64url'), snapshot);
  } finally {
    // Needed on every path: after an output limit, a deadline or an abort the tool may still be
    // running.
    await endProcessTree(child, { ...ENDING, label: checked.value.tool });
    closeChildPipes(child);
  }
}

/** The tool's whole output, or null when it is too long. It gets its input when it has come far enough to read it. */
async function conversation(
  child: SupervisedChild,
  input: string,
  maxBytes: number,
  isReady: (output: string) => Promise<boolean>,
  signal: AbortSignal,
  timeoutMs: number,
): Promise<string | null> {
  // Kept as bytes and joined before decoding, so that a character split between two chunks is read
  // whole.
  const chunks: Buffer[] = [];
  let bytes = 0;
  // Ends the conversation early: null for too much output, a rejection for an abort, the deadline
  // or a failed readiness check.
  const over = Promise.withResolvers<null>();
  let timer: NodeJS.Timeout | undefined;
  // With no input to give, stdin is closed at once and readiness is never asked.
  let isGiven = input === '';
  if (isGiven) child.stdin?.end();
  const text = (): string => Buffer.concat(chunks).toString('utf8');
  const offer = async (): Promise<void> => {
    // Cleared first, so that output arriving during the check can plan another look.
    timer = undefined;
    // isGiven is tested again after the wait, because another look may have given the input
    // meanwhile.
    if (isGiven || !(await isReady(text())) || isGiven) return;
    isGiven = true;
    child.stdin?.end(input);
  };
  const end = childEnd(child);
  child.stdout?.on('data', (chunk: Buffer) => {
    bytes += chunk.length;
    // The limit itself is allowed: with maxBytes 200, 200 bytes pass and one more ends the
    // conversation.
    if (bytes > maxBytes) return over.resolve(null);
    chunks.push(chunk);
    // One look is planned at a time: chunks at 0, 50 and 150 ms share the look at 200 ms.
    if (!isGiven) timer ??= setTimeout(() => void offer().catch(over.reject), READINESS_PAUSE_MS);
  });
  // Drained and dropped, since a full pipe would block the tool.
  child.stderr?.resume();
  const abort = (): void => over.reject(signal.reason);
  signal.addEventListener('abort', abort);
  const deadline = setTimeout(() => over.reject(new Error('deadline_exceeded')), timeoutMs);
  try {
    const ended = end.then(({ error }) => {
      if (error) throw error;
      return text();
    });
    return await Promise.race([ended, over.promise]);
  } finally {
    // Without this a planned look could still start after the conversation is over.
    clearTimeout(timer);
    clearTimeout(deadline);
    signal.removeEventListener('abort', abort);
  }
}
