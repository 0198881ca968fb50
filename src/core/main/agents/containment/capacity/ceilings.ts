/*
 * Decides from plain rows whether one more copy or apply fits under the ceilings, without touching
 * the disk. The caller gathers the rows, from the disk and from its own reservations, and must
 * already have replaced unknown owners by the one who asks, since rows are matched by plain
 * equality. The answer is the first ceiling that is hit, or null.
 */
import type { CapacityRefusal } from './footprint.ts';
import { AGENT_WORKSPACE_CAPACITY, type AgentWorkspaceCapacity } from './limits.ts';

/** The origin or installation of what no record names. It is charged to whoever asks next. */
export const UNKNOWN_OWNER = '?';

/**
 * A read-only row takes no place under the ceilings.
 */
export interface HeldGeneration {
  readonly origin: string;
  readonly readOnly: boolean;
}

/** An apply that waits for the person, with the disk space that it holds. */
export interface PendingRecovery {
  readonly installationId: string;
  readonly bytes: number;
}

/** The application's ceilings and reserves, which a caller can only make tighter. */
export function tightenedCapacity(requested: Partial<AgentWorkspaceCapacity> = {}): AgentWorkspaceCapacity {
  const tightened = Object.entries(AGENT_WORKSPACE_CAPACITY).map(([name, base]) => {
    const wanted = requested[name as keyof AgentWorkspaceCapacity] ?? base;
    // The ending of the name sets the direction: a reserve may only grow and a ceiling only
    // shrink. A new member of the limits must follow this naming, or callers could loosen it.
    return [name, name.endsWith('Reserve') ? Math.max(wanted, base) : Math.min(wanted, base)] as const;
  });
  return Object.freeze(Object.fromEntries(tightened) as unknown as AgentWorkspaceCapacity);
}

export interface GenerationAdmission {
  readonly readOnly?: boolean;
  readonly automation?: boolean;
}

export function generationCapacityIssue(
  held: readonly HeldGeneration[],
  origin: string,
  adding: number,
  capacity: AgentWorkspaceCapacity,
  { readOnly = false, automation = false }: GenerationAdmission = {},
): CapacityRefusal | null {
  if (readOnly) return null;
  // Comes off both ceilings. With 32 for the application and 4 spared, an automation is refused
  // once 28 are live.
  const spared = automation ? capacity.automationReserve : 0;
  const code = 'workspace_generation_limit_exceeded';
  const live = held.filter((row) => !row.readOnly);
  const { generationsPerApplication, generationsPerOrigin } = capacity;
  // The new copies are added before comparing, so filling a ceiling exactly is allowed.
  if (live.length + adding > generationsPerApplication - spared) {
    const detail = `the application holds its ceiling of ${generationsPerApplication} live workspace generations`;
    return { code, detail };
  }
  if (live.filter((row) => row.origin === origin).length + adding > generationsPerOrigin - spared) {
    return { code, detail: `this workspace holds its ceiling of ${generationsPerOrigin} live workspace generations` };
  }
  return null;
}

export function recoveryCapacityIssue(
  pending: readonly PendingRecovery[],
  installationId: string,
  capacity: AgentWorkspaceCapacity,
): CapacityRefusal | null {
  // The rows of this installation are also part of the application's totals below.
  const own = pending.filter((row) => row.installationId === installationId);
  const bytesOf = (rows: readonly PendingRecovery[]): number => rows.reduce((sum, { bytes }) => sum + bytes, 0);
  const refuse = (detail: string): CapacityRefusal => ({ code: 'workspace_recovery_capacity_exceeded', detail });
  // Nothing is added here, so equality already refuses: with a ceiling of 16, the 16th apply may
  // begin and the 17th may not.
  if (pending.length >= capacity.recoveryPerApplication) {
    return refuse('the application holds its ceiling of unresolved workspace recoveries');
  }
  if (own.length >= capacity.recoveryPerProfile) {
    return refuse('this installation holds its ceiling of unresolved workspace recoveries');
  }
  // Compares what is held already. The size of the apply that asks is not part of it.
  if (bytesOf(pending) >= capacity.recoveryBytesPerApplication) {
    return refuse('unresolved workspace recoveries hold the application byte ceiling');
  }
  if (bytesOf(own) >= capacity.recoveryBytesPerProfile) {
    return refuse('unresolved workspace recoveries of this installation hold its byte ceiling');
  }
  return null;
}
