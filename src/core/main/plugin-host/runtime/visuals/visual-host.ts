/*
 * Opens, updates and closes the visuals that a plugin shows in a window, and runs one-off renders
 * whose bytes end up as a staged resource. Both paths read the declared contract, check the
 * request, fill its resource slots and confirm that the caller is still current before a surface
 * is made. Both then load the page through one isolation check, which compares process ids across
 * live sessions and renders. Sessions stay in a map until closed and renders in a set until they
 * finish, and ending a generation, a window or the whole host walks both.
 */
import { randomUUID } from 'node:crypto';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginVisualRenderVerdict } from '#contracts/plugin-api/media/visual-verdicts.ts';
import {
  pluginVisualModelStep,
  pluginVisualNodeIssue,
  type PluginVisualNodeProps,
} from '#contracts/plugin-api/views/visuals/model.ts';
import { VISUAL_BACKDROP_ARGUMENT } from '#contracts/plugin-api/views/visuals/port.ts';
import { PLUGIN_VISUAL_CODES } from '#contracts/plugin-api/views/visuals/refusals.ts';
import { pluginVisualRenderRequestIssue } from '#contracts/plugin-api/views/visuals/renders.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type {
  VisualModelAnswer,
  VisualOpenAnswer,
  VisualOpenRequest,
  VisualRefusal,
  VisualRenderAnswer,
  VisualRenderRequest,
} from '#contracts/shared/channels/plugins/visuals.ts';
import { type ChildView, type Rect, toServedUrl } from '#contracts/shared/shell/index.ts';
import type { VisualCaller, VisualHostPorts, VisualOwner } from './contract.ts';
import { RENDERS_PER_APP, RENDERS_PER_PLUGIN } from './limits.ts';
import { LiveVisual, type VisualModel } from './live-session.ts';
import { type DeclaredVisual, fillPluginVisualSlots, readPluginVisualContract } from './preparation.ts';
import { refused } from './refusal.ts';
import { collectRender } from './render-job.ts';
import { proved, stagePluginVisualRender } from './render-proof.ts';
import { pluginVisualOrigin, pluginVisualSlotEndpoint, PluginVisualSlotTable, type VisualSlotFill } from './serving.ts';
import {
  PluginVisualSessionPolicy,
  type VisualOrigins,
  visualPageSetup,
  type VisualSessionRecord,
} from './session-policy.ts';
import { VisualSurface } from './surface.ts';

/**
 * The identity that revoke and release match on. Session records and running renders both fit it,
 * so one predicate selects from either.
 */
type Holder = VisualOwner & { readonly generation: number };

/**
 * A running render as the rest of the host sees it: the surface supplies the process id for
 * isolation checks, and abort only signals. The render's own finally block does the cleanup.
 */
interface Render extends Holder {
  readonly surface: VisualSurface;
  abort(reason: string): void;
}

function originsOf(pluginId: string): VisualOrigins {
  return { assetOrigin: pluginVisualOrigin(pluginId), resourceEndpoint: pluginVisualSlotEndpoint(pluginId) };
}

/** Owns every visual of every plugin: those that windows show, and the hidden ones that render to a resource. */
export class PluginVisualHost {
  readonly slots = new PluginVisualSlotTable();
  readonly #ports: VisualHostPorts;
  readonly #policy = new PluginVisualSessionPolicy(randomUUID);
  readonly #sessions = new Map<string, LiveVisual>();
  readonly #renders = new Set<Render>();

  constructor(ports: VisualHostPorts) {
    this.#ports = ports;
  }

