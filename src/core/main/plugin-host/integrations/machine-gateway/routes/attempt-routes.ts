/** Ways of their own for outside agents that work on one task: to three tools of the window that opened each. */
import { randomUUID } from 'node:crypto';
import { ideToolInputSchema, ideToolWireName, type IdeToolName } from '#contracts/shared/ai-tasks/ide/tools.ts';
import type { GatewayItem, GatewayRouteView } from '#contracts/shared/channels/agents/gateway.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { AttemptIdentity, GatewayAttempts } from '../../../runtime/sidecars/gateway.ts';
import { codedError } from '../../../services/contract.ts';
import { gatewayCredentialTable } from '../credentials/credential-table.ts';
import { createGatewayToken } from '../credentials/token-record.ts';
import { gatewayFailure, jsonBytes, resultTooLarge } from '../failure.ts';
import type { ReportGateway } from '../launch/child-stop.ts';
import { ATTEMPT_ROUTE_LIMITS as LIMITS } from '../limits.ts';
import type { RelaySession, RelayTarget } from '../relay/contract.ts';
import { postJson } from '../relay/requests.ts';
import {
  classifyRelayEvent,
  connectMachineGatewayRelay,
  postRelayResult,
  publishRelayTools,
  type RelayEvent,
} from '../relay/stream.ts';
import { createRelaySession } from '../service/relays.ts';
import type { MachineGatewayService } from '../service/service.ts';
import { waitForChange } from '../service/windows.ts';
import { routedRefactoringPreview } from './preview.ts';

/**
 * The keys are the whole list of what a route offers. The published tools and the names that
 * `#call` accepts are both derived from it, so a key added here is at once shown to the agent and
 * let through.
 */
const DESCRIPTIONS = {
  'ide.symbols': 'Finds the symbols of a file of the open project.',
  'ide.references': 'Finds where the symbol at a position is used.',
  'ide.applyRefactoring': 'Works out a refactoring plan and shows it to the person, who decides about it.',
} as const satisfies Partial<Record<IdeToolName, string>>;
const TOOLS = Object.entries(DESCRIPTIONS).map(([tool, description]) => ({
  name: ideToolWireName(tool as IdeToolName),
  description,
  inputSchema: { ...ideToolInputSchema(tool) },
}));
/**
 * The person is asked about these names before a route opens, and `#call` refuses a call by any
 * other name.
 */
const WIRE: readonly string[] = TOOLS.map(({ name }) => name);
const PREVIEW_TOOL = ideToolWireName('ide.applyRefactoring');

type Reason = 'closed' | 'relay-lost' | 'shutdown' | 'attempt-ended';

/** Holds on to the attempt until it ends, or until it isn't needed any more. */
interface AttemptGrant extends AttemptIdentity {
  /**
   * `retire` calls this for a registered route, and `open` itself where it fails before there is
   * one.
   */
  release(): void;
}

interface AttemptRoute {
  readonly id: string;
  readonly sender: Page;
  readonly pluginId: string;
  readonly windowId: string;
  /**
   * Serves as both key and project of the relay session and as the project key of the route's
   * credentials. `#call` takes only calls that bear it.
   */
  readonly key: string;
  readonly admission: string;
  readonly grant: AttemptGrant;
  readonly session: RelaySession;
  /** Which tool each call is of. */
  readonly pending: Map<string, string>;
  /**
   * Emptied whenever `#changed` wakes them, so each waiter is woken once at most.
   */
  readonly waiters: Set<() => void>;
  calls: number;
  /**
   * Goes up by one with each answer and once at the end. `next` compares it with the number that
   * the window has seen last.
   */
  revision: number;
  closed: boolean;
  reason: Reason | null;
  preview: GatewayRouteView['preview'];
}

export interface RouteOpening {
  readonly sender: Page;
  readonly pluginId: string;
  readonly windowId: string;
  readonly admission: string;
}

