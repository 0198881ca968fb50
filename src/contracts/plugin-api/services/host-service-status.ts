/** What a plugin learns of the host services that it has declared. */
import type { PluginWorkerValue } from '../workers/values.ts';

export type HostServiceState =
  | 'ready'
  | 'malformed'
  | 'credential-expired'
  | 'credential-missing'
  | 'not-authorized'
  | 'incompatible'
  | 'unavailable'
  | 'not-running';

/** What a service says of itself. */
export interface HostServiceReport {
  readonly label: string;
  readonly state: HostServiceState;
  readonly sourceRevision?: string | undefined;
}

export interface HostServiceStatus extends HostServiceReport {
  readonly localId: string;
  readonly facts: readonly { readonly id: 'required'; readonly kind: 'boolean'; readonly value: boolean }[];
}

export interface HostServiceInspection {
  /** Changes with the rows, the catalogue and the pinned contracts. */
  readonly revision: string;
  readonly services: readonly HostServiceStatus[];
}

export type CredentialAuthorization =
  | { readonly outcome: 'authorized'; readonly sourceRevision: string }
  | { readonly outcome: 'cancelled' | 'dismissed' };

export type HostServiceCallOutcome =
  | { readonly outcome: 'ok'; readonly sourceRevision: string; readonly value: PluginWorkerValue }
  | {
      readonly outcome: 'rejected';
      readonly code: string;
      readonly retriable: boolean;
      readonly sourceRevision?: string;
    }
  | { readonly outcome: 'outcome-unknown'; readonly sourceRevision: string; readonly idempotencyKey: string };

export interface HostServiceCallOptions {
  /** A retry with the same key makes no second change. */
  readonly idempotencyKey?: string | undefined;
}

/** How the effect that an earlier call asked for has ended; nothing while it runs. */
export type HostServiceCallLookup =
  | { readonly found: false }
  | { readonly found: true; readonly result: HostServiceCallOutcome };

/** A change outside the application of which nobody knows whether it was made. */
export interface HostServiceRecoveryRow {
  readonly id: string;
  /** Absent when the plugin is no longer installed. */
  readonly pluginId?: string;
  readonly localId: string;
  readonly operationId: string;
  readonly effect: 'idempotent-write' | 'write';
  /** In milliseconds since the epoch. */
  readonly since: number;
}

/** "applied": a retry of the plugin changes nothing more. "discard": the next one tries again. */
export type HostServiceRecoveryDecision = 'applied' | 'discard';