  /**
   * Expected failures come back as refusals. A caller that stopped being current throws instead,
   * and so do unexpected errors.
   */
  async open(caller: VisualCaller, request: VisualOpenRequest): Promise<VisualOpenAnswer> {
    const { pluginId, windowId, generation } = caller;
    const { visualId } = membersOf(request.props);
    if (typeof visualId !== 'string') return refused(PLUGIN_VISUAL_CODES.nodeInvalid, 'visualId');
    const declared = await readPluginVisualContract(this.#ports, pluginId, visualId);
    if (!declared.ok) return declared;
    const { contract } = declared;
    // The first model is checked as a step from null, since no earlier revision exists. The cast
    // of the props below relies on both checks having passed.
    const issue = pluginVisualNodeIssue(contract, request.props) ?? pluginVisualModelStep(null, request.props);
    if (issue.code !== null) return refused(issue.code, issue.detail);
    const { model, modelRevision, resources, accessibleLabel } = request.props as PluginVisualNodeProps;
    const filled = await fillPluginVisualSlots(this.#ports, contract, caller, resources);
    if (!filled.ok) return filled;
    // The caller may have lost its standing during the two awaits above. Nothing has been
    // registered yet, so a throw here leaves no session behind.
    caller.assertCurrent();

    const identity = { pluginId, windowId, generation, visualId, viewId: request.viewId };
    // The policy produces the session record and calls back for the surface, because the surface
    // needs that record's id as its slot owner.
    const opened = this.#policy.open({ ...identity, ...originsOf(pluginId), modelRevision, contract }, (record) =>
      this.#createSurface(record, declared, accessibleLabel, request.backdrop),
    );
    if (!opened.ok) return opened;
    const { session: record, surface } = opened;
    const { sessionId } = record;
    const session = new LiveVisual(
      record,
      surface,
      { model, modelRevision },
      {
        policy: this.#policy,
        clock: this.#ports.clock,
        contract,
        resources: surface.bind(filled.fills, (url) => surface.page.servedUrl(url)),
        deliver: (event) => this.#ports.deliver(windowId, event),
        fail: (code) => this.#failSession(session, code),
      },
    );
    // Registered before the page loads, so that a revoke, release or dispose arriving during the
    // load finds the session and closes it.
    this.#sessions.set(sessionId, session);
    try {
      // Placed hidden: the page gets its bounds for loading but is not shown before it has passed
      // the isolation check.
      session.place(request.bounds, false);
      const refusal = await this.#loadIsolated(surface, windowId);
      // Loading is another await, so the caller is checked again. A throw goes to the catch below,
      // which closes the registered session.
      caller.assertCurrent();
      if (refusal) this.#close(session);
      else session.start();
      return refusal ?? { ok: true, sessionId };
    } catch (error) {
      this.#close(session);
      throw error;
    }
  }

  /**
   * A session that belongs to another window or plugin gives the same answer as one that does not
   * exist.
   */
  model(owner: VisualOwner, sessionId: string, next: VisualModel): VisualModelAnswer {
    return this.#owned(owner, sessionId)?.commit(next) ?? { ok: false, code: 'visual_session_unknown' };
  }

  bounds(owner: VisualOwner, sessionId: string, bounds: Rect, visible: boolean): void {
    this.#owned(owner, sessionId)?.place(bounds, visible);
  }

  focus(owner: VisualOwner, sessionId: string): void {
    this.#owned(owner, sessionId)?.focus();
  }

  close(owner: VisualOwner, sessionId: string): void {
    const session = this.#owned(owner, sessionId);
    if (session) this.#close(session);
  }

  async render(caller: VisualCaller, request: VisualRenderRequest): Promise<VisualRenderAnswer> {
    const { visualId, operationId, input, resources } = request;
    const declared = await readPluginVisualContract(this.#ports, caller.pluginId, visualId);
    if (!declared.ok) return declared;
    const issue = pluginVisualRenderRequestIssue(declared.contract, operationId, input, { resources });
    if (issue) return refused(issue.code, issue.detail);
    const refs = resources as Record<string, PluginRef> | undefined;
    const filled = await fillPluginVisualSlots(this.#ports, declared.contract, caller, refs);
    if (!filled.ok) return filled;
    caller.assertCurrent();
    // Counting happens after the last await, and the call below adds its render to the set before
    // its own first await. Two requests therefore cannot both take the last place.
    const own = [...this.#renders].filter(({ pluginId }) => pluginId === caller.pluginId).length;
    if (own >= RENDERS_PER_PLUGIN || this.#renders.size >= RENDERS_PER_APP) {
      return refused('visual_render_busy', `${this.#renders.size} render(s) are running`);
    }
    return this.#runRender(caller, declared, request, filled.fills);
  }

  /** Without a generation, those of every one. No window is told: the plugin's views go too. */
  revoke(pluginId: string, generation?: number): void {
    // Without a generation, each holder's generation is compared with itself, so the second
    // condition holds for every holder of that plugin.
    const isMeant = (each: Holder): boolean =>
      each.pluginId === pluginId && each.generation === (generation ?? each.generation);
    this.#end(isMeant, 'the package was revoked while it rendered');
  }

  /** Ends what a window holds, or one plugin in it. */
  release(windowId: string, pluginId?: string): void {
    const isMeant = (each: Holder): boolean =>
      each.windowId === windowId && each.pluginId === (pluginId ?? each.pluginId);
    this.#end(isMeant, 'its window let go of the plugin while it rendered');
  }

  dispose(): void {
    this.#end(() => true, 'the application ended while it rendered');
  }

  #end(isMeant: (holder: Holder) => boolean, reason: string): void {
    // Closing deletes from the map that is being walked, which Map iteration allows. Aborting
    // leaves the render set alone until the render itself unwinds.
    for (const session of this.#sessions.values()) if (isMeant(session.record)) this.#close(session);
    for (const render of this.#renders) if (isMeant(render)) render.abort(reason);
  }

  /**
   * Looks a session up by id and hands it out only if both window and plugin match, so an id alone
   * gives no access to another owner's visual.
   */
  #owned({ windowId, pluginId }: VisualOwner, sessionId: string): LiveVisual | undefined {
    const session = this.#sessions.get(sessionId);
    return session?.record.windowId === windowId && session.record.pluginId === pluginId ? session : undefined;
  }

  /**
   * Deleting first makes a repeated or nested close a no-op. The result tells whether this call
   * was the one that closed it.
   */
  #close(session: LiveVisual): boolean {
    if (!this.#sessions.delete(session.record.sessionId)) return false;
    session.dispose();
    this.#policy.close(session.record.sessionId);
    return true;
  }

  #failSession(session: LiveVisual, code: string): void {
    const { sessionId, viewId, windowId } = session.record;
    // Only the call that really closed the session reports the failure, so a session already
    // closed elsewhere sends no failed event.
    if (!this.#close(session)) return;
    this.#ports.deliver(
      windowId,
      Object.freeze({ sessionId, viewId, payload: { code }, actionSlots: [], status: 'failed' }),
    );
  }

  #createSurface(
    record: VisualSessionRecord,
    { manifest }: DeclaredVisual,
    label: string,
    backdrop: string | undefined,
  ): VisualSurface<ChildView> {
    const bridgeArguments = backdrop ? [VISUAL_BACKDROP_ARGUMENT + backdrop] : [];
    // Counts approved top-level loads of this view. The first request for the document URL makes
    // it 1 and passes, a second makes it 2 and is refused. Subframes and other URLs stop at the
    // earlier conditions and are not counted.
    let documents = 0;
    return new VisualSurface(this.#ports, this.slots, { ...record, owner: record.sessionId, manifest }, (session) => {
      const view = this.#ports.createView(record.windowId, {
        label,
        session,
        credentialless: true,
        preferences: { bridge: this.#ports.bridgeScript, bridgeArguments },
        // A second document, even the same one, would have no port.
        mayNavigate: (url, isTop) => isTop && url === record.documentUrl && ++documents === 1,
      });
      if (!view) throw new Error('its window is gone');
      return view;
    });
  }

