/*
 * Gives each data plane session its own subscriptions, while one set of sources serves them all:
 * requests go to the page as events, and the page's packets come back over a channel to be
 * delivered. A session's subscriptions stay in a shared map from joining to disposal, which is how
 * a change of folders reaches them.
 */
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginSubscriptionSourceChannels } from '#contracts/shared/channels/plugins/services.ts';
import { isPluginWorkerSubscriptionControl } from '#contracts/plugin-api/workers/subscriptions.ts';
import { realPathOrParent } from '../../../platform/paths/real-path.ts';
import type { PluginDataPlane } from '../../../plugin-host/runtime/broker/data-plane.ts';
import { capturePluginSubscriptionLocation } from '../../../plugin-host/services/subscriptions/location.ts';
import { PluginSubscriptionSources } from '../../../plugin-host/services/subscriptions/sources.ts';
import { PluginMainSubscriptions } from '../../../plugin-host/services/subscriptions/subscriptions.ts';
import type { HostFeature } from '../../feature.ts';
import { reportSubscriptionFailure } from '../../plugin-ports.ts';
import type { PluginResources } from '../compose-resources.ts';
import type { PluginHostServices } from '../feature.ts';

/** Plugins hear of changed files, saves, themes and folders. */
export function composeSubscriptions(
  host: PluginHostServices,
  dataPlane: PluginDataPlane,
  { pluginRoots: roots }: PluginResources,
): HostFeature {
  const { channels, contexts, access } = host;
  // The value runs an effect inside the session that owns the key. syncRoots is called from
  // outside any session and has to enter each one before it reconciles.
  const live = new Map<PluginMainSubscriptions, (effect: () => void) => void>();
  const sources = new PluginSubscriptionSources((page, request) =>
    sendEvent(page, pluginSubscriptionSourceChannels.onPluginSubscriptionSource, request),
  );
  const reportFailure = (error: unknown): void => reportSubscriptionFailure(host, error);
  channels.on(pluginSubscriptionSourceChannels.pluginSubscriptionSourceEvent, ({ page }, packet) =>
    sources.deliver(page, packet),
  );

  dataPlane.join((session) => {
    // One signal covers the actor and the subscriptions, so a single abort in dispose ends the
    // work of both.
    const ending = new AbortController();
    const { signal } = ending;
    const actor = session.actor({ signal });
    const subscriptions = new PluginMainSubscriptions({
      signal,
      assertCurrent: () => session.assertCurrent(),
      projectIdentity: () => contexts.projectKey(session.page),
      admitLocation: async (filter) => capturePluginSubscriptionLocation(actor, roots, access, filter),
      // The permission is fetched once per reader and then applied to many targets. Links are
      // resolved before the check: if /a is readable and /a/x links to /b/y, it is /b/y that must
      // be allowed. Null stands for a target that may not be read.
      reader() {
        const isReadable = access.allowing('read', session.pluginId);
        return (target) => {
          const realPath = realPathOrParent(target);
          return isReadable(realPath) ? realPath : null;
        };
      },
      subscribe: (kind, onEvent, revision) => sources.open(session, kind, onEvent, revision),
      post: (message) => session.post(message),
      reportFailure,
    });
    live.set(subscriptions, (effect) => session.run(effect));
    return {
      acceptClient(message) {
        // False leaves the message unclaimed, which includes controls of kind editorDoc. True
        // means only that accepting has begun, not that it succeeded.
        if (!isPluginWorkerSubscriptionControl(message) || message.kind === 'editorDoc') return false;
        // What fails has been reported, unless the session has ended.
        subscriptions.accept(message).catch(() => undefined);
        return true;
      },
      trace: () => ({ subscriptions: subscriptions.inspection() }),
      dispose() {
        // Taken out of the map before the abort, so that syncRoots no longer reconciles
        // subscriptions that are ending.
        live.delete(subscriptions);
        ending.abort();
      },
    };
  });

  return {
    project: {
      syncRoots() {
        for (const [subscriptions, run] of live) run(() => subscriptions.reconcile());
      },
    },
  };
}
