/** The tunnels of all windows. A window names each by the handle that it has given the plugin for it. */
import { isPluginTunnelRequest } from '#contracts/plugin-api/tunnels/request.ts';
import type { PluginTunnelSnapshot } from '#contracts/plugin-api/tunnels/snapshot.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginTunnelChannels as rows } from '#contracts/shared/channels/plugins/tunnels.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginConsentJournal } from '../../plugin-host/permissions/consent/journal.ts';
import { WHOLE_SCOPE_KEY } from '../../plugin-host/permissions/consent/scopes.ts';
import type { StartDelegatedTunnel } from '../../plugin-host/services/plugin-services/calls/delegated-tunnels.ts';
import { createTunnelEffects, type TunnelEffectPorts } from '../../plugin-host/tunnels/broker-ports.ts';
import { PluginTunnelBroker, type StartedTunnel, type TunnelRef } from '../../plugin-host/tunnels/broker.ts';
import { TunnelError } from '../../plugin-host/tunnels/errors.ts';
import { sameTunnelOwner, type TunnelSubject } from '../../plugin-host/tunnels/subjects.ts';
import type { PluginRootServices } from './services/service-root.ts';

/**
 * `pageOf` is left out because `registerTunnelIpc` answers it from the pages that it has seen.
 */
export interface TunnelChannelPorts extends Omit<TunnelEffectPorts, 'pageOf'> {
  readonly consent: Pick<PluginConsentJournal, 'registerDerived'>;
  /** Throws for a principal that the window doesn't hold, or whose plugin may open no tunnels. */
  readonly authorize: (page: Page, principal: PluginPrincipal) => string;
  /** The same for what only watches or ends a tunnel. */
  readonly resolvePlugin: (page: Page, principal: PluginPrincipal) => string;
  readonly reportClosureUnknown: (packageId: string, operationId: string, stopAgain: () => Promise<boolean>) => void;
  /** Passes a start on to the call that pays for it, which comes back by `startDelegated`. */
  readonly startService: PluginRootServices['startTunnel'];
}

/**
 * The host's side of the tunnels: windows come in through the channels, while these methods serve
 * delegated starts and the end of pages and plugins.
 */
export interface PluginTunnels {
  readonly startDelegated: StartDelegatedTunnel;
  /** The page has gone, or got a new document. */
  releaseWindow(page: Page): Promise<void>;
  /** The plugin has ended in the window, as a provider and as a consumer. */
  revokePlugin(page: Page, pluginId: string): Promise<void>;
  dispose(): Promise<void>;
}

/**
 * Exists from before the start until the window closes the tunnel, the start fails or the owner is
 * revoked.
 */
interface HeldTunnel {
  readonly subject: TunnelSubject;
  /** Aborts when the window gives the tunnel up before it stands. */
  readonly abandoned: AbortController;
  /**
   * Null while the start is still running; `heldBy` refuses the handle for that long.
   */
  tunnel: TunnelRef | null;
}

