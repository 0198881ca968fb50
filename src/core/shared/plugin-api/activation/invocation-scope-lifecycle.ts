/**
 * The lifetime of one dispatch to a plugin, as frozen records: host and window keep their own tables of them. Nothing
 * here keeps state, runs a release or throws; a refused operation answers a code and changes nothing.
 */
import { isPluginRefKind, type PluginRefKind } from '#contracts/plugin-api/contracts/refs.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';

export const PLUGIN_INVOCATION_SCOPE_REFUSALS = Object.freeze({
  scopeClosed: 'invocation_scope_closed',
  scopeIdInvalid: 'invocation_scope_id_invalid',
  parentInvalid: 'invocation_scope_parent_invalid',
  depthExceeded: 'invocation_scope_depth_exceeded',
  effectInvalid: 'invocation_effect_invalid',
  effectAlreadyOwned: 'invocation_effect_already_owned',
  effectCapacity: 'invocation_effect_capacity_exceeded',
  proxyForeign: 'invocation_proxy_foreign',
  generationFenced: 'invocation_generation_fenced',
  detachNotDeclared: 'invocation_detach_not_declared',
  detachNotAvailable: 'invocation_detach_not_available',
  detachGenerationRetired: 'invocation_detach_generation_retired',
  detachNotTransferable: 'invocation_detach_not_transferable',
  detachCapacity: 'invocation_detach_capacity_exceeded',
  cleanupIncomplete: 'invocation_scope_cleanup_incomplete',
  cleanupOutOfOrder: 'invocation_scope_cleanup_out_of_order',
  cleanupFailed: 'invocation_scope_cleanup_failed',
} as const);
const REFUSALS = PLUGIN_INVOCATION_SCOPE_REFUSALS;
export type PluginInvocationRefusal = (typeof REFUSALS)[keyof typeof REFUSALS];

export const PLUGIN_INVOCATION_SCOPE_LIMITS = Object.freeze({
  /** The generation owns every open call too, so this lies well above the calls that its lanes admit at once. */
  effectsPerScope: 1024,
  /** Calls and detached children hang directly under their generation. */
  maxDepth: 1,
  detachedPerGeneration: 8,
  /** Long enough for a build or a download that a command only starts. */
  detachedBudgetMs: 15 * 60_000,
});
const LIMITS = PLUGIN_INVOCATION_SCOPE_LIMITS;

const SCOPE_KINDS = ['generation', 'call', 'detached'] as const;
const EFFECT_CLASSES = ['scope', 'detached', 'handle', 'subscription', 'operation'] as const;
const DETACHABLE_ENTRYPOINTS: readonly unknown[] = ['command', 'view-action'];
/** What stands for the person's presence ends with the call in which they were present. */
const CALL_BOUND_CARRIES: readonly PluginRefKind[] = ['ActionContext', 'DialogRef', 'TransferSourceRef'];
/** Room for a generation, a colon and the longest id that a plugin may choose. */
const IDENTITY = /^[\w.:/@-]{1,512}$/;

export type PluginInvocationScopeKind = (typeof SCOPE_KINDS)[number];
/** An "operation" is settled after everything else of its scope has been released. */
export type PluginInvocationEffectClass = (typeof EFFECT_CLASSES)[number];
export type PluginInvocationGeneration = number | string | null;

export interface PluginInvocationEffect {
  readonly id: string;
  readonly effectClass: PluginInvocationEffectClass;
}

export interface PluginInvocationScope {
  readonly id: string;
  readonly kind: PluginInvocationScopeKind;
  readonly state: 'open' | 'closed';
  readonly generation: PluginInvocationGeneration;
  readonly parentId: string | null;
  readonly depth: number;
  readonly deadlineAt: number | null;
  /** In the order in which they were owned. */
  readonly entries: readonly PluginInvocationEffect[];
}

/** Either what was made, or a refusal with all of it null. */
type Outcome<Made> = Readonly<
  ({ refusal: null } & Made) | ({ refusal: PluginInvocationRefusal } & { [Key in keyof Made]: null })
>;

export interface PluginInvocationScopeInput {
  readonly id: string;
  readonly kind: PluginInvocationScopeKind;
  readonly parent?: PluginInvocationScope | null;
  readonly generation?: PluginInvocationGeneration;
  readonly now?: number;
  readonly budgetMs?: number | null;
}

export interface PluginInvocationDetachPolicy {
  readonly entrypoint: string;
  readonly detachable?: boolean | undefined;
}

