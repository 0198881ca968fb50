/** The order in which a closing invocation scope lets go of its effects, and the report on how that went. */
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  isPluginInvocationScope,
  PLUGIN_INVOCATION_SCOPE_REFUSALS as REFUSALS,
  type PluginInvocationEffect,
  type PluginInvocationEffectClass,
  type PluginInvocationRefusal,
  type PluginInvocationScope,
} from './invocation-scope-lifecycle.ts';

export interface PluginInvocationReleaseAction {
  readonly phase: 'abort' | 'release' | 'settle';
  readonly scopeId: string;
  /** Null for the "abort" step. */
  readonly effectId: string | null;
  readonly effectClass: PluginInvocationEffectClass | null;
}

export interface PluginInvocationReleasePlan {
  readonly scopeId: string | null;
  readonly reason: string;
  /** The scope is unknown or was closed before, so there is nothing to do. */
  readonly repeat: boolean;
  readonly actions: readonly PluginInvocationReleaseAction[];
}

export interface PluginInvocationReleaseAttempt {
  readonly effectId: string;
  readonly error?: unknown;
}

/**
 * `planned` leaves out the "abort" step, and `attempted` counts only attempts on planned effects,
 * so an effect tried twice counts twice.
 */
export interface PluginInvocationReleaseReport {
  readonly scopeId: string | null;
  readonly reason: string;
  readonly planned: number;
  readonly attempted: number;
  readonly missing: readonly string[];
  readonly errors: readonly PluginInvocationReleaseAttempt[];
  readonly code: PluginInvocationRefusal | null;
}

/** Answers the closed scope and its steps: releases newest first, then operations oldest first. */
export function planPluginInvocationRelease(
  scope: PluginInvocationScope | null | undefined,
  reason: string,
): { readonly scope: PluginInvocationScope | null; readonly plan: PluginInvocationReleasePlan } {
  const known = isPluginInvocationScope(scope) ? scope : null;
  // An unknown scope and a closed one both end up here. Planning a release for a closed record
  // yields no steps, so its effects can't be let go of twice.
  if (known?.state !== 'open') {
    const plan = Object.freeze({ scopeId: known?.id ?? null, reason, repeat: true, actions: Object.freeze([]) });
    return Object.freeze({ scope: known, plan });
  }
  const step = (phase: PluginInvocationReleaseAction['phase'], effect?: PluginInvocationEffect) =>
    Object.freeze({ phase, scopeId: known.id, effectId: effect?.id ?? null, effectClass: effect?.effectClass ?? null });
  // `filter` makes a new array, so reversing it in place leaves the frozen `entries` alone. For
  // the entries handle h1, operation o1, subscription s1, operation o2 the steps are abort,
  // release s1, release h1, settle o1, settle o2.
  const released = known.entries.filter(({ effectClass }) => effectClass !== 'operation').reverse();
  const settled = known.entries.filter(({ effectClass }) => effectClass === 'operation');
  const actions = Object.freeze([
    step('abort'),
    ...released.map((effect) => step('release', effect)),
    ...settled.map((effect) => step('settle', effect)),
  ]);
  // The record passed in stays open with its entries. The caller has to put the closed one in its
  // place, or the next plan would hold the same steps again.
  return Object.freeze({
    scope: Object.freeze({ ...known, state: 'closed', entries: Object.freeze([]) }),
    plan: Object.freeze({ scopeId: known.id, reason, repeat: false, actions }),
  });
}

/** `attempts` stand in the order in which they ran; a bare id is an attempt that went well. */
export function foldPluginInvocationRelease(
  plan: PluginInvocationReleasePlan,
  attempts: readonly (PluginInvocationReleaseAttempt | string)[],
): PluginInvocationReleaseReport {
  // The "abort" step has no effect id, and the empty array makes `flatMap` drop it.
  const expected = plan.actions.flatMap(({ effectId }) => effectId ?? []);
  const made = attempts.map((attempt) =>
    isRecord(attempt) ? attempt : { effectId: attempt },
  ) as PluginInvocationReleaseAttempt[];
  const planned = new Set(expected);
  // Ids that weren't planned are dropped here, so they affect neither the order nor the count.
  // Their errors are still reported, because `errors` is taken from all attempts.
  const sequence = made.map(({ effectId }) => effectId).filter((id) => planned.has(id));
  const tried = new Set(sequence);
  const missing = expected.filter((id) => !tried.has(id));
  // An attempt whose error is null or undefined counts as one that went well.
  const errors = made
    .filter(({ error }) => error !== undefined && error !== null)
    .map(({ effectId, error }) => Object.freeze({ effectId, error }));
  // One code is answered, the first that applies: missing, then order, then failure. With s1, h1
  // expected, h1 alone is incomplete, h1 before s1 is out of order, and s1, h1 with an error on
  // either is failed. A repeat such as s1, s1, h1 is out of order too, since the second place
  // should be h1.
  let code: PluginInvocationRefusal | null = null;
  if (missing.length > 0) code = REFUSALS.cleanupIncomplete;
  else if (sequence.some((id, index) => id !== expected[index])) code = REFUSALS.cleanupOutOfOrder;
  else if (errors.length > 0) code = REFUSALS.cleanupFailed;
  return Object.freeze({
    scopeId: plan.scopeId,
    reason: plan.reason,
    planned: expected.length,
    attempted: sequence.length,
    missing: Object.freeze(missing),
    errors: Object.freeze(errors),
    code,
  });
}
