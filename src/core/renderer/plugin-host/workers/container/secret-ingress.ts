/** A session's road for secret drafts to the host, and for what the host's transactions did to drafts and settings. */
import type { PluginSecretDraftIngress } from '#contracts/plugin-api/secrets/drafts.ts';
import {
  isPluginStorageSettingsProjection,
  type PluginSecretDraftProjection,
  type PluginStorageSettingsProjection,
} from '#contracts/plugin-api/secrets/projections.ts';
import type { PluginSecretDraftStore } from '../secret-drafts/store.ts';

type Subscribe<Projection> = (listener: (projection: Projection) => void) => () => void;
type PluginConfig = Readonly<Record<string, unknown>>;

export interface PluginSessionIdentity {
  readonly sessionId: string;
  readonly generation: string;
}

/**
 * A host may lack each of these members. Without the first, `sync` throws; without a subscription,
 * its listener is simply never called.
 */
export interface PluginSecretIngressApi {
  pluginSecretDraftIngress?(principal: string, generation: string, update: PluginSecretDraftIngress): Promise<unknown>;
  readonly onPluginSecretDraftState?: Subscribe<PluginSecretDraftProjection>;
  readonly onPluginStorageSettings?: Subscribe<PluginStorageSettingsProjection>;
}

export interface PluginSecretIngressPorts {
  readonly pluginId: string;
  readonly principal: string;
  api(): PluginSecretIngressApi;
  /** Null unless the session is open. */
  session(): PluginSessionIdentity | null;
  beforeDispatch(gate: () => Promise<unknown>): void;
}

export class PluginContainerSecretIngress {
  readonly #ports: PluginSecretIngressPorts;
  readonly #subscriptions = new Set<() => void>();
  #closed = false;

  constructor(ports: PluginSecretIngressPorts) {
    this.#ports = ports;
  }

  /**
   * Sends one update under the open session's generation. It rejects when no session is open,
   * after `close`, and when the host has no ingress.
   */
  async sync(update: PluginSecretDraftIngress): Promise<void> {
    const session = this.#session();
    const api = this.#ports.api();
    if (!session || !api.pluginSecretDraftIngress) throw new Error('The plugin secret ingress is unavailable');
    await api.pluginSecretDraftIngress(this.#ports.principal, session.generation, update);
    // The session may have ended or been replaced during the await. The comparison is by object,
    // so `session()` has to answer the same object for as long as one session lives.
    if (this.#session() !== session) throw new Error('The plugin secret ingress generation ended');
  }

  onState(listener: (projection: PluginSecretDraftProjection) => void): () => void {
    return this.#subscribe(this.#ports.api().onPluginSecretDraftState, listener);
  }

  onSettings(listener: (projection: PluginStorageSettingsProjection) => void): () => void {
    return this.#subscribe(this.#ports.api().onPluginStorageSettings, (projection) => {
      if (isPluginStorageSettingsProjection(projection)) listener(projection);
    });
  }

  beforeDispatch(gate: () => Promise<unknown>): void {
    this.#ports.beforeDispatch(gate);
  }

  /**
   * The flag is set first, so a projection that arrives during the loop finds no session. Each
   * call removes itself from the set being walked, which a Set's iteration allows.
   */
  close(): void {
    this.#closed = true;
    for (const unsubscribe of this.#subscriptions) unsubscribe();
  }

  #session(): PluginSessionIdentity | null {
    return this.#closed ? null : this.#ports.session();
  }

