/** What a sandbox of an operating system is built from, and what is known of its tools. */
import type { ContainmentConcern } from '../../../platform/containment/concerns.ts';
import type { ContainedCommand, Enclosure } from '../../../platform/containment/contract.ts';

/** One folder of an enclosure. */
export interface MountRow {
  readonly host: string;
  /** The path that the program sees. */
  readonly virtual: string;
  readonly writable: boolean;
  /** Programs are started from here. */
  readonly closure?: true;
  /** Read-only, inside the workspace. */
  readonly overlay?: true;
}

export interface PrimitiveSpec {
  readonly name: string;
  readonly kind: 'kernel-object' | 'tool';
  /** The only path at which a tool is admitted; null for any. */
  readonly fixedPath: string | null;
  readonly minVersion: string | null;
  /** What the primitive helps to prove. */
  readonly proves: readonly ContainmentConcern[];
}

export interface ToolReport {
  readonly path: string;
  /** Empty when the tool told none. */
  readonly version: string;
}

export interface ContainmentProbes {
  tool(name: string): ToolReport | null;
  kernelObject(name: string): boolean;
}

/** A present primitive: a kernel object has a name only. */
export interface Fact extends Partial<ToolReport> {
  readonly name: string;
}

export interface Note {
  readonly code: ContainmentBackendCode;
  readonly detail: string;
  readonly concerns: readonly ContainmentConcern[];
}

export interface BackendRow {
  readonly backendId: string;
  readonly platform: NodeJS.Platform;
  readonly primitives: readonly PrimitiveSpec[];
  /** What the platform can't hold at all. */
  readonly unheld: readonly { readonly concern: ContainmentConcern; readonly detail: string }[];
  readonly enclose: (
    probes: ContainmentProbes,
    command: ContainedCommand,
    rows: readonly MountRow[],
    enclosure: Enclosure,
  ) => ContainedCommand;
}

export interface Measurement {
  readonly backendId: string;
  readonly platform: NodeJS.Platform;
  readonly osBuild: string;
  readonly auditDigest: string;
  readonly proves: readonly ContainmentConcern[];
  readonly notes: readonly Note[];
}

export type ContainmentBackendCode =
  | 'containment_backend_enclosure_incomplete'
  | 'containment_backend_path_outside_enclosure'
  | 'containment_backend_primitive_absent'
  | 'containment_backend_primitive_untrusted_path'
  | 'containment_backend_primitive_too_old'
  | 'containment_backend_os_build_unreadable'
  | 'containment_backend_property_unheld';

/** Why a command can't be wrapped. */
export class ContainmentBackendError extends Error {
  readonly code: ContainmentBackendCode;

  constructor(code: ContainmentBackendCode, detail: string) {
    super(detail);
    this.code = code;
  }
}

export function refuseEnclosure(detail: string): never {
  throw new ContainmentBackendError('containment_backend_enclosure_incomplete', detail);
}
