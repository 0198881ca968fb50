/*
 * Opens routes by which agents outside the workbench work on a task, and follows each until it
 * ends. `connect` opens and records a route and starts `#follow`, which asks the port for one view
 * after another, hands on new previews, and at the end removes the record and says why.
 * `disconnect` only asks for the closing. The map of routes, the set of tasks being opened and the
 * disposed flag together keep a task to one route. `createIdeExternalAgentRoutes` supplies the
 * preview that opens an agent's result in the refactoring review.
 */
import type { IdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { isIdeRefactoringResult } from '#contracts/shared/ai-tasks/refactoring/result.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { plainAssistantFailure } from '../../model/assistants/failure-text.ts';
import { IdeRefactoringReview } from '../../workbench/editor/refactoring/plan/ide-refactoring-review.ts';
import type { ReviewOptions, ReviewOutcome } from '../../workbench/editor/refactoring/contract.ts';

/** How long the host keeps a question for news of a route. It has a bound of its own. */
export const EXTERNAL_ROUTE_WAIT_MS = 20_000;

export interface ExternalRouteView {
  readonly state: 'open' | 'closed';
  readonly reason?: string | null | undefined;
  readonly revision: number;
  /**
   * `seq` has to grow with each new preview: one that isn't above the last shown is skipped.
   */
  readonly preview?: { readonly seq: number; readonly result: unknown } | null | undefined;
}

export interface ExternalRoutePort {
  open(taskId: string): Promise<{ readonly routeId: string; readonly tools: readonly string[] }>;
  /**
   * A null answer is taken as the end of the route.
   */
  next(routeId: string, revision: number, waitMs: number): Promise<ExternalRouteView | null>;
  close(routeId: string): Promise<unknown>;
}

export interface ExternalAgentRoutePorts {
  route(): ExternalRoutePort | null;
  notify(message: string, error?: boolean): void;
  changed(): void;
  /** Shows what the agent's refactoring would do. */
  preview(taskId: string, result: unknown): Promise<unknown>;
}

interface Route {
  readonly routeId: string;
  /** Of the news last seen, and of the preview last shown. */
  revision: number;
  seq: number;
}

/** By why a route could not be opened, or has ended. */
const SENTENCES: Readonly<Record<string, MessageKey | undefined>> = {
  route_gateway_unavailable: 'ai.externalAgent.noGateway',
  route_attempt_unknown: 'ai.externalAgent.noTask',
  route_capacity: 'ai.externalAgent.tooMany',
  'attempt-ended': 'ai.externalAgent.taskEnded',
  'relay-lost': 'ai.externalAgent.lost',
};

/**
 * The own-property check keeps a code such as `constructor` from finding something inherited from
 * the object prototype.
 */
const sentenceOf = (code: string): MessageKey | undefined =>
  Object.hasOwn(SENTENCES, code) ? SENTENCES[code] : undefined;

/**
 * Prefers a string `code` on the error and falls back to its text. Null and undefined are replaced
 * by an empty object first, because destructuring them would throw.
 */
export function routeFailureCode(error: unknown): string {
  const { code } = (error ?? {}) as { readonly code?: unknown };
  return typeof code === 'string' ? code : failureText(error);
}

/** The roads by which agents outside of the workbench work on its tasks, each as long as it is open. */
export class ExternalAgentRoutes {
  readonly #ports: ExternalAgentRoutePorts;
  readonly #routes = new Map<string, Route>();
  /**
   * Tasks whose `open` hasn't answered yet. The map doesn't hold them, so without this set a
   * second `connect` would open a second route.
   */
  readonly #opening = new Set<string>();
  #disposed = false;

  constructor(ports: ExternalAgentRoutePorts) {
    this.#ports = ports;
  }

  routed(taskId: string): boolean {
    return this.#routes.has(taskId);
  }

  async connect(taskId: string): Promise<void> {
    if (this.#disposed || this.routed(taskId) || this.#opening.has(taskId)) return;
    const { notify, changed } = this.#ports;
    const port = this.#ports.route();
    if (!port) return notify(t('ai.externalAgent.noGateway'), true);
    this.#opening.add(taskId);
    try {
      const { routeId, tools } = await port.open(taskId);
      // `dispose` may have run while `open` was pending. It couldn't find this route in the map,
      // so the route is closed here.
      if (this.#disposed) return void port.close(routeId).catch(() => undefined);
      const route = { routeId, revision: 0, seq: 0 };
      this.#routes.set(taskId, route);
      changed();
      notify(t('ai.externalAgent.opened', { tools: tools.join(', ') }));
      // Not awaited, so `connect` settles once the route is open instead of lasting as long as the
      // route.
      void this.#follow(port, taskId, route);
    } catch (error) {
      const code = routeFailureCode(error);
      // A declined opening ends without a notice. A code that has no sentence of its own gets the
      // general one.
      if (code !== 'route_declined') notify(t(sentenceOf(code) ?? 'ai.externalAgent.failed', { code }), true);
    } finally {
      this.#opening.delete(taskId);
    }
  }

  /**
   * Swallows a failed closing. The record stays in the map until `#follow` learns of the end, so
   * `routed` can still be true when this settles.
   */
  async disconnect(taskId: string): Promise<void> {
    const route = this.#routes.get(taskId);
    if (route)
      await this.#ports
        .route()
        ?.close(route.routeId)
        .catch(() => undefined);
  }

  dispose(): void {
    this.#disposed = true;
    // `disconnect` looks up the record and calls the port before its first await, so the map can
    // be cleared right after.
    for (const taskId of this.#routes.keys()) void this.disconnect(taskId);
    this.#routes.clear();
  }

  async #follow(port: ExternalRoutePort, taskId: string, route: Route): Promise<void> {
    const { notify, changed, preview } = this.#ports;
    let reason = 'closed';
    try {
      while (!this.#disposed) {
        const view = await port.next(route.routeId, route.revision, EXTERNAL_ROUTE_WAIT_MS);
        if (!view || view.state === 'closed') {
          // `||` lets an empty reason fall back to `closed` too, which has no entry in `SENTENCES`
          // and so gives the general closing sentence.
          reason = view?.reason || reason;
          break;
        }
        route.revision = view.revision;
        const { preview: shown } = view;
        if (!shown || shown.seq <= route.seq) continue;
        // Set before the preview runs, so one that fails isn't tried again when a later view
        // repeats it.
        route.seq = shown.seq;
        // Not awaited, so a preview that stays open doesn't hold up the next question to the host.
        // `Promise.try` turns an error thrown at once into a rejection, so it becomes a notice and
        // doesn't end the route.
        void Promise.try(() => preview(taskId, shown.result)).catch((error: unknown) =>
          notify(plainAssistantFailure(routeFailureCode(error)), true),
        );
      }
    } catch (error) {
      reason = routeFailureCode(error);
    }
    // Removes only the record that this loop follows; the map may have been cleared by `dispose`
    // in the meantime.
    if (this.#routes.get(taskId) === route) this.#routes.delete(taskId);
    if (this.#disposed) return;
    changed();
    notify(t(sentenceOf(reason) ?? 'ai.externalAgent.closed'));
  }
}

export interface IdeExternalAgentPorts extends Omit<ExternalAgentRoutePorts, 'preview'> {
  origin(taskId: string): IdeRuntimeOrigin | null;
  resolvePath(projectId: string, relative: string): { readonly filePath: string } | null;
  readonly review: { review(edit: unknown, options: ReviewOptions): Promise<ReviewOutcome> };
}

export function createIdeExternalAgentRoutes(ports: IdeExternalAgentPorts): ExternalAgentRoutes {
  return new ExternalAgentRoutes({
    // Called through `ports`, because the class takes `notify`, `changed` and `preview` off their
    // object and calls them bare, which would lose `this`.
    route: () => ports.route(),
    notify: (...given) => ports.notify(...given),
    changed: () => ports.changed(),
    async preview(taskId, result) {
      // Asked anew for each preview, as the task's origin may have gone stale since the route was
      // opened. The error thrown here reaches the person through the `catch` in `#follow`.
      const origin = ports.origin(taskId);
      if (!origin) throw new Error('ide_refactoring_source_stale');
      const computed = isIdeRefactoringResult(result) ? result : undefined;
      const review = new IdeRefactoringReview({
        review: ports.review,
        resolvePath(relative) {
          const resolved = ports.resolvePath(origin.projectId, relative);
          if (!resolved) throw new Error('ide_action_path_invalid');
          return resolved.filePath;
        },
        revision: () => computed?.plan.revision ?? '',
        unverified: t('ai.externalAgent.unverified'),
        // Only the agent can compute another selection.
        async compute(_plan, selected) {
          // Compares as JSON text, so order counts: steps `a, b` against `b, a` are refused.
          if (JSON.stringify(selected) === JSON.stringify(computed?.selectedSteps)) return computed;
          throw new Error('ide_refactoring_recompute_unavailable');
        },
        recomputeRemaining: () => ports.notify(t('ai.externalAgent.unverified')),
      });
      await review.open(result);
    },
  });
}