  /**
   * Passes a projection on only if its plugin and generation are those of the session open at that
   * moment. A listener may therefore subscribe before the session opens; what comes until then is
   * dropped.
   */
  #subscribe<Projection extends { readonly pluginId: string; readonly generation: string }>(
    subscribe: Subscribe<Projection> | undefined,
    listener: (projection: Projection) => void,
  ): () => void {
    if (this.#closed || !subscribe) return () => {};
    const stop = subscribe((projection) => {
      const session = this.#session();
      const isOwn = projection.pluginId === this.#ports.pluginId && projection.generation === session?.generation;
      // The check of `session` matters: without a session, a projection that lacks a generation
      // would match, as both sides are undefined.
      if (session && isOwn) listener(projection);
    });
    // `delete` answers true just once, so `stop` runs once even if both the caller and `close` get
    // here.
    const unsubscribe = (): void => {
      if (this.#subscriptions.delete(unsubscribe)) stop();
    };
    this.#subscriptions.add(unsubscribe);
    return unsubscribe;
  }
}

/**
 * One list for both the type and the check at run time, so the two can't drift apart.
 */
const BINDING_OPERATIONS = ['setMainIngress', 'flushMainIngress', 'applyMainState', 'disposeMainIngress'] as const;
export type PluginMirroredDrafts = Pick<PluginSecretDraftStore, (typeof BINDING_OPERATIONS)[number]>;

export interface PluginIngressSettings {
  current(): PluginConfig | null | undefined;
  adopt(settings: PluginConfig): void;
  changed(key: string, value: unknown): void;
}

/** From here on, a command or view event reaches the plugin only when the host has its drafts. Answers the undoing. */
export function bindPluginSecretDraftIngress(
  drafts: PluginMirroredDrafts | undefined,
  ingress: PluginContainerSecretIngress | undefined,
  settings: PluginIngressSettings,
): () => void {
  if (!ingress) return () => {};
  // Checked before the first subscription, so a refused store leaves no listener behind.
  if (drafts && !BINDING_OPERATIONS.every((operation) => typeof drafts[operation] === 'function')) {
    throw new Error('invalid_secret_draft_ref: the host field owner has no MAIN ingress');
  }
  const stopSettings = ingress.onSettings((projection) => {
    // Copied before `adopt`, which may change what `current()` answers. Going from {a: 1, b: 2} to
    // {a: 1, b: 3} calls `changed('b', 3)` alone. Values are compared as JSON, so a nested object
    // whose keys changed order counts as changed.
    const before = new Map(Object.entries(settings.current() ?? {}));
    settings.adopt(projection.settings);
    for (const [key, value] of Object.entries(projection.settings)) {
      if (JSON.stringify(value) !== JSON.stringify(before.get(key))) settings.changed(key, value);
    }
  });
  // A plugin without drafts still follows its settings, and no gate is set for it.
  if (!drafts) return stopSettings;
  // The store gets its road to the host before the gate can ask it to flush.
  drafts.setMainIngress((update) => ingress.sync(update));
  // A flush that answers null or undefined becomes a rejection, so the gate fails instead of
  // passing a command on without its drafts.
  ingress.beforeDispatch(() => drafts.flushMainIngress() ?? Promise.reject(new Error('invalid_secret_draft_ref')));
  const stopStates = ingress.onState((projection) => drafts.applyMainState(projection));
  // The listeners go first: no projection may reach a store whose ingress is already disposed.
  return () => {
    stopStates();
    stopSettings();
    drafts.disposeMainIngress();
  };
}

/** The members of a plugin's runtime request that follow its session. */
export interface PluginRuntimeProjectionRequest {
  readonly entry: { readonly id: string };
  readonly host: { getPluginConfig(id: string): PluginConfig | null | undefined };
  readonly views?: { adoptPluginConfig?(settings: PluginConfig): void } | undefined;
  readonly secretDrafts?: PluginMirroredDrafts | undefined;
  onSettingChanged?(key: string, value: unknown): void;
  onTerminated?(error: Error | undefined): void;
}

/** Answers the `onTerminated` for the plugin's runtime. */
export function bindPluginRuntimeProjection(
  request: PluginRuntimeProjectionRequest,
  ingress: PluginContainerSecretIngress | undefined,
): (error: Error | undefined) => void {
  // The members of the request are looked up at each event, and a missing optional one is passed
  // over.
  const unbind = bindPluginSecretDraftIngress(request.secretDrafts, ingress, {
    current: () => request.host.getPluginConfig(request.entry.id),
    adopt: (settings) => request.views?.adoptPluginConfig?.(settings),
    changed: (key, value) => request.onSettingChanged?.(key, value),
  });
  // Unbinds before it tells of the end, so the receiver of `onTerminated` gets no settings or
  // drafts afterwards.
  return (error) => {
    unbind();
    request.onTerminated?.(error);
  };
}