export interface PluginInvocationDetachRequest {
  readonly parent: PluginInvocationScope | null | undefined;
  readonly generation: PluginInvocationScope | null | undefined;
  readonly policy: PluginInvocationDetachPolicy | null | undefined;
  readonly childId: string;
  readonly carries?: readonly string[];
  readonly now?: number;
}

export interface PluginInvocationDetachSlot {
  readonly id: string;
  readonly derivedFrom: string;
  readonly deadlineAt: number | null;
  readonly carries: readonly string[];
  /** The generation's detached children, this one included. */
  readonly live: number;
}

function isObject(value: unknown): boolean {
  return isRecord(value);
}

function isIdentity(value: unknown): boolean {
  return typeof value === 'string' && IDENTITY.test(value);
}

export function isPluginInvocationScope(value: unknown): value is PluginInvocationScope {
  return (
    isRecord(value) &&
    isIdentity(value['id']) &&
    SCOPE_KINDS.some((kind) => kind === value['kind']) &&
    Array.isArray(value['entries'])
  );
}

/** The value's own enumerable members as they are now, as plain data in a fresh record. */
export function copyInvocationRecord<Value extends object>(value: Value | null | undefined): Value {
  return { ...(value as Value) };
}

function withEntries(scope: PluginInvocationScope, entries: PluginInvocationEffect[]): PluginInvocationScope {
  return Object.freeze({ ...copyInvocationRecord(scope), entries: Object.freeze(entries) });
}

/** The earlier of the parent's deadline and the end of the budget; null when neither gives one. */
export function pluginInvocationChildDeadline(
  parentDeadlineAt: number | null | undefined,
  now: number,
  budgetMs: number | null | undefined,
): number | null {
  const budget = Number.isFinite(budgetMs) ? Number(budgetMs) : 0;
  const own = budget > 0 && Number.isFinite(now) ? now + budget : null;
  if (!Number.isFinite(parentDeadlineAt)) return own;
  return Math.min(Number(parentDeadlineAt), own ?? Infinity);
}

/** Answers the new scope, and the parent's new record, which owns it. */
export function createPluginInvocationScope(
  input: PluginInvocationScopeInput,
): Outcome<{ scope: PluginInvocationScope; parent: PluginInvocationScope | null }> {
  const refuse = (refusal: PluginInvocationRefusal) => Object.freeze({ refusal, scope: null, parent: null });
  if (!isObject(input) || !isIdentity(input.id)) return refuse(REFUSALS.scopeIdInvalid);
  const { id, kind, parent = null, generation = null, now = 0, budgetMs = null } = input;
  if (!SCOPE_KINDS.includes(kind) || (parent === null) !== (kind === 'generation')) {
    return refuse(REFUSALS.parentInvalid);
  }
  let owner: PluginInvocationScope | null = null;
  if (parent !== null) {
    if (!isPluginInvocationScope(parent) || parent.kind !== 'generation') return refuse(REFUSALS.parentInvalid);
    if (parent.state !== 'open') return refuse(REFUSALS.scopeClosed);
    if (generation !== null && generation !== parent.generation) return refuse(REFUSALS.generationFenced);
    if (parent.depth + 1 > LIMITS.maxDepth) return refuse(REFUSALS.depthExceeded);
    const owned = ownPluginInvocationEffect(parent, { id, effectClass: kind === 'detached' ? 'detached' : 'scope' });
    if (owned.refusal !== null) return refuse(owned.refusal);
    owner = owned.scope;
  }
  const scope: PluginInvocationScope = Object.freeze({
    id,
    kind,
    state: 'open',
    generation: parent ? parent.generation : generation,
    parentId: parent?.id ?? null,
    depth: parent ? parent.depth + 1 : 0,
    deadlineAt: pluginInvocationChildDeadline(parent?.deadlineAt, now, budgetMs),
    entries: Object.freeze([]),
  });
  return Object.freeze({ refusal: null, scope, parent: owner });
}

type ScopeChange = Outcome<{ scope: PluginInvocationScope }>;

function refuseChange(refusal: PluginInvocationRefusal): ScopeChange {
  return Object.freeze({ refusal, scope: null });
}

export function ownPluginInvocationEffect(scope: PluginInvocationScope, effect: PluginInvocationEffect): ScopeChange {
  if (!isPluginInvocationScope(scope)) return refuseChange(REFUSALS.effectInvalid);
  if (scope.state !== 'open') return refuseChange(REFUSALS.scopeClosed);
  if (!isObject(effect) || !isIdentity(effect.id) || !EFFECT_CLASSES.includes(effect.effectClass)) {
    return refuseChange(REFUSALS.effectInvalid);
  }
  if (scope.entries.some(({ id }) => id === effect.id)) return refuseChange(REFUSALS.effectAlreadyOwned);
  if (scope.entries.length >= LIMITS.effectsPerScope) return refuseChange(REFUSALS.effectCapacity);
  const entry = Object.freeze({ id: effect.id, effectClass: effect.effectClass });
  return Object.freeze({ refusal: null, scope: withEntries(scope, [...scope.entries, entry]) });
}

