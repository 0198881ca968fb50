import { isPlainRecord } from '../channels/checks.ts';
import { PACKAGE_INSTALL_STATES, type PackageInstallState } from './install-progress.ts';
import { isFilledText } from './protocol.ts';

export const MANAGED_OPENCODE_ALIAS = 'vorn-opencode';
/** A version or a target name; and the reason of a failure, which is shown in one line. */
const MAX_NAME_CHARS = 128;
export const MAX_RUNTIME_DETAIL_CHARS = 512;

/** An installed agent runtime as a window may know it: by a digest, never by its paths. */
export interface ManagedRuntimeProjection {
  readonly alias: string;
  readonly version: string;
  readonly target: string;
  readonly digest: string;
  /** The executable reports the expected version, and has not changed since. */
  readonly verified: boolean;
}

export interface ManagedRuntimeInstallProgress {
  readonly alias: typeof MANAGED_OPENCODE_ALIAS;
  readonly version: string;
  readonly target: string;
  readonly state: PackageInstallState;
  readonly bytes?: number;
  readonly total?: number;
  readonly detail?: string;
}

function isAbsentOrFrom(least: number, value: unknown): boolean {
  return value === undefined || (Number.isSafeInteger(value) && (value as number) >= least);
}

/** The payload as it came, or null. */
export function sanitizeManagedRuntimeInstallProgress(payload: unknown): ManagedRuntimeInstallProgress | null {
  const { alias, version, target, state, bytes, total, detail } = isPlainRecord(payload) ? payload : {};
  const isProgress =
    alias === MANAGED_OPENCODE_ALIAS &&
    isFilledText(version, MAX_NAME_CHARS) &&
    isFilledText(target, MAX_NAME_CHARS) &&
    PACKAGE_INSTALL_STATES.some((known) => known === state) &&
    isAbsentOrFrom(0, bytes) &&
    isAbsentOrFrom(1, total) &&
    (detail === undefined || (typeof detail === 'string' && detail.length <= MAX_RUNTIME_DETAIL_CHARS));
  return isProgress ? (payload as ManagedRuntimeInstallProgress) : null;
}
