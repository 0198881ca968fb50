/** Documents live in the window. One that a service hands to another plugin arrives there as a child of it. */
import { randomUUID } from 'node:crypto';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginServiceControlResponse } from '#contracts/plugin-api/services/control.ts';
import {
  PLUGIN_SERVICE_REF_REFUSALS as REFUSALS,
  type PluginServiceDocumentReceiver,
} from '#contracts/plugin-api/services/ref-delegation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { DerivationTurn, DeriveChildRequest } from '#core/shared/plugin-api/services/holdings/children.ts';
import { copyOfRef, isSameRef } from '#core/shared/plugin-api/services/holdings/handle-records.ts';
import type { PluginServiceCaller, PluginServiceOwner } from '../plugin-services/contract.ts';
import type { AskControl, ControlIdentity } from './control-session.ts';

/** For a derivation outside any call, and for a close. */
const DOCUMENT_CONTROL_MS = 2000;

export interface DerivedDocumentChild {
  readonly ref: PluginRef;
  onClose(listener: () => void): void;
  close(): Promise<void>;
}

export interface PluginServiceDocumentSession {
  readonly owner: PluginServiceOwner;
  readonly sender: Page;
  readonly sessionId: string;
  derive(
    receiver: PluginServiceDocumentReceiver,
    request: Pick<DeriveChildRequest, 'ref' | 'mode' | 'turn'>,
  ): Promise<DerivedDocumentChild>;
  /** The receiver has closed its child by itself. */
  closed(ticket: string): void;
}

export interface PluginServiceDocumentPorts {
  readonly owner: PluginServiceOwner;
  readonly sender: Page;
  readonly sessionId: string;
  readonly clock: Clock;
  readonly ask: AskControl;
  readonly base: (ticket: string) => ControlIdentity;
  /** Ends the ticket here and in the window. */
  readonly release: (ticket: string) => void;
  /** Throws at the session's ceiling. The owner's end runs `close`, unless the answer was called before. */
  readonly retain: (close: () => void) => () => void;
}

export function assertTurn(turn: DerivationTurn | undefined): void {
  turn?.signal.throwIfAborted();
  turn?.assertCurrent();
}

export function createPluginServiceDocumentSession(ports: PluginServiceDocumentPorts): PluginServiceDocumentSession {
  const { owner, sender, sessionId, clock, ask, base } = ports;
  const adopted = new Map<string, () => void>();

  async function derive(
    receiver: PluginServiceDocumentReceiver,
    { ref, mode, turn }: Pick<DeriveChildRequest, 'ref' | 'mode' | 'turn'>,
  ): Promise<DerivedDocumentChild> {
    const ticket = randomUUID();
    const deadlineAt = turn?.deadlineAt ?? clock.now() + DOCUMENT_CONTROL_MS;
    const actor: PluginServiceCaller = turn ? { ...owner, signal: turn.signal } : owner;
    const listeners = new Set<() => void>();
    let isClosed = false;
    let closing: Promise<void> | undefined;
    const abandon = (): void => {
      if (isClosed) return;
      isClosed = true;
      adopted.delete(ticket);
      forget();
      ports.release(ticket);
      const told = [...listeners];
      listeners.clear();
      for (const listener of told) listener();
    };
    const forget = ports.retain(abandon);
    try {
      assertTurn(turn);
      if (mode === 'identity-only') {
        throw pluginMainServiceRefused(REFUSALS.notDelegable, 'A document is delegated to be read or written');
      }
      const request = { phase: 'document-derive', receiver, ref: copyOfRef(ref), mode, deadlineAt } as const;
      const answer: PluginServiceControlResponse = await ask(actor, deadlineAt, { ...base(ticket), ...request });
      assertTurn(turn);
      const child = answer.phase === 'document-derive' && answer.ok ? answer.ref : undefined;
      if (isClosed || !child || isSameRef(child, ref)) {
        throw pluginMainServiceRefused('service_scope_refused', 'The UI did not derive a document child');
      }
      await ask(actor, deadlineAt, { ...base(ticket), phase: 'document-adopt' });
      assertTurn(turn);
      if (isClosed || clock.now() >= deadlineAt) {
        throw pluginMainServiceRefused('service_call_timeout', 'The document receipt expired');
      }
      adopted.set(ticket, abandon);
      const close = async (): Promise<void> => {
        try {
          await ask(owner, clock.now() + DOCUMENT_CONTROL_MS, { ...base(ticket), phase: 'document-close' });
        } finally {
          abandon();
        }
      };
      return {
        ref: Object.freeze(copyOfRef(child)),
        onClose(listener) {
          if (isClosed) listener();
          else listeners.add(listener);
        },
        close: () => (closing ??= isClosed ? Promise.resolve() : close()),
      };
    } catch (error) {
      abandon();
      throw error;
    }
  }

  return { owner, sender, sessionId, derive, closed: (ticket) => adopted.get(ticket)?.() };
}
