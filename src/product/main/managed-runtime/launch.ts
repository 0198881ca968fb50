/** Starting the runtime's process, and knowing that it is the one who answers. */
import { randomBytes } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { ManagedRuntimeIdentity } from '#core/main/ipc/plugins/packages/package-contract.ts';
import { childEnd } from '#core/main/platform/process/child-end.ts';
import type { Environment } from '#core/main/platform/process/environment.ts';
import type { SpawnProcess, SupervisedChild } from '#core/main/platform/process/supervised-child.ts';
import { minimalEnvironment } from '#core/main/plugin-host/runtime/sidecars/launch/environment.ts';
import { parseLoopbackEndpoint } from '#core/main/plugin-host/runtime/sidecars/loopback.ts';
import { ServiceRedactionSet } from '#core/main/plugin-host/runtime/sidecars/output/redaction.ts';
import { filledDocumentIssue } from './configuration.ts';
import { ManagedOpencodeError } from './errors.ts';
import {
  HEALTH_POLL_MS,
  HEALTH_TIMEOUT_MS,
  MAX_LOG_ENTRIES,
  MAX_LOG_ENTRY_CHARS,
  READINESS_TIMEOUT_MS,
} from './limits.ts';
import { basicAuthorization, type FetchRuntime, readJson } from './sessions.ts';

/**
 * Port 0 lets the system choose a free port, so the address is unknown until the process prints
 * it. That is why a start has to read the output before it can send a request.
 */
const ARGUMENTS = ['serve', '--hostname', '127.0.0.1', '--port', '0', '--pure'];

/** The runtime then reads nothing of the person's, and fetches and loads nothing by itself. */
const SWITCHES = ['PROJECT_CONFIG', 'AUTOUPDATE', 'MODELS_FETCH', 'LSP_DOWNLOAD', 'DEFAULT_PLUGINS'];

export interface LaunchPorts {
  readonly spawn: SpawnProcess;
  readonly fetch: FetchRuntime;
  /** Node, with the script that ends the runtime when the host is gone. */
  readonly keeper: readonly [program: string, ...argv: string[]];
  /** The person's own variables, of which only the search path and what the system needs are passed on. */
  readonly environment: Environment;
  readonly platform: NodeJS.Platform;
}

export interface LaunchRequest {
  readonly identity: ManagedRuntimeIdentity;
  /** The folder of its own state. */
  readonly root: string;
  /**
   * Called with the path of the instructions file, because that path is settled only once the
   * state folder is laid out.
   */
  readonly document: (instructionsPath: string) => Record<string, unknown>;
  readonly instructions: string;
  /**
   * Keyed by variable name: the entries go into the process's environment as they are, and their
   * values are struck from the log.
   */
  readonly secrets: Readonly<Record<string, string>>;
  readonly signal: AbortSignal;
}

/**
 * Handed back as soon as the process is spawned, before it has answered. The holder can therefore
 * stop the child while `ready` is still pending, and must handle its rejection.
 */
export interface LaunchedRuntime {
  readonly child: SupervisedChild;
  readonly password: string;
  /** What nobody but the runtime may read: the password and the secrets. */
  readonly hidden: ServiceRedactionSet;
  /**
   * The live array, not a copy: it goes on changing for as long as the runtime prints, and holds
   * the latest 32 entries at most.
   */
  readonly log: readonly string[];
  /** Settles with the address at which the runtime answered to the password. */
  readonly ready: Promise<string>;
}

/** Throws when a variable would change what the document says. */
async function writeState(request: LaunchRequest, ports: LaunchPorts, password: string): Promise<Environment> {
  const { root, secrets } = request;
  const home = path.join(root, 'home');
  const temporary = path.join(root, 'tmp');
  for (const folder of [home, temporary]) await mkdir(folder, { recursive: true, mode: 0o700 });
  const instructionsPath = path.join(root, 'instructions.md');
  const configPath = path.join(root, 'opencode.json');
  const document = request.document(instructionsPath);
  // Later entries win over earlier ones. The password stands last, so that no secret of the same
  // name can replace the one that the health check will send.
  const environment: Environment = {
    ...minimalEnvironment(ports.platform, home, temporary, ports.environment),
    ...(ports.environment['PATH'] !== undefined && { PATH: ports.environment['PATH'] }),
    ...Object.fromEntries(SWITCHES.map((name) => [`OPENCODE_DISABLE_${name}`, '1'])),
    OPENCODE_CONFIG: configPath,
    ...secrets,
    OPENCODE_SERVER_PASSWORD: password,
  };
  // The check needs the finished environment, secrets included, and comes before either file is
  // written, so a refused start leaves no configuration behind.
  const issue = filledDocumentIssue(document, environment);
  if (issue !== null)
    throw new ManagedOpencodeError('runtime_request_invalid', `managed runtime start refused: ${issue}`);
  await writeFile(instructionsPath, request.instructions, { mode: 0o600 });
  await writeFile(configPath, JSON.stringify(document), { mode: 0o600 });
  return environment;
}

