/** Hands the current artifact to the system, or to the window. */
import { win32 } from 'node:path';
import type {
  ProfileActionAnswer,
  ProfileArtifactAction,
  ProfileReadAnswer,
} from '#contracts/shared/developer/profiling/answers.ts';
import { type Environment, environmentValue } from '../../../../platform/process/environment.ts';
import { resolveProcessExecutable } from '../../../../platform/process/tools/executable.ts';
import type { ExecuteProcess } from '../../../../platform/process/process-execution.ts';
import { type ProfileArtifact, profileRefusal } from '../contract.ts';
import { PROFILE_ARTIFACT_ACTION_TIMEOUT_MS, WINDOWS_PROFILE_OPEN_TIMEOUT_MS } from '../limits.ts';

export interface ArtifactActionPorts {
  readonly workspaceRoot: (requested: string) => string | null;
  /**
   * One method for each action, under the action's own name, which lets `profileArtifactAction`
   * pick it by key. False means that there is nothing to act on.
   */
  readonly profilesFor: (root: string) => Record<ProfileArtifactAction, () => Promise<boolean>> & {
    read(): Promise<ProfileArtifact | null>;
  };
}

export interface OpenArtifactPorts {
  readonly exec: ExecuteProcess;
  /** Answers an error text, which is empty on success. */
  readonly openPath: (target: string) => Promise<string>;
  readonly platform?: NodeJS.Platform;
  readonly env?: Environment;
  readonly resolveExecutable?: (candidate: string) => Promise<string | null>;
  readonly windowsTimeoutMs?: number;
}

const NOT_OPEN = 'The requested project is not open';
const REFUSED = 'The operating system refused to open the profile artifact';
/**
 * The path reaches the script through this environment variable and is never part of its text, so
 * quotes or `$` in a file name need no escaping.
 */
const WINDOWS_PROFILE_OPEN_TARGET = 'VORN_PROFILE_OPEN_TARGET';
/**
 * PowerShell itself ends with 1 on an uncaught error, so 3 can only be mistaken for that if this
 * value is changed.
 */
const WINDOWS_NO_ASSOCIATION_EXIT_CODE = 3;
/** Asks first: without an application Windows would show its own dialog, and wait. */
const WINDOWS_OPEN_SCRIPT = `$ErrorActionPreference = 'Stop'
$start = New-Object System.Diagnostics.ProcessStartInfo
$start.FileName = $env:${WINDOWS_PROFILE_OPEN_TARGET}
$start.UseShellExecute = $true
if ($start.Verbs -notcontains 'open') { exit ${WINDOWS_NO_ASSOCIATION_EXIT_CODE} }
$start.Verb = 'open'
[void][System.Diagnostics.Process]::Start($start)
exit 0`;

export class ProfileArtifactActionTimeoutError extends Error {
  readonly action: ProfileArtifactAction;
  readonly timeoutMs: number;

  constructor(action: ProfileArtifactAction, timeoutMs: number) {
    super(`The profile artifact ${action} action timed out`);
    this.action = action;
    this.timeoutMs = timeoutMs;
  }
}

/**
 * Thrown both when the system's PowerShell is not found and when the script reports no `open` verb
 * for the file.
 */
export class ProfileArtifactExternalOpenUnavailableError extends Error {
  constructor() {
    super('No safe default application is registered for this profile artifact');
  }
}

/**
 * Takes only a positive whole number: 2000 is kept, while undefined, 0, -5, 1.5 and NaN give the
 * usual deadline.
 */
function deadlineOr(wanted: number | undefined, usual: number): number {
  return wanted !== undefined && Number.isSafeInteger(wanted) && wanted > 0 ? wanted : usual;
}

/** The system can't be told to stop: what it answers after the deadline is dropped. */
export async function runArtifactAction(
  action: ProfileArtifactAction,
  invoke: (absolutePath: string) => Promise<void>,
  absolutePath: string,
  wantedTimeoutMs?: number,
): Promise<void> {
  const timeoutMs = deadlineOr(wantedTimeoutMs, PROFILE_ARTIFACT_ACTION_TIMEOUT_MS);
  // This promise can only reject, so the race below is won either by the action or by the timeout.
  const deadline = Promise.withResolvers<never>();
  const timer = setTimeout(() => deadline.reject(new ProfileArtifactActionTimeoutError(action, timeoutMs)), timeoutMs);
  try {
    // The race stays subscribed to the action after the deadline, so a late failure does not
    // surface as an unhandled rejection.
    await Promise.race([invoke(absolutePath), deadline.promise]);
  } finally {
    // A timer left running would keep the process alive until the deadline.
    clearTimeout(timer);
  }
}

