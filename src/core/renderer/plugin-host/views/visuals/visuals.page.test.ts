/*
 * Runs visual nodes in a page against an invented session host. That host keeps a map from visual
 * id to whether the session is shown, and the tests wait until the whole map is as expected.
 * Status events are emitted by hand, so a test can stop between the opening, the preparing and the
 * showing of a visual.
 */
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { element } from '../../../ui/kit/element.ts';
import { child, createTestViewHost } from '../host/testing.ts';
import type { VisualOpenRequest, VisualSessionEvent } from './contract.ts';
import { createViewVisuals } from './visual-nodes.ts';

/**
 * Without a ceiling no open is refused. With 0 the first one already is, and with 2 an open is
 * refused while two sessions exist.
 */
function start(ceiling = Infinity) {
  setLanguage('en');
  const sample = createTestViewHost();
  const listeners = new Set<(event: VisualSessionEvent) => void>();
  /** The open sessions by their visual's id, and whether each is shown. */
  const sessions = new Map<string, boolean>();
  const requests: VisualOpenRequest[] = [];
  const models: number[] = [];
  const facet = createViewVisuals({
    onEvent: (listener) => (listeners.add(listener), () => listeners.delete(listener)),
    async open(request) {
      requests.push(request);
      if (sessions.size >= ceiling) return { ok: false, code: 'visual_session_window_limit' };
      // A session starts as not shown; it takes a bounds call with visible set to change that.
      sessions.set(request.props.visualId, false);
      return { ok: true, sessionId: request.props.visualId };
    },
    close: async (sessionId) => sessions.delete(sessionId),
    bounds: async (sessionId, _bounds, visible) => sessions.set(sessionId, visible),
    // push returns the new length, which is above zero, so the answer is ok for each revision.
    model: async (_sessionId, _model, revision) => ({ ok: models.push(revision) > 0 }),
  });
  sample.host.join('visuals', facet);
  const emit = (event: VisualSessionEvent): void => listeners.forEach((listener) => listener(event));
  // Compares the entire map, so a session left over fails the wait just as a missing one does.
  const until = (expected: object) => vi.waitFor(() => expect(Object.fromEntries(sessions)).toEqual(expected), 10_000);
  return { ...sample, listeners, requests, models, emit, until };
}

function visual(id: number, visualId: string, modelRevision = 1): PluginViewOp {
  return { op: 'visual', id, props: { visualId, model: {}, modelRevision, accessibleLabel: 'Chart' } };
}

function box(id: number, style = 'height: 40px'): PluginViewOp[] {
  return [...child(id, 'div'), { op: 'attr', id, name: 'style', value: style }];
}

const hide = (id: number): PluginViewOp => ({ op: 'attr', id, name: 'style', value: 'display: none' });

test('a view waits for its visual, which hides under a dialog, takes new models and goes with its node', async () => {
  const { mount, until, emit, requests, models, listeners, host } = start();
  const mounting = mount(...box(1, 'height: 900px; background-color: rgb(1, 2, 255)'), visual(1, 'chart'));
  await until({ chart: false });
  // The channels 1, 2 and 255 become 01, 02 and ff. Of the element's 900 pixels, 300 are left
  // after clipping.
  expect(requests).toMatchObject([{ backdrop: '#0102ff', bounds: { height: 300 } }]);
  // Revision 0 is not the one in the props, so the view stays staged. The frame below gives a
  // mistaken release the time to show.
  emit({ sessionId: 'chart', status: 'prepared', payload: { modelRevision: 0 } });
  await new Promise(requestAnimationFrame);
  expect(document.querySelector('[data-view-staging]')).not.toBeNull();
  emit({ sessionId: 'chart', status: 'prepared', payload: { modelRevision: 1 } });
  const { apply, viewId } = await mounting;
  await until({ chart: true });
  const dialog = document.body.appendChild(element('div', { role: 'dialog' }, 'Question'));
  onTestFinished(() => dialog.remove());
  await until({ chart: false });
  dialog.remove();
  await until({ chart: true });
  await apply(visual(1, 'chart', 2));
  await vi.waitFor(() => expect(models).toEqual([2]));
  // Another visual id cannot be taken over by the present mount: the chart session closes and a
  // map session opens on the same node.
  await apply(visual(1, 'map'));
  await until({ map: true });
  await apply({ op: 'remove', id: 1 });
  await until({});
  // Unmounting disposes the view's visuals, which ends their subscription to the host.
  host.unmount(viewId);
  expect(listeners.size).toBe(0);
});

test('a visual that is refused says so, and does not keep its view from being shown', async () => {
  // The mounting resolves although no session opens, because the failure releases the stage hold.
  const { root } = await start(0).mount(...box(1), visual(1, 'chart'));
  expect(root.querySelector('[role=alert]')?.textContent).toBe('Visual unavailable: visual_session_window_limit');
});

test('one hidden session survives an open, and none a ceiling', async () => {
  const { mount, until } = start(2);
  const { apply } = await mount(...[1, 2, 3, 4].flatMap((id) => box(id)));
  await apply(visual(1, 'a'), visual(2, 'b'));
  await until({ a: true, b: true });
  await apply(hide(1));
  await until({ a: false, b: true });
  // Now a and b are both hidden, and one of them may stay: b survives the opening of c, and a is
  // closed.
  await apply(hide(2), visual(3, 'c'));
  await until({ b: false, c: true });
  // With b and c the ceiling of 2 is reached. The open of d is refused, the hidden b is evicted,
  // and the second request succeeds.
  await apply(visual(4, 'd'));
  await until({ c: true, d: true });
});

test("a visual's event carries only the slots that the listener declared; a stopped sandbox is told", async () => {
  const { mount, until, emit, actions } = start();
  const { apply, events, root } = await mount(...box(1));
  await apply(visual(1, 'chart'), { op: 'listen', id: 1, type: 'visual', options: { actionSlots: ['clipboard'] } });
  await until({ chart: true });
  const payload = { eventId: 'pick', payload: {}, baseModelRevision: 1 };
  emit({ sessionId: 'chart', payload, actionSlots: ['clipboard', 'dialog'] });
  const [{ data, requestId: invocation }] = events('visual') as [ReturnType<typeof events>[number]];
  expect(data).toEqual({ visual: payload });
  // The listener did not declare dialog, so the slot was left out of the post and cannot be used
  // for this invocation.
  expect(() => actions.consume('dialog', { invocation })).toThrow(/./);
  actions.consume('clipboard', { invocation });
  // The payload has no code, so the mount falls back to visual_failed.
  emit({ sessionId: 'chart', status: 'failed', payload: {} });
  expect(root.textContent).toBe('Visual unavailable: visual_failed');
});