/** Takes out an effect that has ended by itself. One that the scope doesn't own is no fault. */
export function settlePluginInvocationEffect(scope: PluginInvocationScope, effectId: string): ScopeChange {
  if (!isPluginInvocationScope(scope)) return refuseChange(REFUSALS.effectInvalid);
  if (scope.state !== 'open') return refuseChange(REFUSALS.scopeClosed);
  if (!isIdentity(effectId)) return refuseChange(REFUSALS.effectInvalid);
  const rest = scope.entries.filter(({ id }) => id !== effectId);
  const next = rest.length === scope.entries.length ? scope : withEntries(scope, rest);
  return Object.freeze({ refusal: null, scope: next });
}

/** Why a call that names a scope may not run, or null. */
export function pluginInvocationCallIssue(
  scope: PluginInvocationScope | null | undefined,
  call: { readonly scopeId: string; readonly generation: PluginInvocationGeneration },
): PluginInvocationRefusal | null {
  if (!scope || !isObject(scope) || !isObject(call) || call.scopeId !== scope.id) return REFUSALS.proxyForeign;
  if (scope.state !== 'open') return REFUSALS.scopeClosed;
  return call.generation === scope.generation ? null : REFUSALS.generationFenced;
}

export function pluginInvocationDetachOffer(policy: PluginInvocationDetachPolicy | null | undefined): {
  readonly offered: boolean;
  readonly refusal: PluginInvocationRefusal | null;
} {
  if (!policy || !DETACHABLE_ENTRYPOINTS.includes(policy.entrypoint)) {
    return Object.freeze({ offered: false, refusal: REFUSALS.detachNotAvailable });
  }
  const offered = policy.detachable === true;
  return Object.freeze({ offered, refusal: offered ? null : REFUSALS.detachNotDeclared });
}

/** Reserves a child that outlives its call. Answers it, and the generation's new record, which owns it. */
export function planPluginInvocationDetach(request: PluginInvocationDetachRequest): Outcome<{
  child: PluginInvocationScope;
  generation: PluginInvocationScope;
  slot: PluginInvocationDetachSlot;
}> {
  const refuse = (refusal: PluginInvocationRefusal) =>
    Object.freeze({ refusal, child: null, generation: null, slot: null });
  if (!isObject(request)) return refuse(REFUSALS.detachNotAvailable);
  const { parent, generation, policy, childId, carries = [], now = 0 } = request;
  const { refusal } = pluginInvocationDetachOffer(policy);
  if (refusal !== null) return refuse(refusal);
  if (!isPluginInvocationScope(parent) || parent.kind !== 'call') return refuse(REFUSALS.detachNotAvailable);
  if (parent.state !== 'open') return refuse(REFUSALS.scopeClosed);
  if (!isPluginInvocationScope(generation) || generation.kind !== 'generation' || generation.state !== 'open') {
    return refuse(REFUSALS.detachGenerationRetired);
  }
  if (generation.generation !== parent.generation) return refuse(REFUSALS.generationFenced);
  if (!areTransferable(carries)) return refuse(REFUSALS.detachNotTransferable);
  const live = generation.entries.filter(({ effectClass }) => effectClass === 'detached').length;
  if (live >= LIMITS.detachedPerGeneration) return refuse(REFUSALS.detachCapacity);
  const made = createPluginInvocationScope({
    id: childId,
    kind: 'detached',
    parent: generation,
    now,
    budgetMs: LIMITS.detachedBudgetMs,
  });
  if (made.refusal !== null) return refuse(made.refusal);
  const slot = Object.freeze({
    id: made.scope.id,
    derivedFrom: parent.id,
    deadlineAt: made.scope.deadlineAt,
    carries: Object.freeze([...carries]),
    live: live + 1,
  });
  return Object.freeze({ refusal: null, child: made.scope, generation: made.parent ?? generation, slot });
}

function areTransferable(carries: unknown): boolean {
  return (
    Array.isArray(carries) &&
    Array.from(carries as unknown[]).every((kind) => isPluginRefKind(kind) && !CALL_BOUND_CARRIES.includes(kind))
  );
}
