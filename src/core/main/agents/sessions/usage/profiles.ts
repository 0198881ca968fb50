/** Sessions that the person ran in the agent tool itself, and where the tool's own id of one is found. */
import { isRecord } from '#contracts/shared/records/members.ts';
import type { ProviderSessionIdentity } from './contract.ts';

export const SESSION_UUID = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i;
export const ZUZU_SESSION = /^(?!\.)[\w.-]{1,128}$/;

export interface NativeSessionProfile {
  /** A tool that takes the id at its start has it in the task's goal. Of any other it is learnt from what it measured. */
  readonly identity: 'goal' | 'measurement';
  readonly sessionId: RegExp;
}

const PROFILES: ReadonlyMap<string, NativeSessionProfile> = new Map([
  ['claude', { identity: 'goal', sessionId: SESSION_UUID }],
  ['copilot', { identity: 'goal', sessionId: SESSION_UUID }],
  ['codex', { identity: 'measurement', sessionId: SESSION_UUID }],
  ['zuzu', { identity: 'measurement', sessionId: ZUZU_SESSION }],
]);

export function nativeSessionProfile(providerId: string): NativeSessionProfile | undefined {
  return PROFILES.get(providerId);
}

const GOAL = /^([^\s:]+):native-session:([^\s:]+)$/;

export function nativeMeasuredSession(providerId: string, measurements: unknown): string | null {
  const profile = nativeSessionProfile(providerId);
  if (profile?.identity !== 'measurement' || !Array.isArray(measurements)) return null;
  const prefix = `native-session:${providerId}:`.toLowerCase();
  for (const row of measurements as unknown[]) {
    const source = isRecord(row) && typeof row['sourceId'] === 'string' ? row['sourceId'].toLowerCase() : '';
    const end = source.startsWith(prefix) ? source.indexOf(':', prefix.length) : -1;
    const sessionId = source.slice(prefix.length, end);
    // A source that ends with the session names no measurement of it.
    if (end > 0 && end < source.length - 1 && profile.sessionId.test(sessionId)) return sessionId;
  }
  return null;
}

function goalOf(task: unknown): ProviderSessionIdentity | null {
  const { kind, goalRef } = isRecord(task) ? task : {};
  if (kind !== 'native-session' || !isRecord(goalRef) || goalRef['kind'] !== 'native-session') return null;
  const [, providerId, sessionId] = GOAL.exec(String(goalRef['id'])) ?? [];
  return providerId === undefined || sessionId === undefined ? null : { providerId, sessionId };
}

/** The tool that a task runs in a terminal. */
export function nativeTaskProvider(task: unknown): string | null {
  return goalOf(task)?.providerId ?? null;
}

export function nativeProviderSessionIdentity(
  task: unknown,
  measurements: unknown = [],
): ProviderSessionIdentity | null {
  const goal = goalOf(task);
  if (!goal) return null;
  const { providerId, sessionId: goalSession } = goal;
  const profile = nativeSessionProfile(providerId);
  const sessionId =
    profile?.identity === 'measurement'
      ? nativeMeasuredSession(providerId, measurements)
      : profile?.sessionId.test(goalSession)
        ? goalSession
        : null;
  return sessionId === null ? null : Object.freeze({ providerId, sessionId });
}
