/*
 * Fixes what follows from each class of plugin failure and turns a failure into a boundary error
 * that carries it. The table is the single source: the circuit breaker reads the ceilings from it,
 * and the error's constructor takes the fate of the instance and the quarantine from it, so a
 * caller names only the class. The operation id is built from free text on the way.
 */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import {
  BoundaryError,
  createBoundaryCorrelationId,
  type BoundaryCategory,
} from '#contracts/shared/boundary/envelope.ts';
import { MAX_OPERATION_LENGTH } from '#contracts/shared/boundary/limits.ts';

export interface PluginFailurePolicy {
  readonly instance: 'kept' | 'terminated';
  readonly quarantine: boolean;
  /** How many failures of the class may stand. Null: the class is never counted. */
  readonly strikeCeiling: number | null;
}

export type PluginFailureClass = 'call_refusal' | 'capability_degraded' | 'fatal_lifecycle' | 'protocol_violation';

/**
 * A circuit opens when the count exceeds the ceiling: at the third standing failure for a ceiling
 * of 2, at the first for 0.
 */
export const PLUGIN_FAILURE_POLICY: Readonly<Record<PluginFailureClass, PluginFailurePolicy>> = Object.freeze({
  call_refusal: Object.freeze({ instance: 'kept', quarantine: false, strikeCeiling: 2 }),
  capability_degraded: Object.freeze({ instance: 'kept', quarantine: false, strikeCeiling: null }),
  fatal_lifecycle: Object.freeze({ instance: 'terminated', quarantine: false, strikeCeiling: 0 }),
  protocol_violation: Object.freeze({ instance: 'terminated', quarantine: true, strikeCeiling: 0 }),
});

export interface PluginFailureInput {
  readonly failureClass: PluginFailureClass;
  readonly code: string;
  readonly category: BoundaryCategory;
  readonly message: string;
  /**
   * Left out, it counts as false.
   */
  readonly retryable?: boolean | undefined;
  readonly namespace: string;
  readonly operation: string;
  readonly correlationId?: string | undefined;
  /**
   * The error writes its own `pluginId`, `failureClass` and `instance` over members of these
   * names.
   */
  readonly details?: Readonly<Record<string, unknown>> | undefined;
  readonly pluginId: string;
}

/** "plugin.<namespace>.<operation>", in the letters that an operation id may have. */
export function pluginOperationId(namespace: string, operation: string): string {
  // Cutting comes first, and the cleaning below never lengthens a word, so the result stays within
  // the limit.
  const words = `plugin.${namespace}.${operation}`.slice(0, MAX_OPERATION_LENGTH).split('.');
  // In 'my plugin:_run..now' the space and the colon become hyphens, giving 'my-plugin-_run' and
  // 'now'; the empty word between the two dots is dropped below. Leading hyphens and underscores
  // go, so a word made only of such signs vanishes too.
  const safe = words.map((word) => word.replaceAll(/[^\w-]/g, '-').replace(/^[_-]+/, ''));
  return safe.filter((word) => word !== '').join('.');
}

/** A plugin's failure, with what follows from it for the instance. */
export class PluginFailureError extends BoundaryError {
  readonly failureClass: PluginFailureClass;
  readonly instanceFate: PluginFailurePolicy['instance'];
  readonly quarantine: boolean;

  constructor(input: PluginFailureInput, options?: { readonly cause?: unknown }) {
    const { failureClass, code, category, message, pluginId } = input;
    const policy = ownRow(PLUGIN_FAILURE_POLICY, failureClass);
    if (!policy) throw new TypeError(`Unknown plugin failure class: ${failureClass}`);
    // A class that is never counted can't be thrown as a failure, so this stops before the
    // boundary error is built.
    if (policy.strikeCeiling === null) {
      throw new TypeError('A degraded capability is an explicit result, not a plugin failure');
    }
    super(
      {
        code,
        category,
        message,
        retryable: input.retryable ?? false,
        operationId: pluginOperationId(input.namespace, input.operation),
        correlationId: input.correlationId ?? createBoundaryCorrelationId(),
        details: { ...input.details, pluginId, failureClass, instance: policy.instance },
      },
      options,
    );
    this.name = 'PluginFailureError';
    this.failureClass = failureClass;
    this.instanceFate = policy.instance;
    this.quarantine = policy.quarantine;
  }
}
