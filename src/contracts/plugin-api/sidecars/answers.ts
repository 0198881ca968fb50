/** What a window hears of a service process. A sidecar's address and token are never among it. */
import type { BoundaryErrorEnvelope } from '../../shared/boundary/envelope.ts';
import type { NativeProcessNotice } from '../native/results.ts';

export interface ServiceStartRefusal {
  readonly ok: false;
  readonly code: 'native_profile_refused' | 'secret_missing';
  /** The variable whose secret is missing; else empty. */
  readonly env: string;
  readonly boundary?: BoundaryErrorEnvelope;
}
export type ServiceStartAnswer = { readonly id: string } | ServiceStartRefusal;

export interface ServiceOutput {
  readonly id: string;
  readonly stream: 'stdout' | 'stderr';
  readonly chunk: string;
}

/** With `nativeState` it is a change of a native process, which may still run, and `id` is that start's receipt id. */
export interface ServiceExit {
  readonly id: string;
  /** -1 when the process had none. */
  readonly code: number;
  readonly error?: string;
  readonly boundary?: BoundaryErrorEnvelope;
  readonly nativeState?: NativeProcessNotice;
}

export interface SidecarFailure {
  readonly ok: false;
  readonly code: string;
  readonly message: string;
  readonly details: Readonly<Record<string, string | number>>;
}

export type SidecarReadiness =
  | {
      readonly ok: true;
      readonly protocol: string;
      readonly protocolVersion: number;
      readonly capabilities?: Readonly<Record<string, boolean>>;
      /** Only of an agent attempt's gateway. */
      readonly endpointUrl?: string;
    }
  | SidecarFailure;

export interface SidecarResponse {
  /** Whether the status is one of 200 to 299. */
  readonly ok: boolean;
  readonly status: number;
  readonly body: string;
}