export function registerTunnelIpc(channels: ChannelRegistrar, ports: TunnelChannelPorts): PluginTunnels {
  const { plugins } = ports;
  // The broker knows windows only by id, so the pages are kept here for its effects and for
  // `isOwnerCurrent`.
  const senders = new Map<number, Page>();
  // One object for each distinct subject, under its JSON text. Insertion order counts:
  // `startDelegated` takes the latest match.
  const subjects = new Map<string, TunnelSubject>();
  // Keyed by principal and by the handle that the window chose.
  const held = new Map<string, HeldTunnel>();
  // Keyed by the broker's own handle, unlike `held`. Each value takes back the consent
  // registrations of that tunnel.
  const consents = new Map<string, () => void>();
  const broker = new PluginTunnelBroker({
    ...createTunnelEffects({ ...ports, pageOf: (windowId) => senders.get(windowId) }),
    // Any doubt means no: a missing page, a destroyed one, a refused principal or one that now
    // stands for another package.
    isOwnerCurrent({ windowId, principalId, packageId }) {
      const page = senders.get(windowId);
      try {
        return page?.destroyed === false && ports.authorize(page, principalId) === packageId;
      } catch {
        return false;
      }
    },
    onClosureUnknown: ({ packageId }, { operationId }, stopAgain) =>
      ports.reportClosureUnknown(packageId, operationId, stopAgain),
  });

  // Digest, installation and generation are part of the subject, so a plugin that was updated or
  // installed again counts as a different one. A package without a digest can't own a tunnel. The
  // object is frozen because its JSON text serves as a key.
  function principalSubject(page: Page, principal: PluginPrincipal, packageId: string): TunnelSubject {
    const packageDigest = plugins.packageDigest(packageId);
    if (packageDigest === null) throw new TunnelError('tunnel_owner_revoked');
    return Object.freeze({
      packageId,
      installationId: plugins.installationIdentity(packageId),
      packageDigest,
      generation: plugins.installGeneration(),
      windowId: page.id,
      principalId: principal,
    });
  }

  function subjectFor(page: Page, principal: PluginPrincipal, packageId: string): TunnelSubject {
    const subject = principalSubject(page, principal, packageId);
    // Must happen before the broker is asked to start, since it finds the page by way of
    // `senders`.
    senders.set(page.id, page);
    const key = JSON.stringify(subject);
    // Equal fields give the same text, as they are always written in the same order, so a repeated
    // call gets the first object back. If the generation goes from 3 to 4, the text differs and a
    // second subject joins the first.
    const known = subjects.get(key) ?? subject;
    subjects.set(key, known);
    return known;
  }

  // The separator keeps pairs apart: without it, 'ab' with 'c' and 'a' with 'bc' would both give
  // 'abc'.
  const keyOf = (principal: PluginPrincipal, handle: string): string => `${principal}\0${handle}`;

  // Asks for `resolvePlugin` and not `authorize`, so a plugin that may open no more tunnels can
  // still watch and stop those it has. An unknown handle and one still starting fail alike. The
  // copy spares callers a second check for null.
  function heldBy(page: Page, principal: PluginPrincipal, handle: string): HeldTunnel & { readonly tunnel: TunnelRef } {
    ports.resolvePlugin(page, principal);
    const entry = held.get(keyOf(principal, handle));
    if (!entry?.tunnel) throw new TunnelError('tunnel_ref_invalid');
    return { ...entry, tunnel: entry.tunnel };
  }

  // Forgets the entry after releasing it, so a second call for the same handle does nothing.
  function letGo(handle: string): void {
    consents.get(handle)?.();
    consents.delete(handle);
  }

  /** Withdrawing the permission of any of these plugins closes the tunnel. */
  function retainDerived(subject: TunnelSubject, { tunnel }: Pick<StartedTunnel, 'tunnel'>, consumerId?: string): void {
    // A delegated tunnel hangs on two installations, its owner's and its consumer's; a plain one
    // only on the first.
    const installations = [subject.installationId];
    if (consumerId !== undefined) installations.push(plugins.installationIdentity(consumerId));
    const close = async (): Promise<void> => {
      // Takes back all registrations first, including the other party's, so that none is left for
      // a tunnel that is going.
      letGo(tunnel.handle);
      // It may have been closed a moment ago.
      await broker.close(subject, tunnel).catch(() => undefined);
    };
    const registered = installations.map((installationId) =>
      ports.consent.registerDerived({
        installationId,
        capability: 'network-tunnel',
        scopeKey: WHOLE_SCOPE_KEY,
        resourceClass: 'tunnel',
        close,
      }),
    );
    // One entry releases every registration of the tunnel, so `letGo` needn't know how many there
    // were.
    consents.set(tunnel.handle, () => registered.forEach((release) => release()));
  }

  // Does nothing for a tunnel that doesn't stand yet; `open` sees to that one when its start
  // returns. A failing close is ignored, as the tunnel may already be gone.
  async function closeTunnel({ subject, tunnel }: HeldTunnel): Promise<void> {
    if (!tunnel) return;
    letGo(tunnel.handle);
    await broker.close(subject, tunnel).catch(() => undefined);
  }

  // The common path of all three ways to start: authorize, reserve the handle, start, then answer
  // with a snapshot. Only the `start` callback differs.
  async function open(
    page: Page,
    principal: PluginPrincipal,
    handle: string,
    start: (subject: TunnelSubject, abandoned: AbortSignal) => Promise<Pick<StartedTunnel, 'tunnel'>>,
  ): Promise<PluginTunnelSnapshot> {
    const subject = subjectFor(page, principal, ports.authorize(page, principal));
    const key = keyOf(principal, handle);
    if (held.has(key)) throw new TunnelError('tunnel_ref_invalid');
    const entry: HeldTunnel = { subject, abandoned: new AbortController(), tunnel: null };
    // Reserved before the first await, so a second start under the same handle is refused and a
    // close that comes in meanwhile finds the entry.
    held.set(key, entry);
    try {
      const { tunnel } = await start(subject, entry.abandoned.signal);
      // Stored before the abort is checked, because `closeTunnel` needs it. If the window closed
      // the handle during the start, that close found null and left the tunnel standing, so it's
      // closed here and the start fails.
      entry.tunnel = tunnel;
      if (!entry.abandoned.signal.aborted) return broker.snapshot(subject, tunnel);
      await closeTunnel(entry);
      throw new TunnelError('tunnel_start_aborted');
    } catch (error) {
      // Frees the handle, so the window can try again with it.
      held.delete(key);
      throw error;
    }
  }

  // The two undefined arguments are the delegation and the service call, which a plugin's own
  // tunnel lacks. Consent is registered after the start, since it needs the broker's handle.
  channels.handle(rows.pluginTunnelStart, ({ page }, principal, handle, request) =>
    open(page, principal, handle, async (subject, abandoned) => {
      const started = await broker.start(subject, request, undefined, undefined, abandoned);
      retainDerived(subject, started);
      return started;
    }),
  );
  channels.handle(rows.pluginTunnelStartDelegated, ({ page }, principal, handle, request, call) =>
    open(page, principal, handle, async (subject, abandoned) => {
      const { service, contractDigest, operationId, selector } = call;
      // The consumer's package comes from its principal, resolved in the same page, and not from a
      // name in the request. The opener stays the owner of the tunnel.
      const packageId = ports.resolvePlugin(page, call.consumer);
      const delegation = { consumer: { packageId }, service, contractDigest, operationId, selector };
      const started = await broker.start(subject, request, delegation, undefined, abandoned);
      retainDerived(subject, started, packageId);
      return started;
    }),
  );
  // The start goes by way of the service call and returns through `startDelegated`, which
  // registers the consent. That's why `retainDerived` isn't called here; only the handle is kept,
  // so the window can use it like any other.
  channels.handle(rows.pluginTunnelStartService, ({ page }, principal, handle, request, ticket) =>
    open(page, principal, handle, async () => {
      const started = await ports.startService(page, principal, ticket, request);
      return { tunnel: { handle: started.handle, revision: 0 } };
    }),
  );
  channels.handle(rows.pluginTunnelSnapshot, ({ page }, principal, handle) => {
    const { subject, tunnel } = heldBy(page, principal, handle);
    return broker.snapshot(subject, tunnel);
  });
  channels.handle(rows.pluginTunnelWatch, ({ page, signal }, principal, handle, revision) => {
    const { subject, tunnel } = heldBy(page, principal, handle);
    return broker.watch(subject, tunnel, revision, signal);
  });
  channels.handle(rows.pluginTunnelStop, ({ page }, principal, handle) => {
    const { subject, tunnel } = heldBy(page, principal, handle);
    return broker.stop(subject, tunnel);
  });
  channels.handle(rows.pluginTunnelClose, async ({ page }, principal, handle) => {
    const key = keyOf(principal, handle);
    const entry = held.get(key);
    // An unknown handle or one of another window ends quietly. `heldBy` wouldn't do, as it throws
    // while a tunnel is still starting, and that is a case that has to be closable.
    if (entry?.subject.windowId !== page.id) return;
    held.delete(key);
    // The abort is for a start that is still running, where `closeTunnel` finds null and returns.
    // For a standing tunnel `closeTunnel` does the work.
    entry.abandoned.abort();
    await closeTunnel(entry);
  });
  channels.handle(rows.pluginTunnelEndpoint, ({ page }, principal, handle, consumerId) => {
    const { subject, tunnel } = heldBy(page, principal, handle);
    return broker.endpointFor(subject, tunnel, consumerId);
  });

  async function revoke(isMeant: (subject: TunnelSubject) => boolean): Promise<void> {
    const owners = new Map([...subjects].filter(([, subject]) => isMeant(subject)));
    // The subjects go before anything is awaited, so no delegated start can find them while the
    // broker is still closing.
    for (const key of owners.keys()) subjects.delete(key);
    for (const [key, entry] of held) {
      // Entries are matched by `sameTunnelOwner`, not by object identity. Deleting from a Map
      // during its own loop is fine in JavaScript: the remaining entries are still visited.
      if (![...owners.values()].some((owner) => sameTunnelOwner(owner, entry.subject))) continue;
      held.delete(key);
      // Only the consent is released here; the tunnels themselves are left to `broker.revoke`
      // below.
      if (entry.tunnel) letGo(entry.tunnel.handle);
    }
    await Promise.all([...owners.values()].map((subject) => broker.revoke(subject)));
  }

  return {
    async startDelegated(context, request) {
      const { provider, delegation, deadlineAt, signal } = context;
      // The provider's subject was recorded when its window called `open`, which a service start
      // does first. The last match is the one added most recently, so a subject from an earlier
      // generation doesn't win over a later one. Without any match, the start is denied.
      const subject = [...subjects.values()].findLast(({ principalId }) => principalId === provider.principal);
      if (!subject) throw new TunnelError('tunnel_principal_denied');
      // The request arrives untyped, so its shape is checked before the broker gets it.
      if (!isPluginTunnelRequest(request)) throw new TunnelError('tunnel_request_invalid');
      const packageId = delegation.consumer;
      const service = { deadlineAt, signal, assertCurrent: () => context.assertCurrent() };
      const started = await broker.start(subject, request, { ...delegation, consumer: { packageId } }, service);
      retainDerived(subject, started, packageId);
      const { tunnel } = started;
      return {
        handle: tunnel.handle,
        endpoint: async () => broker.endpointFor(subject, tunnel, packageId),
        // This tunnel has no entry of its own here, so one is made up for `closeTunnel`, which
        // never looks at the controller.
        close: () => closeTunnel({ subject, tunnel, abandoned: new AbortController() }),
      };
    },
    async releaseWindow(page) {
      await revoke(({ windowId }) => windowId === page.id);
      // A page that only got a new document keeps its place. A destroyed one is forgotten after
      // the revocation, since the broker's effects may still look it up until then.
      if (page.destroyed) senders.delete(page.id);
    },
    // The first part ends what the plugin opened in this window, the second what others opened
    // there on its behalf. Neither covers the other, as a delegated tunnel belongs to its
    // provider's subject.
    async revokePlugin(page, pluginId) {
      await Promise.all([
        revoke(({ windowId, packageId }) => windowId === page.id && packageId === pluginId),
        broker.revokeDelegatedTo(pluginId, page.id),
      ]);
    },
    dispose: () => revoke(() => true),
  };
}