/** Only the system's own, at its fixed place: no search path is asked. */
export async function trustedWindowsPowerShell(
  ports: Pick<OpenArtifactPorts, 'resolveExecutable'>,
  env: Environment,
): Promise<string | null> {
  const systemRoot = environmentValue(env, 'SystemRoot', 'win32');
  // Windows path rules are named explicitly, so the check gives the same result on any platform. A
  // missing or relative root leaves no fixed place to look in.
  if (!systemRoot || !win32.isAbsolute(systemRoot)) return null;
  const candidate = win32.join(systemRoot, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  // The fallback applies only when no resolver was passed in. A resolver returns a promise, which
  // is not nullish, so its null answer is final.
  const resolved = await (ports.resolveExecutable?.(candidate) ??
    resolveProcessExecutable(candidate, { cwd: systemRoot, env: {} }));
  // With the root `C:\Windows`, an answer that differs only in letter case is accepted, while one
  // that leads to any other path gives null.
  return resolved !== null && win32.normalize(resolved).toLowerCase() === candidate.toLowerCase() ? resolved : null;
}

/**
 * Elsewhere the system is asked directly through `openPath`. On Windows a PowerShell script does
 * it, and its exit code is turned into one of three errors.
 */
export async function openProfileArtifact(absolutePath: string, ports: OpenArtifactPorts): Promise<void> {
  const { platform = process.platform, env = process.env } = ports;
  if (platform !== 'win32') {
    if ((await ports.openPath(absolutePath)) !== '') throw new Error(REFUSED);
    return;
  }
  const powerShell = await trustedWindowsPowerShell(ports, env);
  if (powerShell === null) throw new ProfileArtifactExternalOpenUnavailableError();
  const timeoutMs = deadlineOr(ports.windowsTimeoutMs, WINDOWS_PROFILE_OPEN_TIMEOUT_MS);
  // `-EncodedCommand` expects Base64 of UTF-16LE text; UTF-8 bytes would be decoded into another
  // script.
  const script = Buffer.from(WINDOWS_OPEN_SCRIPT, 'utf16le').toString('base64');
  const { code, stderr } = await ports.exec(
    powerShell,
    ['-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand', script],
    { timeoutMs, env: { ...env, [WINDOWS_PROFILE_OPEN_TARGET]: absolutePath } },
  );
  if (code === WINDOWS_NO_ASSOCIATION_EXIT_CODE) throw new ProfileArtifactExternalOpenUnavailableError();
  // The code alone does not tell a timeout apart: -1 with `timed out` near the start of stderr is
  // one, and -1 with other text falls through to the general refusal.
  if (code === -1 && /timed out|aborted/i.test(stderr.slice(0, 512))) {
    throw new ProfileArtifactActionTimeoutError('open', timeoutMs);
  }
  if (code !== 0) throw new Error(REFUSED);
}

/**
 * Turns each outcome into an answer whose code is built from the action: `open` gives
 * `profile_open_unavailable`, `profile_open_timeout` or `profile_open_failed`. Renaming an action
 * therefore changes the codes and the messages.
 */
export async function profileArtifactAction(
  ports: ArtifactActionPorts,
  requestedRoot: string,
  action: ProfileArtifactAction,
): Promise<ProfileActionAnswer> {
  const root = ports.workspaceRoot(requestedRoot);
  if (root === null) return profileRefusal('profile_no_workspace', NOT_OPEN);
  try {
    if (await ports.profilesFor(root)[action]()) return { ok: true };
    return profileRefusal(`profile_${action}_unavailable`, `The current profile artifact cannot be ${action}ed`);
  } catch (error) {
    if (error instanceof ProfileArtifactActionTimeoutError) {
      return profileRefusal(`profile_${action}_timeout`, error.message);
    }
    if (action === 'open' && error instanceof ProfileArtifactExternalOpenUnavailableError) {
      return profileRefusal('profile_open_external_unavailable', error.message);
    }
    // The text of an unexpected error is not passed on; only the two known errors above keep their
    // messages.
    return profileRefusal(`profile_${action}_failed`, `The profile artifact could not be ${action}ed`);
  }
}

/**
 * Does not reject on a failed read: a project that is not open, a missing artifact and an error
 * each come back as a reason. Here the error's own message is kept.
 */
export async function readCurrentProfile(
  ports: ArtifactActionPorts,
  requestedRoot: string,
): Promise<ProfileReadAnswer> {
  const root = ports.workspaceRoot(requestedRoot);
  if (root === null) return { ok: false, reason: NOT_OPEN };
  try {
    const artifact = await ports.profilesFor(root).read();
    return artifact ? { ok: true, ...artifact } : { ok: false, reason: 'There is no current profile artifact' };
  } catch (error) {
    return { ok: false, reason: (error as Error).message };
  }
}
