/*
 * Builds a real `WorkerViewHost` for page tests and lets the test play the worker. What the host
 * posts is checked and recorded; what the test sends is checked and handed to `host.receive`. The
 * usual path is `mount`, which mounts a view in a fresh container, publishes its operations,
 * answers the mount and waits until it is drawn. The object it returns then applies further
 * operations and reads the view's events. It has to be called within a running test, because the
 * cleanup is registered with `onTestFinished`.
 */
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import {
  isPluginWorkerClientMessage,
  isPluginWorkerHostMessage,
  type PluginMessage,
  type PluginMessageType,
} from '#contracts/plugin-api/workers/messages/table.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { onTestFinished } from 'vitest';
import type { PanelSpec } from '../../../ui/docks/contract.ts';
import { element } from '../../../ui/kit/element.ts';
import '../../../ui/kit/styles.ts';
import { PluginActionContexts } from '../../api/action-contexts.ts';
import { createPluginRefApplicationBudget } from '../../api/ref-budget.ts';
import { PluginRefRegistry } from '../../api/ref-registry.ts';
import { PluginSecretDraftStore } from '../../workers/secret-drafts/store.ts';
import type { ViewHostMessage, WorkerViewHostPorts } from './contract.ts';
import { WorkerViewHost } from './worker-view-host.ts';

export interface TestViewHostOptions extends Partial<WorkerViewHostPorts> {
  readonly contributes?: object;
}

/**
 * A real view host for a page test, with a recording `post`. Messages of both directions must pass the protocol's
 * checks. Batches are applied when they arrive, unless `frames` is given. It ends with the test.
 */
export function createTestViewHost({ contributes = {}, ...ports }: TestViewHostOptions = {}) {
  setLanguage('en');
  const refs = new PluginRefRegistry('sample', createPluginRefApplicationBudget(), reportError);
  const actions = new PluginActionContexts(refs, ports.clock);
  const secretDrafts = new PluginSecretDraftStore(refs);
  const posted: ViewHostMessage[] = [];
  const violations: string[] = [];
  const blocked: string[] = [];
  const panels = new Map<string, PanelSpec>();
  const containers: HTMLElement[] = [];
  // The given `ports` are spread last and replace these defaults. The returned `refs`, `actions`
  // and `secretDrafts` stay the ones made above, and with a `post` of the test's own nothing is
  // recorded in `posted`.
  const host = new WorkerViewHost({
    pluginId: 'sample',
    manifest: { id: 'sample', name: 'Sample', version: '1.0.0', contributes } as PluginManifest,
    tier: 'standard',
    workspaceAccess: 'allowed',
    refs,
    actions,
    secretDrafts,
    invocations: { bind: (requestId) => void actions.bind(requestId), end: (requestId) => actions.end(requestId) },
    clock: systemClock,
    post(message) {
      // The protocol number is added only for the check; the recorded message is without it.
      if (!isPluginWorkerHostMessage({ protocol: 3, ...message })) throw new Error(`bad ${JSON.stringify(message)}`);
      posted.push(message);
    },
    // Disposing a panel takes it out of the map, so `panels` holds what is registered at the
    // moment.
    registerSidePanel: (panel) => (panels.set(panel.id, panel), { dispose: () => void panels.delete(panel.id) }),
    onViolation: (message) => violations.push(message),
    reportBlocked: (message) => blocked.push(message),
    onProviderWorkSucceeded: () => undefined,
    ...ports,
  });
  onTestFinished(async () => {
    // The host ends first, while its views are still in the document.
    await host.dispose();
    for (const container of containers) container.remove();
  });

  /** As the worker. */
  function send(message: ViewHostMessage): void {
    const whole = { protocol: 3, ...message };
    if (!isPluginWorkerClientMessage(whole)) throw new Error(`bad ${JSON.stringify(message).slice(0, 2000)}`);
    host.receive(whole);
  }

  function messages<Type extends PluginMessageType>(type: Type): PluginMessage<Type>[] {
    // A new array at each call, so a test has to ask again to see later messages.
    return posted.filter((message) => message.type === type) as unknown as PluginMessage<Type>[];
  }

  /** Plays the worker for the view that was mounted last: draws it, and answers the mount. */
  async function answerMount(ops: readonly PluginViewOp[] = []) {
    // Needs a `view-mount` that was already posted, and throws without one. With several, the
    // newest is answered.
    const { viewId, mountId } = messages('view-mount').at(-1)!;
    const surface = host.surfaces.get(viewId)!;
    // Carries no `batchEnd`, so each call is a whole publication for which the host posts no
    // `view-publication-applied`.
    const publish = (more: readonly PluginViewOp[]): void => send({ type: 'view-ops', viewId, mountId, ops: more });
    publish(ops);
    send({ type: 'view-mount-result', viewId, mountId, ok: true });
    await host.whenDrawn(viewId);
    return {
      viewId,
      surface,
      root: surface.root,
      /** Settles when the operations are applied, or have failed the view. */
      async apply(...more: readonly PluginViewOp[]): Promise<void> {
        publish(more);
        // A refusal is swallowed so that the test can look at the failed view and the recorded
        // violations.
        await host.whenApplied(viewId).catch(() => undefined);
      },
      events: (type?: string) =>
        messages('view-event').filter((each) => each.viewId === viewId && (type ?? each.event) === each.event),
    };
  }

  function container(): HTMLElement {
    const made = document.body.appendChild(element('div'));
    // A fixed size keeps layout and scroll ranges the same from test to test.
    made.style.cssText = 'display: flex; flex-direction: column; width: 400px; height: 300px';
    containers.push(made);
    return made;
  }

  /** Mounts a view of 400 by 300 pixels, and draws it. */
  function mount(...ops: readonly PluginViewOp[]) {
    host.mount(host.names.mint('view'), container(), { kind: 'panel', key: 'view' });
    return answerMount(ops);
  }

  /** Answers a view event, which ends its gesture. */
  function acknowledge({ requestId }: { readonly requestId: string }, more: object = {}): void {
    // `more` comes last, so `{ ok: false }` turns this into a refusal.
    send({ type: 'view-event-result', requestId, ok: true, ...more });
  }

  const recorded = { posted, violations, blocked, panels, messages };
  return { host, refs, actions, secretDrafts, ...recorded, send, container, mount, answerMount, acknowledge };
}

/** The operations that make an element and put it into its parent. */
export function child(id: number, tag: string, parent = 0, text?: string): PluginViewOp[] {
  // `child(1, 'p', 0, 'Hi')` gives create, set-text, insert, so the element has its text before it
  // enters the parent. An empty string still yields a set-text; only undefined leaves it out.
  const filled: PluginViewOp[] = text === undefined ? [] : [{ op: 'set-text', id, text }];
  return [{ op: 'create', id, tag }, ...filled, { op: 'insert', id, parent }];
}
