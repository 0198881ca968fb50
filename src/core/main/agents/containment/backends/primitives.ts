/** The tools and kernel objects that sandboxes rest on, and which of them are admitted. */
import type { ContainmentConcern } from '../../../platform/containment/concerns.ts';
import {
  ContainmentBackendError,
  type ContainmentProbes,
  type Fact,
  type Note,
  type PrimitiveSpec,
  type ToolReport,
} from './contract.ts';
import { isTrustedPath } from './mount-table.ts';

/**
 * No version is asked of this tool, so its path alone decides: a copy in another folder is
 * refused.
 */
export const DARWIN: PrimitiveSpec = {
  name: 'sandbox-exec',
  kind: 'tool',
  fixedPath: '/usr/bin/sandbox-exec',
  minVersion: null,
  proves: ['filesystem-view', 'network', 'process-tree'],
};

/**
 * Any path that passes the path rules will do. The minimum is a single number, so `systemd 252
 * (252.4)` is read as 252 and admitted.
 */
export const SCOPE: PrimitiveSpec = {
  name: 'systemd-run',
  kind: 'tool',
  fixedPath: null,
  minVersion: '236',
  proves: ['process-tree', 'detached-processes', 'resource-limits'],
};

/** Older ones can't keep the program from making user namespaces of its own. */
export const BWRAP: PrimitiveSpec = {
  name: 'bwrap',
  kind: 'tool',
  fixedPath: null,
  minVersion: '0.8.0',
  proves: ['filesystem-view', 'network', 'process-tree', 'detached-processes'],
};

/**
 * A path or version means nothing for a kernel object, so both stay null and only its presence is
 * measured.
 */
export function kernelObject(name: string, ...proves: readonly ContainmentConcern[]): PrimitiveSpec {
  return { name, kind: 'kernel-object', fixedPath: null, minVersion: null, proves };
}

/**
 * Absence is not among these codes, because a report must exist before it can be judged.
 */
type AdmissionCode = 'containment_backend_primitive_untrusted_path' | 'containment_backend_primitive_too_old';

/** Why a tool that was found may not be used. */
export function primitiveIssue(
  { fixedPath, minVersion }: PrimitiveSpec,
  { path, version }: ToolReport,
): AdmissionCode | null {
  // The POSIX rules serve the macOS tool too. The path is judged before the version, so a tool
  // that fails both is reported for its path.
  if (!isTrustedPath(path, 'linux') || (fixedPath !== null && path !== fixedPath)) {
    return 'containment_backend_primitive_untrusted_path';
  }
  return minVersion === null || isAtLeast(version, minVersion) ? null : 'containment_backend_primitive_too_old';
}

/** Compares the first number with dots in each text. One without a number is older than any. */
function isAtLeast(version: string, minimum: string): boolean {
  const found = versionNumbers(version);
  // A tool whose version could not be read has an empty text, and ends here as too old instead of
  // being admitted.
  if (found.length === 0) return false;
  for (const [index, least] of versionNumbers(minimum).entries()) {
    // Parts are compared as numbers, and a missing one counts as 0: `0.11.0` passes a minimum of
    // `0.8.0` because 11 is more than 8, and `0.8` equals it.
    const part = found[index] ?? 0;
    if (part !== least) return part > least;
  }
  return true;
}

function versionNumbers(text: string): number[] {
  return /\d+(?:\.\d+)*/.exec(text)?.[0].split('.').map(Number) ?? [];
}

/**
 * For building a command: a tool that is absent or not admitted throws, so callers go on only with
 * a usable path.
 */
export function probeTool(probes: ContainmentProbes, spec: PrimitiveSpec): ToolReport {
  const report = probes.tool(spec.name);
  if (report === null) {
    throw new ContainmentBackendError('containment_backend_primitive_absent', `${spec.name} is not on this machine`);
  }
  const code = primitiveIssue(spec, report);
  if (code === null) return report;
  throw new ContainmentBackendError(code, `${spec.name} at ${report.path} version ${report.version} is not admitted`);
}

/**
 * Gives the same verdict as `probeTool`, but as data instead of an error, so one bad primitive
 * doesn't keep a caller from measuring the next. A note carries the concerns that the primitive
 * would have helped to prove.
 */
export function measurePrimitive(spec: PrimitiveSpec, probes: ContainmentProbes): { fact: Fact } | { note: Note } {
  const { name, proves: concerns } = spec;
  const absent = 'containment_backend_primitive_absent';
  if (spec.kind === 'kernel-object') {
    if (probes.kernelObject(name)) return { fact: { name } };
    return { note: { code: absent, detail: `${name} is not on this OS build`, concerns } };
  }
  const report = probes.tool(name);
  if (report === null) return { note: { code: absent, detail: `${name} is absent`, concerns } };
  const { path, version } = report;
  const code = primitiveIssue(spec, report);
  if (code === null) return { fact: { name, path, version } };
  return { note: { code, detail: `${name} at ${path} version ${version} is not the pinned primitive`, concerns } };
}
