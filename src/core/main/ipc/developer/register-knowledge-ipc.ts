import { knowledgeArgs } from '#contracts/plugin-api/services/knowledge/contracts.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { ideIntelligenceChannels } from '#contracts/shared/channels/agents/ide-intelligence.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { WindowWorkspaceContexts } from '../../workspace/contexts.ts';
import type { PageRoom } from '../../windows/page-room.ts';
import { type ApplicationServices, KnowledgeSessions } from './knowledge-sessions.ts';

export interface IdeKnowledgePorts {
  /** Answers the canonical form of a folder that the window has open, or throws. */
  readonly rootOf: (requested: string) => string;
  readonly contexts: Pick<WindowWorkspaceContexts, 'capture' | 'projectKey'>;
  readonly resourcesFor: (page: Page) => PageRoom;
  readonly services: () => ApplicationServices | null;
  readonly runtimeConsent: (root: string) => SettingsSnapshot['ai.runtimeContext'];
  /** Shows the person what would be sent, and answers whether it may be. */
  readonly previewRuntime: (page: Page, query: unknown, signal: AbortSignal) => Promise<boolean>;
}

/** Passes the window's questions on to the project's knowledge provider. */
export function registerIdeKnowledgeIpc(channels: ChannelRegistrar, ports: IdeKnowledgePorts): void {
  const { rootOf, contexts, resourcesFor, services, runtimeConsent, previewRuntime } = ports;
  const windows = new WeakMap<PageRoom, KnowledgeSessions>();
  function sessionsOf(room: PageRoom): KnowledgeSessions {
    const known = windows.get(room);
    if (known) return known;
    const sessions = new KnowledgeSessions(services);
    windows.set(room, sessions);
    room.scope.own(() => sessions.dispose());
    return sessions;
  }

  channels.handle(ideIntelligenceChannels.ideKnowledgePrepare, ({ page }, requested, service) => {
    const root = rootOf(requested);
    const room = resourcesFor(page);
    const frame = contexts.capture(page);
    return sessionsOf(room).prepare(root, service, {
      ownerId: frame.window.ownerId,
      projectBinding: contexts.projectKey(page),
      signal: room.signal,
      assertCurrent: () => frame.assertCurrent(),
    });
  });
  channels.handle(
    ideIntelligenceChannels.ideKnowledgeCall,
    async (call, requested, session, service, operation, args) => {
      const root = rootOf(requested);
      if (!knowledgeArgs(service, operation, args)) throw new Error('invalid_knowledge_request');
      // A symbol is named by its file alone. What a program did while it ran is the person's to give.
      if (service === 'knowledge') {
        const consent = runtimeConsent(root);
        if (consent === 'never') return null;
        if (consent === 'ask' && !(await previewRuntime(call.page, args[0], call.signal))) return null;
        call.assertCurrent();
      }
      return { value: await sessionsOf(resourcesFor(call.page)).call(root, session, service, operation, args) };
    },
  );
}
