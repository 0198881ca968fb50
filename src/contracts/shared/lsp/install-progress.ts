import { isPlainRecord } from '../channels/checks.ts';
import { isWholeNumber } from '../records/members.ts';
import { MAX_PROGRESS_DETAIL_CHARS, MAX_PROGRESS_ID_CHARS } from './limits.ts';
import { isFilledText } from './protocol.ts';

export const PACKAGE_INSTALL_STATES = ['checking', 'downloading', 'installing', 'ready', 'error'] as const;
/**
 * A degraded server is installed and runs, within limits that the project sets. A withheld one would run code of the
 * project, and waits for the person's permission.
 */
export const LSP_INSTALL_STATES = [...PACKAGE_INSTALL_STATES, 'degraded', 'withheld'] as const;

export type PackageInstallState = (typeof PACKAGE_INSTALL_STATES)[number];
export type LspInstallState = (typeof LSP_INSTALL_STATES)[number];

export interface InstallProgress<State extends string = PackageInstallState> {
  /** The id that the install was asked for: a server's or a package's. */
  readonly serverId: string;
  /** The package that is being acquired, which may be a dependency. */
  readonly packageId: string;
  readonly state: State;
  readonly admissionId?: string;
  readonly bytes?: number;
  readonly total?: number;
  /** With "ready", "cached" for what was installed already; with "error" and "degraded", the reason. */
  readonly detail?: string;
}

/** The progress of a server's install, or the state of a running server (its `packageId` is then its `serverId`). */
export type LspInstallProgress = InstallProgress<LspInstallState>;

/** A fresh record of the members that a page may see, or null for a payload that is no progress record. */
export function sanitizeProgress<State extends string>(
  payload: unknown,
  states: readonly State[],
): InstallProgress<State> | null {
  if (!isPlainRecord(payload)) return null;
  const { serverId, packageId, admissionId, bytes, total, detail } = payload;
  const state = states.find((allowed) => allowed === payload['state']);
  if (!isIdentifier(serverId) || !isIdentifier(packageId) || state === undefined) return null;
  return {
    serverId,
    packageId,
    state,
    ...(isIdentifier(admissionId) && { admissionId }),
    ...(isWholeNumber(bytes) && { bytes }),
    ...(isWholeNumber(total) && { total }),
    ...(typeof detail === 'string' && { detail: detail.slice(0, MAX_PROGRESS_DETAIL_CHARS) }),
  };
}

function isIdentifier(value: unknown): value is string {
  return isFilledText(value, MAX_PROGRESS_ID_CHARS);
}
