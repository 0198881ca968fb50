/** What one automation does in the project of a window, and whether it may. */
import { hash } from 'node:crypto';
import type { PluginConfigTargetRequest } from '#contracts/plugin-api/configuration/apply-many.ts';
import type { PluginConfigHostSourceRef } from '#contracts/plugin-api/configuration/bindings.ts';
import type { PluginConfigTargetInspection } from '#contracts/plugin-api/configuration/inspection.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isPluginRefRevision } from '#contracts/plugin-api/contracts/refs.ts';
import {
  isPluginCatalogCoordinate,
  MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS,
} from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import { hasExactKeys, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { shape, type Tested } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import type { CapturedConfigAutomation } from '../catalog/contract.ts';
import type { PluginConfigAutomationOwners } from './composition.ts';
import type { ConfigAutomationRunOutcome } from './consent.ts';
import { type ConfigAutomationRuntime, type ConfigAutomationSubject, isRunning } from './consent-subject.ts';

/** A window's project, by two tokens that no other life of it shares. */
export interface ProjectAutomationFrame {
  readonly lifetime: object;
  readonly generation: object;
}

/**
 * What planning and the consent check know of a project at one moment. If any of its four nullable
 * fields is null, there is neither a plan nor an admission.
 */
export interface ProjectConfigAutomationContext {
  readonly frame: ProjectAutomationFrame;
  /** Null while the source has nothing to write. */
  readonly sourceGeneration: string | null;
  /** The one host source that the automation's targets take, and their slot for it. */
  readonly source: { readonly slotId: string; readonly sourceId: string };
  readonly projectRoot: string | null;
  /** What a consent must stand for. */
  readonly subject: ConfigAutomationSubject | null;
  readonly catalogueDigest: string | null;
  readonly runtime: ConfigAutomationRuntime;
  readonly automation: CapturedConfigAutomation;
  /**
   * Null says that the target has no place in this project, which is enough to refuse the whole
   * subject.
   */
  targetLocation(coordinate: string, scope: 'project'): string | null;
}

/**
 * An event speaks for one generation of the source. Once the source has moved on, it no longer
 * leads to a plan.
 */
const isEvent = shape({ automationCoordinate: isPluginCatalogCoordinate, sourceGeneration: isPluginRefRevision });
export type ConfigAutomationEvent = Tested<typeof isEvent>;

export interface ConfigAutomationRunPlan {
  readonly automationCoordinate: string;
  /** Another as soon as anything that it was made from is. */
  readonly resolutionRevision: string;
  readonly subject: ConfigAutomationSubject;
  /** One for each pin of the subject, in that order. */
  readonly requests: readonly PluginConfigTargetRequest[];
}

const OPERATION = 'upsert-owned-if-absent';

/**
 * Copies the two checked fields into a frozen object, so that later changes to the value that came
 * in can't reach the plan. Malformed input gives null.
 */
export function admitConfigAutomationEvent(value: unknown): ConfigAutomationEvent | null {
  if (!isEvent(value)) return null;
  const { automationCoordinate, sourceGeneration } = value;
  return Object.freeze({ automationCoordinate, sourceGeneration });
}

/**
 * Turns an event into one request for each pin of the subject. The result is null when the context
 * is incomplete, when it belongs to another automation, or when its source generation is no longer
 * the event's.
 */
export function projectConfigAutomationPlan(
  event: ConfigAutomationEvent,
  context: ProjectConfigAutomationContext | null,
): ConfigAutomationRunPlan | null {
  const { automationCoordinate, sourceGeneration } = event;
  if (!context?.subject || context.catalogueDigest === null || context.projectRoot === null) return null;
  const { subject, catalogueDigest, projectRoot, automation, source } = context;
  if (automation.recipe.coordinate !== automationCoordinate || context.sourceGeneration !== sourceGeneration) {
    return null;
  }
  // The order of this list is part of the revision, so moving an item changes every hash. A new
  // project root, source generation or pin changes it as well, which is how a plan made from older
  // facts can be told apart.
  const made = JSON.stringify([catalogueDigest, projectRoot, sourceGeneration, source, subject]);
  const ref: PluginConfigHostSourceRef = { sourceId: source.sourceId, generation: sourceGeneration };
  // The version prefix keeps these hashes distinct from those of other data with the same JSON.
  // The requests differ only in their `localId`; each has its own copy of the source reference.
  return freezeTree({
    automationCoordinate,
    resolutionRevision: hash('sha256', `vorn.config-automation.plan.v1\0${made}`, 'base64url'),
    subject,
    requests: subject.pins.map(({ localId }) => ({
      localId,
      operationId: OPERATION,
      params: {},
      bindings: { [source.slotId]: { ...ref } },
    })),
  });
}

function isRequestFor(request: PluginConfigTargetRequest, localId: string, sourceGeneration: string): boolean {
  // Without a binding the first is undefined and fails the record test below; with two or more,
  // `others` isn't empty. So exactly one passes.
  const [binding, ...others] = Object.values(request.bindings) as unknown[];
  return (
    request.localId === localId &&
    request.operationId === OPERATION &&
    isRecord(request.params) &&
    Reflect.ownKeys(request.params).length === 0 &&
    others.length === 0 &&
    isRecord(binding) &&
    hasExactKeys(binding, ['sourceId', 'generation']) &&
    typeof binding['sourceId'] === 'string' &&
    binding['generation'] === sourceGeneration
  );
}

/**
 * Checks a plan against the event it is meant to answer. A missing plan fails at the first
 * comparison, as its coordinate is undefined.
 */
export function validPlan(
  plan: ConfigAutomationRunPlan | null | undefined,
  { automationCoordinate, sourceGeneration }: ConfigAutomationEvent,
): plan is ConfigAutomationRunPlan {
  if (plan?.automationCoordinate !== automationCoordinate || !isPluginRefRevision(plan.resolutionRevision)) {
    return false;
  }
  const { requests, subject } = plan;
  // The equal lengths are tested before `every`, so each index has a pin. Order counts: for pins
  // `a`, `b`, requests for `b`, `a` are refused.
  return (
    requests.length >= 1 &&
    requests.length <= MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS &&
    requests.length === subject.pins.length &&
    requests.every((request, index) => isRequestFor(request, subject.pins[index]!.localId, sourceGeneration))
  );
}

/**
 * The inspection must list the plan's targets in the plan's order, none left out or added. A
 * target may lack an identity revision, but one that is there must be well formed.
 */
export function validInspection(plan: ConfigAutomationRunPlan, inspection: PluginConfigTargetInspection): boolean {
  const { revision, targets } = inspection;
  return (
    isPluginRefRevision(revision) &&
    targets.length === plan.requests.length &&
    targets.every(
      ({ localId, identityRevision }, index) =>
        localId === plan.requests[index]!.localId && (!identityRevision || isPluginRefRevision(identityRevision)),
    )
  );
}

/** Why there is nothing to apply; null when there may be. */
export function inspectReason({
  targets,
}: PluginConfigTargetInspection): 'existing' | 'malformed' | 'unavailable' | null {
  // The order of the tests sets the precedence. "configured" with "unavailable" gives
  // "unavailable", and "malformed" with "unavailable" gives "malformed". An empty list would count
  // as "existing", so the inspection has to be checked against a valid plan first.
  const states = targets.map(({ state }) => state);
  if (states.every((state) => state === 'configured')) return 'existing';
  if (states.some((state) => state === 'malformed' || state === 'too-large')) return 'malformed';
  return states.includes('unavailable') ? 'unavailable' : null;
}

/** Runs that must not overlap have the same. */
export function planScope({ subject }: ConfigAutomationRunPlan): string {
  // The project is no part of it, so runs of one automation in two projects share a scope.
  return `${subject.installationId}\0${subject.automationId}`;
}

/** What a run needs of the owners. Its consent stands for one project. */
export interface ConfigAutomationRunOwners extends Pick<
  PluginConfigAutomationOwners,
  'election' | 'pending' | 'budget'
> {
  readonly consent: {
    inspect(subject: ConfigAutomationSubject, runtime?: ConfigAutomationRuntime): { readonly state: string };
    recordOutcome(subject: ConfigAutomationSubject, outcome: ConfigAutomationRunOutcome): boolean;
  };
}

/**
 * Compares a subject with what the project stands for now. It is all or nothing: one pin that
 * doesn't match refuses the whole subject.
 */
function isAdmitted(
  context: ProjectConfigAutomationContext | null,
  subject: ConfigAutomationSubject,
  runtime: ConfigAutomationRuntime | undefined,
): boolean {
  if (!context?.projectRoot || !context.subject || !context.catalogueDigest || !context.sourceGeneration) return false;
  const { subject: expected, automation } = context;
  // Both must be running: the runtime in the context and, if the caller gives one, that one too.
  if (!isRunning(context.runtime) || !isRunning(runtime ?? context.runtime)) return false;
  // `assertCurrent` reports a stale automation by throwing, which here is an ordinary refusal.
  try {
    automation.assertCurrent();
  } catch {
    return false;
  }
  const isSame = (
    ['installationId', 'automationId', 'packageDigest', 'catalogPlanDigest', 'operation', 'sourceClass'] as const
  ).every((field) => subject[field] === expected[field]);
  // A set drops repeats: pins `a`, `a` give a size of 1 against a length of 2 and are refused, as
  // is an empty list.
  const localIds = new Set(subject.pins.map(({ localId }) => localId));
  return (
    isSame &&
    localIds.size > 0 &&
    localIds.size === subject.pins.length &&
    subject.pins.every((pin) => {
      // A pin needs both a counterpart in the expected subject, with the same three digests, and a
      // target in the recipe. The expected subject may have further pins that aren't named here.
      const known = expected.pins.find(({ localId }) => localId === pin.localId);
      const target = automation.recipe.targets.find(({ localId }) => localId === pin.localId);
      return (
        target !== undefined &&
        context.targetLocation(target.coordinate, 'project') !== null &&
        known?.targetDigest === pin.targetDigest &&
        known.operationDigest === pin.operationDigest &&
        known.sourceClassDigest === pin.sourceClassDigest
      );
    })
  );
}

/**
 * The owners for one project. An automation is "on" there only when the project admits it and the person has agreed to
 * it: opening a folder is no consent.
 */
export function projectConfigAutomationOwners(
  owners: PluginConfigAutomationOwners,
  current: () => ProjectConfigAutomationContext | null,
): ConfigAutomationRunOwners {
  const { election, pending, budget, consent } = owners;
  // Election, marks and budget are passed on as they are; only consent is narrowed to the project.
  return Object.freeze<ConfigAutomationRunOwners>({
    election,
    pending,
    budget,
    consent: Object.freeze<ConfigAutomationRunOwners['consent']>({
      inspect(subject, runtime) {
        // Asked anew on each call, so a project that has changed or closed since the last one is
        // noticed.
        const context = current();
        // The stored consent isn't consulted for a subject that the project doesn't admit.
        if (!context || !isAdmitted(context, subject, runtime)) return Object.freeze({ state: 'blocked' });
        return Object.freeze({ state: consent.inspect(subject, runtime ?? context.runtime).state });
      },
      // The project is checked again when the run ends. If it no longer admits the subject, the
      // answer is false and nothing is recorded.
      recordOutcome: (subject, outcome) =>
        isAdmitted(current(), subject, undefined) && consent.recordOutcome(subject, outcome),
    }),
  });
}
