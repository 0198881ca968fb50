/*
 * Runs the config automations of the project in front of a window, one walk over the current plans
 * at a time. drive() queues a walk, and the walk hands each plan to a driver that is kept per
 * project frame, plugin and recipe. The driver passes an event to its runner, which asks back
 * through closures for the plan and context of that moment. When a run ends in standby, drive()
 * waits for the length of the lease and walks once more. Failures inside a walk go to
 * reportFailure, so that one broken plan doesn't hold up the next.
 */
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import type { ConfigAutomationPlan } from '../catalog/contract.ts';
import { CONFIG_AUTOMATION_OPERATION, CONFIG_AUTOMATION_OWNER } from './audit.ts';
import type { PluginConfigAutomationOwners } from './composition.ts';
import { PLUGIN_CONFIG_AUTOMATION_LEASE_MS } from './limits.ts';
import {
  type ConfigAutomationEvent,
  type ProjectAutomationFrame,
  type ProjectConfigAutomationContext,
  projectConfigAutomationOwners,
  projectConfigAutomationPlan,
} from './plan.ts';
import {
  type ConfigAutomationAuditPort,
  type ConfigAutomationNoticePort,
  type ConfigAutomationRunResult,
  type ConfigAutomationSemanticPort,
  PluginConfigAutomationRunner,
} from './runner.ts';

/**
 * A function is called at the first walk that has a frame, not at construction, so owners may come
 * into being after the runtime does.
 */
type OwnerSource = PluginConfigAutomationOwners | (() => PluginConfigAutomationOwners | null);

export interface ProjectConfigAutomationPorts {
  /** The project of the running invocation's window; null when it has none, or has left it. */
  frame(): ProjectAutomationFrame | null;
  plans(): readonly ConfigAutomationPlan[];
  context(pluginId: string, recipeId: string): ProjectConfigAutomationContext | null;
  semantic(pluginId: string): ConfigAutomationSemanticPort;
  readonly audit: ConfigAutomationAuditPort;
  readonly notify: ConfigAutomationNoticePort;
  reportFailure(error: unknown): void;
  /** Never rejects. */
  pause(milliseconds: number): Promise<void>;
}

/** One run at a time for each plan. Of the events that come meanwhile only the latest is looked at. */
export class ProjectConfigAutomationDriver {
  readonly #runner: Pick<PluginConfigAutomationRunner, 'handle'>;
  /**
   * Holds one event, not a queue: with A running, B and then C overwrite each other here, and the
   * runner goes from A straight to C.
   */
  #next: ConfigAutomationEvent | undefined;
  #draining: Promise<ConfigAutomationRunResult | undefined> | undefined;

  constructor(runner: Pick<PluginConfigAutomationRunner, 'handle'>) {
    this.#runner = runner;
  }

  /** Answers how the last of the waiting events ended. */
  handle(event: ConfigAutomationEvent): Promise<ConfigAutomationRunResult | undefined> {
    this.#next = event;
    // While a drain is under way a caller gets its promise, so callers share one result. finally()
    // calls back in a later microtask, so the assignment to #draining has happened by the time it
    // is cleared.
    this.#draining ??= this.#drain().finally(() => {
      this.#draining = undefined;
      // It came after the last look.
      if (this.#next) void this.handle(this.#next);
    });
    return this.#draining;
  }

  async #drain(): Promise<ConfigAutomationRunResult | undefined> {
    let result: ConfigAutomationRunResult | undefined;
    while (this.#next) {
      const event = this.#next;
      // Emptied before the await, so that an event which arrives during the run is told apart from
      // the one being run and makes the loop go round again.
      this.#next = undefined;
      result = await this.#runner.handle(event);
    }
    return result;
  }
}

type Drivers = Map<string, ProjectConfigAutomationDriver>;

/**
 * Compares by reference: both parts are objects that stand for themselves, and the same two serve
 * as weak keys in #driversOf.
 */
const isSameFrame = (one: ProjectAutomationFrame, other: ProjectAutomationFrame): boolean =>
  one.lifetime === other.lifetime && one.generation === other.generation;

/** Carries out the automations of shipped packages in the project of the window that drives it. */
export class ProjectConfigAutomationRuntime {
  readonly #source: OwnerSource;
  readonly #ports: ProjectConfigAutomationPorts;
  /**
   * Undefined means not asked yet, null means asked and there are none. Either answer of the
   * source is kept for good; if the source throws, the field stays undefined and the next walk
   * asks again.
   */
  #owners: PluginConfigAutomationOwners | null | undefined;
  /**
   * Weak on both levels, by lifetime and then by generation. Drivers hold their frame through
   * closures, which a plain Map would keep alive; here they go when the frame's objects do.
   */
  readonly #frames = new WeakMap<object, WeakMap<object, Drivers>>();
  /** Windows take turns: they share one lease. */
  #last: Promise<unknown> = Promise.resolve();

  constructor(source: OwnerSource, ports: ProjectConfigAutomationPorts) {
    this.#source = source;
    this.#ports = ports;
  }

