import type { AgentTaskShareRequest } from '#contracts/plugin-api/agents/tasks/consent.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';

type ConsentApi = Pick<
  HostApi,
  | 'pluginAgentTaskConsent'
  | 'pluginAgentTaskAccessReview'
  | 'pluginAgentTaskShareReview'
  | 'onAgentTaskConsentChanged'
  | 'onPluginsChanged'
>;

export type AgentTaskConsentPort = ReturnType<typeof agentTaskConsentPort>;

/** What the person allows one running plugin to do with agent tasks. The host asks them, and keeps the answer. */
export function agentTaskConsentPort(api: ConsentApi, principal: PluginPrincipal, installationId: string) {
  return {
    read: () => api.pluginAgentTaskConsent(principal),
    review: () => api.pluginAgentTaskAccessReview(principal),
    reviewShare: (request: AgentTaskShareRequest) => api.pluginAgentTaskShareReview(principal, request),
    /** Also for every change of the plugins' packages, which may have changed what the consent was given for. */
    onChanged(listener: () => void): Subscription {
      const ends = [
        api.onAgentTaskConsentChanged((change) => {
          if (change.installationId === installationId) listener();
        }),
        api.onPluginsChanged(listener),
      ];
      return { dispose: () => ends.forEach((end) => end()) };
    },
  };
}