/**
 * Writes the state, spawns the keeper with the runtime's command line, and returns at once. Only
 * `ready` waits: first for a printed address, then for a health answer from it. A refused document
 * or an early abort rejects this call itself, while later failures reject `ready`.
 */
export async function launchRuntime(request: LaunchRequest, ports: LaunchPorts): Promise<LaunchedRuntime> {
  const { identity, secrets, signal } = request;
  const password = randomBytes(32).toString('base64url');
  const env = await writeState(request, ports, password);
  // Writing the state does not watch the signal, so a cancellation during it is caught here,
  // before there is a process to end.
  signal.throwIfAborted();
  const [program, ...argv] = ports.keeper;
  // The keeper is the program that is spawned, and the runtime's executable and arguments follow
  // the keeper's own. Its input is a pipe held by this host, so it closes when the host goes,
  // which is how the keeper learns of it.
  const child = ports.spawn(program, [...argv, identity.executable, ...ARGUMENTS], {
    cwd: path.join(request.root, 'home'),
    env,
    stdio: ['pipe', 'pipe'],
    detached: true,
  });
  const log: string[] = [];
  const hidden = new ServiceRedactionSet();
  // Must come before the output is listened to, or a first line could enter the log with the
  // password in it.
  hidden.keep('environment', [password, ...Object.values(secrets)]);
  const ready = readiness(child, log, hidden, signal).then(async (baseUrl) => {
    await healthy(baseUrl, password, identity.version, ports.fetch, signal);
    return baseUrl;
  });
  return { child, password, hidden, log, ready };
}

/** The address that the runtime prints. Its whole output is kept for the log, without the secrets. */
function readiness(
  child: SupervisedChild,
  log: string[],
  hidden: ServiceRedactionSet,
  signal: AbortSignal,
): Promise<string> {
  // The first outcome counts. An exit, a timeout or an abort that follows a printed address
  // changes nothing here.
  const address = Promise.withResolvers<string>();
  // The unfinished last line of each stream, kept apart so that halves from stdout and stderr are
  // never joined.
  const rest = new Map<object, string>();
  const decoder = new TextDecoder();
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on('data', (chunk: Buffer) => {
      // A chunk can end in the middle of a line: 'ab\ncd' gives the line 'ab' and leaves 'cd', and
      // a following 'ef\n' completes it to 'cdef'.
      const lines = ((rest.get(stream) ?? '') + decoder.decode(chunk, { stream: true })).split('\n');
      // The cut bounds what is held when a stream never sends a line break.
      rest.set(stream, lines.pop()!.slice(-MAX_LOG_ENTRY_CHARS));
      for (const line of lines) {
        const baseUrl = parseLoopbackEndpoint(line);
        if (baseUrl !== '') address.resolve(baseUrl);
        const text = hidden.redact(line).trim();
        if (text !== '') log.push(text.slice(0, MAX_LOG_ENTRY_CHARS));
        // With 33 entries this removes the oldest one. Below 32 the count is negative, which
        // splice takes as zero.
        log.splice(0, log.length - MAX_LOG_ENTRIES);
      }
    });
  }
  void childEnd(child).then(({ error }) =>
    address.reject(new ManagedOpencodeError('agent_server_exited', error?.message ?? 'the managed runtime ended')),
  );
  const timer = setTimeout(
    () => address.reject(new ManagedOpencodeError('agent_server_readiness_timeout')),
    READINESS_TIMEOUT_MS,
  );
  const abort = (): void => address.reject(signal.reason);
  signal.addEventListener('abort', abort);
  // A signal that was aborted earlier fires no event any more, so its state is looked at once by
  // hand.
  if (signal.aborted) abort();
  // Only the timer and the abort listener go. The data listeners stay, so the log keeps filling
  // after the address is known.
  return address.promise.finally(() => {
    clearTimeout(timer);
    signal.removeEventListener('abort', abort);
  });
}

async function healthy(
  baseUrl: string,
  password: string,
  version: string,
  fetchRuntime: FetchRuntime,
  signal: AbortSignal,
): Promise<void> {
  // A monotonic clock, so setting the system's time neither shortens nor stretches the wait.
  const deadline = performance.now() + HEALTH_TIMEOUT_MS;
  while (performance.now() < deadline) {
    signal.throwIfAborted();
    // A refused connection, a redirect, an unreadable body and a timeout all become null, which
    // means "not yet" and leads to another try. A cancellation also becomes null here and is
    // thrown at the top of the next round.
    const answer = await fetchRuntime(`${baseUrl}/global/health`, {
      headers: { Authorization: basicAuthorization(password) },
      redirect: 'error',
      signal: AbortSignal.any([signal, AbortSignal.timeout(HEALTH_TIMEOUT_MS)]),
    })
      .then(readJson)
      .catch(() => null);
    // The version has to equal that of the installed identity, so another server that happens to
    // answer as healthy is not accepted.
    if (isPlainRecord(answer) && answer['healthy'] === true && answer['version'] === version) return;
    await pause(HEALTH_POLL_MS);
  }
  // A cancellation during the last round is reported as such and not as a timeout.
  signal.throwIfAborted();
  throw new ManagedOpencodeError('agent_server_health_timeout');
}