  /** With a generation, only for what has exactly that. Never rejects. */
  async drive(sourceGeneration?: string): Promise<void> {
    // The pause lies outside the turn, so other callers can walk while this one waits. The answer
    // of the second walk is dropped: a second standby isn't tried again until someone calls
    // drive() anew.
    if (!(await this.#inTurn(() => this.#walk(sourceGeneration)))) return;
    // Another process was at it, perhaps one that has died since.
    await this.#ports.pause(PLUGIN_CONFIG_AUTOMATION_LEASE_MS);
    await this.#inTurn(() => this.#walk(sourceGeneration));
  }

  #inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    // Chained with then() alone, so work must not reject: a rejected #last would skip whatever is
    // queued after it. #walk keeps to this by catching and reporting.
    const turn = this.#last.then(work);
    this.#last = turn;
    return turn;
  }

  /** Answers whether some automation had to leave the field to another process. */
  async #walk(sourceGeneration: string | undefined): Promise<boolean> {
    let isStandby = false;
    try {
      const frame = this.#ports.frame();
      if (!frame) return false;
      if (this.#owners === undefined) {
        this.#owners = typeof this.#source === 'function' ? this.#source() : this.#source;
      }
      if (!this.#owners) return false;
      const drivers = this.#driversOf(frame);
      const plans = this.#ports.plans();
      const known = new Set(plans.map(planKey));
      // A plan that is gone loses its driver, so if it comes back it starts with a new runner.
      for (const key of drivers.keys()) if (!known.has(key)) drivers.delete(key);
      for (const plan of plans) {
        try {
          const result = await this.#handle(frame, this.#owners, drivers, plan, sourceGeneration);
          // One standby among several plans is enough for a second walk, and a later plan that
          // ends otherwise doesn't reset it.
          isStandby ||= result?.state === 'standby';
        } catch (error) {
          this.#ports.reportFailure(error);
        }
      }
    } catch (error) {
      this.#ports.reportFailure(error);
    }
    return isStandby;
  }

  async #handle(
    frame: ProjectAutomationFrame,
    owners: PluginConfigAutomationOwners,
    drivers: Drivers,
    plan: ConfigAutomationPlan,
    wanted: string | undefined,
  ): Promise<ConfigAutomationRunResult | undefined> {
    const { pluginId, recipe } = plan;
    plan.assertCurrent();
    // Read anew at each call, since the window may change projects while a run waits. The closure
    // outlives this call inside the cached runner; its frame stays the right one because drivers
    // are filed under that same lifetime and generation.
    const current = (): ProjectConfigAutomationContext | null => {
      const context = this.#ports.context(pluginId, recipe.id);
      return context && isSameFrame(context.frame, frame) ? context : null;
    };
    const sourceGeneration = current()?.sourceGeneration;
    // With wanted "g2" and a context at "g1" nothing runs and the answer is undefined, which the
    // walk doesn't count as standby.
    if (!sourceGeneration || (wanted !== undefined && wanted !== sourceGeneration)) return undefined;
    let driver = drivers.get(planKey(plan));
    if (!driver) {
      // Taken off the ports object, so pause must work without its `this`.
      const { audit, notify, pause } = this.#ports;
      const runner = new PluginConfigAutomationRunner(projectConfigAutomationOwners(owners, current), {
        resolveCurrent: (event) => projectConfigAutomationPlan(event, current()),
        semantic: this.#ports.semantic(pluginId),
        audit,
        notify,
        pause,
      });
      driver = new ProjectConfigAutomationDriver(runner);
      drivers.set(planKey(plan), driver);
    }
    const result = await driver.handle(Object.freeze({ automationCoordinate: recipe.coordinate, sourceGeneration }));
    // Asked again because the run was awaited: a plan retired meanwhile throws here, and the walk
    // reports that instead of using the result.
    plan.assertCurrent();
    return result;
  }

  #driversOf({ lifetime, generation }: ProjectAutomationFrame): Drivers {
    const generations = this.#frames.get(lifetime) ?? new WeakMap<object, Drivers>();
    this.#frames.set(lifetime, generations);
    const drivers = generations.get(generation) ?? new Map<string, ProjectConfigAutomationDriver>();
    generations.set(generation, drivers);
    return drivers;
  }
}

function planKey({ pluginId, recipe }: ConfigAutomationPlan): string {
  // The NUL keeps the two ids apart: without it plugin "ab" with recipe "c" and plugin "a" with
  // recipe "bc" would share a driver.
  return `${pluginId}\0${recipe.id}`;
}

export interface ConfigAutomationAuthority {
  configAutomationOwners(): PluginConfigAutomationOwners | null;
  markConfigAutomationConnected(): void;
}

export function composeProjectConfigAutomationRuntime(
  authority: ConfigAutomationAuthority,
  diagnostics: { readonly reportFailure?: (failure: FailureInput) => void } | null | undefined,
  ports: Omit<ProjectConfigAutomationPorts, 'reportFailure'>,
): ProjectConfigAutomationRuntime {
  const source = (): PluginConfigAutomationOwners | null => {
    const owners = authority.configAutomationOwners();
    // Marked only when there are owners, and at the moment they are first needed. Since the
    // runtime keeps the answer, a successful call isn't repeated.
    if (owners) authority.markConfigAutomationConnected();
    return owners;
  };
  // Spreading copies own properties alone, so ports must carry its functions itself and not
  // inherit them from a class.
  return new ProjectConfigAutomationRuntime(source, {
    ...ports,
    // Without diagnostics, or without its reportFailure, the error is dropped here and the walk
    // goes on.
    reportFailure: (error) =>
      diagnostics?.reportFailure?.({
        ownerId: CONFIG_AUTOMATION_OWNER,
        operationId: CONFIG_AUTOMATION_OPERATION,
        code: 'config_automation_run_failed',
        message: 'Config automation run failed',
        error,
      }),
  });
}
