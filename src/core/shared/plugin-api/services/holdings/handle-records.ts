import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { ServiceWireHandle } from '#contracts/plugin-api/services/wire/contract.ts';
import type { CancelTimer } from '../../../lifecycle/clock.ts';

/** Ends a handle on its provider's side. */
export type HandleCloser = () => unknown;
/** Answers the loopback endpoint behind a handle, such as a tunnel's. */
export type HandleEndpoint = () => Promise<unknown>;

export interface HandleOrigin {
  readonly service: string;
  /** The one whose answer made the handle. */
  readonly operation: string;
  /** The key of the provider's binding. Without one, the service's name serves. */
  readonly provider?: string | undefined;
}

export interface AdoptionOrigin
  extends
    HandleOrigin,
    Pick<ServiceWireHandle, 'kind' | 'maxPerConsumer' | 'maxPerProvider' | 'idleMs' | 'absoluteMs'> {
  readonly provider: string;
  /** The operations that may be given the handle. */
  readonly followups: readonly string[];
}

export interface AdoptedPart {
  readonly kind: string;
  readonly local: PluginRef;
  readonly followups: ReadonlySet<string>;
  readonly idleMs: number;
  readonly absoluteAt: number;
  /** Names the provider's own ref in the whole process. */
  readonly key: string;
  lastUsed: number;
  timer?: CancelTimer;
}

export interface HandleRecord {
  readonly ref: PluginRef;
  readonly service: string;
  readonly provider: string;
  readonly operation: string;
  readonly close: HandleCloser;
  readonly endpoint?: HandleEndpoint | undefined;
  readonly api?: { readonly local: PluginRef; readonly methods: ReadonlySet<string> };
  readonly wire?: AdoptedPart;
}

/** Calling it gives back the slots that no handle has taken. */
export interface HandleReservation {
  (): void;
  consume(kind: string): void;
}

/** One refusal for whatever is wrong with a ref, so that nobody learns of another's handles. */
export function refuseServiceHandle(): never {
  throw pluginMainServiceRefused('service_handle_invalid', 'That service handle is not open');
}

export function copyOfRef({ handle, revision }: PluginRef): PluginRef {
  return Object.freeze({ handle, revision });
}

export function isSameRef(left: PluginRef, right: PluginRef): boolean {
  return left.handle === right.handle && left.revision === right.revision;
}
