/*
 * Keeps a registry of live control sessions and routes to them what the windows send back. A
 * session stays registered until the lifetime signal it was created with aborts. Answers and
 * document closings are offered to each registered session, which decides for itself whether it is
 * meant. The document delegation of a page looks in the same registry for the session of a
 * principal.
 */
import type {
  PluginServiceControlIdentity,
  PluginServiceControlResponse,
} from '#contracts/plugin-api/services/control.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import type { PluginServiceControls } from '../plugin-services/contract.ts';
import { PluginServiceControlSession, type ControlSessionPorts } from './control-session.ts';
import { createPluginServiceDocumentDelegation } from './document-delegation.ts';

export interface PluginServiceControlComposition extends PluginServiceControls {
  createSession(session: Omit<ControlSessionPorts, 'clock' | 'send'>): PluginServiceControlSession;
  /** What a window sent. An answer that nobody waits for is dropped. */
  answer(page: Page, response: PluginServiceControlResponse): void;
  documentClosed(page: Page, document: PluginServiceControlIdentity): void;
}

/** The host's way into its windows for services. */
export function createPluginServiceControlComposition({
  clock,
  send,
}: Pick<ControlSessionPorts, 'clock' | 'send'>): PluginServiceControlComposition {
  const sessions = new Map<PluginServiceControlSession, Omit<ControlSessionPorts, 'clock' | 'send'>>();
  const adapters = new WeakMap<Page, ServiceRefChildPort>();
  return {
    createSession(ports) {
      const session = new PluginServiceControlSession({ ...ports, clock, send });
      const { signal } = ports.lifetime;
      sessions.set(session, ports);
      const end = (): void => void sessions.delete(session);
      // A signal that has already aborted fires no further event, so waiting for one would leave
      // the session registered for good.
      if (signal.aborted) end();
      else signal.addEventListener('abort', end, { once: true });
      return session;
    },
    answer(page, response) {
      for (const session of sessions.keys()) session.answer(page, response);
    },
    documentClosed(page, document) {
      for (const session of sessions.keys()) session.documentClosed(page, document);
    },
    refs(page, native) {
      const documentsOf = (principal: string) =>
        sessions.entries().find(([, ports]) => ports.page === page && ports.owner.principal === principal)?.[0]
          .documents;
      // The first adapter of a page is kept, so a later call gets it back and its own `native`
      // goes unused. The weak map lets it go together with the page.
      const adapter = adapters.get(page) ?? createPluginServiceDocumentDelegation(page, native, documentsOf);
      adapters.set(page, adapter);
      return adapter;
    },
  };
}