  /** A page gets its port only once it is known to share its process with no window, visual or render. */
  async #loadIsolated(surface: VisualSurface, windowId: string): Promise<VisualRefusal | null> {
    // A failed lookup of the window's process id becomes null, which the check below treats as not
    // isolated. An unknown process thus refuses the page instead of letting it through.
    const [pid, windowPid] = await Promise.all([surface.load(), this.#ports.workbenchPid(windowId).catch(() => null)]);
    if (pid === null || surface.closed || surface.page.destroyed)
      return refused('visual_load_failed', 'the page did not load');
    // An opening session or a running render is already in these collections itself, so its own
    // surface is compared too.
    const others = [...this.#sessions.values(), ...this.#renders];
    // With the page in process 40, the window in 12 and another visual in 31, the page passes. If
    // that other visual were also in 40, it would be refused.
    const isIsolatedPid = windowPid !== null && windowPid !== pid && others.every((other) => other.surface.pid !== pid);
    if (!isIsolatedPid) return refused('visual_not_isolated', 'the page has no process of its own');
    // Recorded only after the comparison, or the page would match itself. No await lies between
    // the two, so when two loading pages share a process, the later one sees the earlier one's id
    // and is refused.
    surface.pid = pid;
    return null;
  }

  /**
   * Runs one hidden page from load to staged resource. Each long step is raced against, or handed,
   * the abort promise, so an abort ends the wait without the page's cooperation.
   */
  async #runRender(
    caller: VisualCaller,
    { manifest, contract }: DeclaredVisual,
    { operationId, input }: VisualRenderRequest,
    fills: readonly VisualSlotFill[],
  ): Promise<VisualRenderAnswer> {
    const { shell, clock, bridgeScript: bridge, stage } = this.#ports;
    const { pluginId, windowId, generation, installationId } = caller;
    // One id names the job in the page setup, in the request to the page and as owner of its
    // slots.
    const jobId = randomUUID();
    const page = visualPageSetup({ pluginId, generation, contract, ...originsOf(pluginId) }, jobId);
    const surface = new VisualSurface(
      this.#ports,
      this.slots,
      { ...page, pluginId, windowId, owner: jobId, manifest },
      (session) => shell.createPage({ session, preferences: { bridge } }),
    );
    // Aborting resolves with a refusal and never rejects, so an unused promise raises no unhandled
    // rejection. The first reason wins, as later calls to resolve have no effect.
    const aborted = Promise.withResolvers<VisualRefusal>();
    const abort = (reason: string): void => aborted.resolve(refused('visual_render_aborted', reason));
    const render = { pluginId, windowId, generation, surface, abort };
    this.#renders.add(render);
    try {
      const resources = surface.bind(fills, toServedUrl);
      const refusal = await Promise.race([aborted.promise, this.#loadIsolated(surface, windowId)]);
      if (refusal) return refusal;
      const { output } = contract.render[operationId]!;
      // Taken after the load, so the elapsed time given to the verdict covers the job but not the
      // page's start.
      const started = clock.now();
      const raw = await collectRender(
        surface,
        { jobId, operationId, input, resources },
        output,
        clock,
        aborted.promise,
      );
      // The bytes are in hand, so the page can go before they are judged and decoded. The finally
      // block closes the surface again, so close has to tolerate a second call. The render keeps
      // its place in the set until the proof is done.
      surface.close();
      if (!raw.ok) return raw;
      const elapsedMs = Math.round(clock.now() - started);
      const verdict = pluginVisualRenderVerdict(contract, operationId, raw.bytes, { elapsedMs });
      if (!verdict.ok) return verdict;
      const { mediaType, pixels } = verdict;
      const proving = proved({ decoder: this.#ports.decoder, contract, operationId }, mediaType, pixels, raw.bytes);
      const result = await Promise.race([aborted.promise, proving]);
      if (!result.ok) return result;
      // Nothing is awaited between this check and the staging, so no resource is staged for a
      // caller that went stale during the proof.
      caller.assertCurrent();
      const resource = stagePluginVisualRender(stage, windowId, installationId, result.bytes, mediaType);
      return { ok: true, resource, mediaType, bytes: result.bytes.length };
    } finally {
      this.#renders.delete(render);
      surface.close();
    }
  }
}