export interface AttemptRoutePorts {
  readonly service: Pick<MachineGatewayService, 'deliverRouted' | 'relayClassification' | 'relayTarget'>;
  readonly attempts: Pick<GatewayAttempts, 'admitted' | 'own'>;
  readonly confirm: (sender: Page, facts: { readonly tools: readonly string[] }) => Promise<boolean>;
  /** Gives the person what they hand to the agent. */
  readonly hand: (access: { readonly endpoint: string; readonly token: string }) => Promise<void>;
  readonly report?: ReportGateway;
}

export class MachineGatewayAttemptRoutes {
  readonly #ports: AttemptRoutePorts;
  readonly #routes = new Map<string, AttemptRoute>();
  /** Ended ones, until their window has read why. */
  readonly #closedViews = new Map<string, AttemptRoute>();
  /**
   * Stops an `open` that is still waiting for the person when `dispose` runs, since no route of it
   * is in the map yet.
   */
  #disposed = false;

  constructor(ports: AttemptRoutePorts) {
    this.#ports = ports;
  }

  /** Rejects with a code that begins with "route_". */
  async open(opening: RouteOpening): Promise<{ readonly routeId: string; readonly tools: readonly string[] }> {
    let route: AttemptRoute | undefined;
    let hasEnded = false;
    // The attempt can end while the person is still deciding. There is no route to retire then, so
    // the callback leaves only the flag, which is checked before the route is registered.
    const grant = this.#grant(opening, () => {
      hasEnded = true;
      if (route) this.retire(route, 'attempt-ended');
    });
    if (!grant) throw codedError('route_attempt_unknown');
    try {
      if (this.#routes.size >= LIMITS.routes) throw codedError('route_capacity');
      if (!(await this.#ports.confirm(opening.sender, { tools: WIRE }))) throw codedError('route_declined');
      // Asked for after the person's decision, as the gateway may have started, stopped or changed
      // while they were thinking.
      const target = this.#ports.service.relayTarget();
      if (!target) throw codedError('route_gateway_unavailable');
      if (hasEnded || this.#disposed) throw codedError('route_attempt_unknown');
      route = this.#register(opening, grant, target);
    } catch (error) {
      // Without a route nothing else would let go of the attempt. From the registration on,
      // `retire` does it.
      grant.release();
      throw error;
    }
    try {
      const full = createGatewayToken();
      // The order matters: the gateway must know the token and have the tools before the person
      // gets the access, or the agent's first calls could come too early.
      await this.#replaceCredentials(route, full);
      await this.#connect(route);
      const { port, binding } = route.session.target;
      await this.#ports.hand({ endpoint: `http://127.0.0.1:${port}${binding.asset.endpointPath}`, token: full });
    } catch (error) {
      this.retire(route, 'relay-lost');
      // `retire` keeps a view of the ended route, but the window learns of this failure by the
      // rejection and never gets the id to read that view with.
      this.#closedViews.delete(route.id);
      throw Object.assign(codedError('route_gateway_unavailable'), { cause: error });
    }
    // The route can be retired while the access is being handed over. Its id is then no use to the
    // window.
    if (route.closed) throw codedError('route_attempt_unknown');
    return { routeId: route.id, tools: WIRE };
  }

  close(sender: Page, pluginId: string, routeId: string): boolean {
    const route = this.#routes.get(routeId);
    // An unknown route and one of another page or plugin get the same answer, so a caller can't
    // tell them apart.
    if (route?.sender !== sender || route.pluginId !== pluginId) return false;
    this.retire(route, 'closed');
    return true;
  }

  /** A closed route's view is answered once. */
  async next(
    sender: Page,
    pluginId: string,
    routeId: string,
    revision: number,
    waitMs: number,
  ): Promise<GatewayRouteView | null> {
    const route = this.#routes.get(routeId) ?? this.#closedViews.get(routeId);
    if (route?.sender !== sender || route.pluginId !== pluginId) return null;
    // Waits only if the window has already seen the present state. With the route at revision 3, a
    // caller that passes 3 waits, and one that passes 2 is answered at once. When the time runs
    // out, the unchanged view is returned.
    if (!route.closed && route.revision <= revision)
      await waitForChange(route.waiters, Math.min(waitMs, LIMITS.waitMs));
    if (route.closed) this.#closedViews.delete(routeId);
    // Read after the wait, so the view holds what woke it.
    const { closed, reason, calls, preview } = route;
    const state = closed ? 'closed' : 'open';
    return Object.freeze({ routeId, state, reason, revision: route.revision, calls, preview });
  }

  /** Null when the call is no route's. */
  result(windowId: string, id: string, response: unknown): Promise<boolean> | null {
    // Window and call must both match, so a window can't answer a call that was delivered to
    // another one.
    const route = [...this.#routes.values()].find((one) => one.windowId === windowId && one.pending.has(id));
    return route ? this.#answer(route, id, response) : null;
  }

  event(route: AttemptRoute, block: string): void {
    if (route.closed) return;
    const { target, calls } = route.session;
    try {
      // Throws once the gateway's package is no longer the one this route was bound to. The route
      // then ends, and the event isn't looked at.
      target.binding.assertCurrent();
    } catch {
      return this.retire(route, 'relay-lost');
    }
    const event = classifyRelayEvent(block, this.#ports.service.relayClassification(target));
    if (event?.event === 'call') return this.#call(route, event);
    // A cancellation goes on to the window only while its call is pending. One that comes after
    // the answer finds nothing to delete and stops here.
    if (!event || !route.pending.delete(event.id)) return;
    calls.delete(event.id);
    this.#deliver(route, { kind: 'cancel', id: event.id });
  }

  /**
   * Every end of a route comes through here, and only the first one counts. `closed` is set before
   * the rest, so a second call, such as `lost` after the stream is destroyed, returns at once and
   * the first reason stays.
   */
  retire(route: AttemptRoute, reason: Reason): void {
    if (route.closed) return;
    const { session, pending } = route;
    route.closed = true;
    route.reason = reason;
    route.grant.release();
    // The ids are needed for these cancellations, so the map is cleared only afterwards.
    for (const id of pending.keys()) this.#deliver(route, { kind: 'cancel', id });
    pending.clear();
    session.calls.clear();
    session.closed = true;
    session.open = false;
    session.request?.destroy();
    session.request = null;
    this.#routes.delete(route.id);
    this.#closedViews.set(route.id, route);
    // A map yields its keys in the order of insertion, so the oldest views go first. A window that
    // never asks again can't make the map grow without end.
    for (const oldest of this.#closedViews.keys()) {
      if (this.#closedViews.size <= 4 * LIMITS.routes) break;
      this.#closedViews.delete(oldest);
    }
    // Not awaited, because `retire` is synchronous and the window should hear of the end without
    // waiting for the gateway. A failure can therefore only be reported.
    this.#replaceCredentials(route).catch((error: unknown) =>
      this.#ports.report?.({
        code: 'machine_gateway_route_retire_failed',
        message: 'A route credential was not replaced',
        error,
      }),
    );
    this.#changed(route);
  }

  dispose(): void {
    // Set before the routes are retired, so an opening under way can't register one afterwards.
    this.#disposed = true;
    for (const route of this.#routes.values()) this.retire(route, 'shutdown');
  }

  #grant({ sender, pluginId, admission }: RouteOpening, end: () => void): AttemptGrant | null {
    const { attempts } = this.#ports;
    const attempt = attempts.admitted(sender, pluginId, admission);
    const release = attempt && attempts.own(sender, pluginId, attempt, end);
    // Null both when the admission isn't known and when the attempt can't be held any more.
    return release && { ...attempt, release };
  }

  #register(opening: RouteOpening, grant: AttemptGrant, target: RelayTarget): AttemptRoute {
    const key = randomUUID().replaceAll('-', '');
    const route: AttemptRoute = {
      ...opening,
      id: randomUUID(),
      key,
      grant,
      session: createRelaySession(key, key, target),
      pending: new Map(),
      waiters: new Set(),
      calls: 0,
      revision: 0,
      closed: false,
      reason: null,
      preview: null,
    };
    this.#routes.set(route.id, route);
    return route;
  }

  async #connect(route: AttemptRoute): Promise<void> {
    await connectMachineGatewayRelay(route.session, {
      event: (block) => this.event(route, block),
      lost: () => this.retire(route, 'relay-lost'),
      ready: () => undefined,
    });
    // No tool is listed as mutating, as `#call` itself refuses whatever comes with read access.
    const isPublished = await publishRelayTools(route.session, { tools: TOOLS, mutating: [], machine: [] });
    if (!isPublished) throw new Error('the gateway refused the tools of a route');
  }

  /** Without a token, only so that the former ones stop working. */
  async #replaceCredentials({ key, session }: AttemptRoute, full = createGatewayToken()): Promise<void> {
    const { port, token, binding } = session.target;
    const { routes, bounds } = binding.asset;
    // The table has a place for a read token too. The one made here is kept nowhere and handed to
    // nobody.
    const table = gatewayCredentialTable([{ projectKey: key, full, read: createGatewayToken() }]);
    const { status } = await postJson(port, routes.credentials, token, table, bounds.postMs, binding);
    if (status !== 200) throw new Error('the gateway refused the credential of a route');
  }

  #call(route: AttemptRoute, { id, fields }: RelayEvent): void {
    const { session, pending, windowId } = route;
    const name = String(fields['name']);
    const refuse = (code: string, message: string): void =>
      void postRelayResult(session, id, gatewayFailure(message, code));
    if (fields['projectKey'] !== route.key || fields['access'] === 'read' || !WIRE.includes(name)) {
      return refuse('route_tool_refused', 'This route carries only its three IDE tools');
    }
    if (pending.size >= LIMITS.calls) return refuse('route_busy', 'Too many pending route calls');
    // Noted before the delivery, so that `result` finds the call however soon the answer comes. If
    // the window doesn't take it, both entries are removed again below.
    pending.set(id, name);
    session.calls.set(id, windowId);
    const argsJson = JSON.stringify(fields['args'] ?? {});
    const call = {
      kind: 'call',
      id,
      name,
      argsJson,
      access: 'full',
      projectKey: null,
      route: route.admission,
    } as const;
    if (this.#deliver(route, call)) return;
    pending.delete(id);
    session.calls.delete(id);
    refuse('route_window_unavailable', 'The Vorn window of this task does not serve the gateway now');
  }

  async #answer(route: AttemptRoute, id: string, response: unknown): Promise<boolean> {
    const { session, pending, grant } = route;
    const tool = pending.get(id);
    // Removed before anything is awaited: a second answer to the same call is no longer found by
    // `result`.
    pending.delete(id);
    session.calls.delete(id);
    route.calls += 1;
    // The agent gets a short refusal instead of an answer beyond the gateway's bound. The call
    // still counts, and the window is told false.
    if (jsonBytes(response) > session.target.binding.asset.bounds.resultBytes) {
      this.#changed(route);
      await postRelayResult(session, id, resultTooLarge());
      return false;
    }
    const result = tool === PREVIEW_TOOL ? routedRefactoringPreview(grant, response) : null;
    // The number lets the window tell a new preview from the last: the first has 1, the next 2. An
    // answer without a refactoring leaves the former preview in place.
    if (result) route.preview = { seq: (route.preview?.seq ?? 0) + 1, result };
    // The sending starts first but is awaited last, so the window's view changes without waiting
    // for the gateway.
    const posted = postRelayResult(session, id, response ?? null);
    this.#changed(route);
    return await posted;
  }

  #deliver({ windowId }: AttemptRoute, item: GatewayItem): boolean {
    return this.#ports.service.deliverRouted(windowId, item);
  }

  #changed(route: AttemptRoute): void {
    // Counted before the waiters wake, so each reads the new number and doesn't take the same
    // change for news again.
    route.revision += 1;
    for (const wake of route.waiters) wake();
    route.waiters.clear();
  }
}
