import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import {
  type DeriveChildRequest,
  forgetClosedServiceRefChild,
  type ServiceRefChildPort,
} from '#core/shared/plugin-api/services/holdings/children.ts';
import { assertPluginCallCurrent } from '../../runtime/broker/contract.ts';
import { codedError } from '../contract.ts';
import { DOCUMENT_CHILD_CAPACITY } from '../limits.ts';
import { assertTurn, type PluginServiceDocumentSession } from './document-session.ts';

export function documentCapacityReached(): Error {
  return codedError('service_ref_capacity_exceeded', 'Document control capacity reached');
}

function refused(message: string): Error {
  return pluginMainServiceRefused('service_scope_refused', message);
}

/** The children that the plugins of one window give each other. Every kind but a document is the native port's. */
export function createPluginServiceDocumentDelegation(
  sender: Page,
  native: ServiceRefChildPort,
  session: (principal: string) => PluginServiceDocumentSession | undefined,
): ServiceRefChildPort {
  const children = new Map<string, () => Promise<void>>();
  let pending = 0;

  async function deriveDocument(request: DeriveChildRequest): Promise<unknown> {
    if (children.size + pending >= DOCUMENT_CHILD_CAPACITY) throw documentCapacityReached();
    const [source, receiver] = [session(request.source), session(request.receiver)];
    const isShared =
      source?.sender === sender &&
      receiver?.sender === sender &&
      source.owner.ownerId === receiver.owner.ownerId &&
      source.owner.projectBinding === receiver.owner.projectBinding;
    if (!isShared) throw refused('The document receiver is outside this window/project');
    const assertCurrent = (): void => {
      assertPluginCallCurrent(source.owner);
      assertPluginCallCurrent(receiver.owner);
    };
    assertCurrent();
    const { sessionId, owner } = receiver;
    const { generation, pluginId } = owner;
    pending += 1;
    const derived = source.derive({ sessionId, generation, pluginId }, request).finally(() => (pending -= 1));
    const child = await derived;
    try {
      assertCurrent();
      assertTurn(request.turn);
      const key = keyOf(request.receiver, child.ref);
      if (children.has(key)) throw refused('The document child was replayed');
      const close = (): Promise<void> => {
        children.delete(key);
        return child.close();
      };
      const end = (): void => void close().catch(() => undefined);
      children.set(key, close);
      owner.signal.addEventListener('abort', end, { once: true });
      child.onClose(() => {
        if (children.get(key) === close) children.delete(key);
        owner.signal.removeEventListener('abort', end);
        forgetClosedServiceRefChild(child.ref);
      });
      return child.ref;
    } catch (error) {
      await child.close().catch(() => undefined);
      throw error;
    }
  }

  return {
    deriveChild: (request) => (request.kind === 'DocumentRef' ? deriveDocument(request) : native.deriveChild(request)),
    async closeChild(child) {
      if (child.kind !== 'DocumentRef') return native.closeChild(child);
      return children.get(keyOf(child.receiver, child.ref))?.();
    },
  };
}

function keyOf(receiver: string, { handle, revision }: DeriveChildRequest['ref']): string {
  return JSON.stringify([receiver, handle, revision]);
}
