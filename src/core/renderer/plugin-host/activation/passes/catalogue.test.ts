/*
 * Tests how early catalogue progress, clicks held during loading, and prewarming behave when
 * something overtakes them. The host, the chrome and the idle moments are stubs driven by hand, so
 * that each test decides the order of events.
 */
import { expect, test, vi } from 'vitest';
import type { PluginCatalogueProgress } from '#contracts/plugin-api/activation/catalogue-progress.ts';
import { testManifest } from '../../testing.ts';
import type { PluginEntry } from '../contract.ts';
import { createPendingFirstEvents } from '../deferred/first-events.ts';
import { observePluginCatalogue, StartupPluginCatalogue } from './catalogue.ts';
import { PluginCodePrewarming } from './prewarming.ts';

const panel = { id: 'list', title: 'List', icon: 'folder' };
const announced = (id: string) => ({ id, name: id, panels: [panel] });
const listed = (id: string, sidePanels = [panel]): PluginEntry => ({
  id,
  builtin: false,
  enabled: true,
  hasReadme: false,
  runtime: 'code-pending',
  declarationTag: 'a'.repeat(64),
  manifest: testManifest({ id, manifest: { contributes: { sidePanels } } }),
});

test('progress that is late or belongs to another request is dropped', async () => {
  const listeners = new Set<(event: PluginCatalogueProgress) => void>();
  const onPluginCatalogueProgress = (listener: (event: PluginCatalogueProgress) => void) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  const send = (requestId: string, sequence: number): void => {
    for (const listener of listeners) listener({ requestId, sequence, entry: announced(`plugin${sequence}`) });
  };
  async function request(requestId = ''): Promise<void> {
    // 2 comes after 3 and is late; 4 would be next, but carries another request's id.
    for (const sequence of [1, 3, 2]) send(requestId, sequence);
    send(crypto.randomUUID(), 4);
  }
  const seen: string[] = [];
  await observePluginCatalogue(
    { onPluginCatalogueProgress },
    request,
    () => true,
    ({ id }) => seen.push(id),
  );
  // The listener is gone too once the request has ended.
  expect([seen, listeners.size]).toEqual([['plugin1', 'plugin3'], 0]);
});

test('a click while the catalogue loads is replayed only for a plugin that is what was announced', () => {
  const activateForView = vi.fn<(pluginId: string) => null>(() => null);
  const catalogue = new StartupPluginCatalogue({
    deferred: { activateForView, createPendingFirstEvents: () => createPendingFirstEvents(() => 0) },
    chrome: { syncProvisionalPanels() {}, prune() {} },
    current: () => true,
    viewShown: () => true,
  });
  for (const id of ['same', 'changed', 'gone']) {
    catalogue.publish(announced(id));
    // `other` is not among the announced panels, so that request is not held; `list` is.
    expect([catalogue.demand(id, 'other', true), catalogue.demand(id, 'list', true)]).toEqual([false, true]);
  }
  // `changed` comes back with another panel title and `gone` is not listed, so both lose their
  // click.
  catalogue.finish([listed('same'), listed('changed', [{ ...panel, title: 'Other' }])]);
  expect(activateForView.mock.calls).toEqual([['same', 'list', true]]);
});

test('prewarming admits a batch at each idle moment, and a new pass stops it', async () => {
  const idleMoments: (() => void)[] = [];
  const prepared: string[] = [];
  const prewarming = new PluginCodePrewarming({
    now: () => 0,
    live: () => true,
    prepare: async ({ id }) => prepared.push(id),
    // Idle moments come when the test calls `start`; the returned function cancels those that are
    // open.
    idle(_first, start) {
      idleMoments.push(start);
      return () => void idleMoments.splice(0);
    },
  });
  prewarming.after(Promise.resolve(), () => ['a', 'b', 'c'].map((id) => listed(id)), 1);
  await expect.poll(() => idleMoments.length).toBe(1);
  // Popping empties the list first, so the length of 1 below means that a second moment was asked
  // for.
  idleMoments.pop()?.();
  await expect.poll(() => idleMoments.length).toBe(1);
  // The new pass never settles; the empty list shows that the moment still open for `c` was
  // cancelled.
  prewarming.after(new Promise(() => undefined), () => [], 1);
  expect([prepared, idleMoments]).toEqual([['a', 'b'], []]);
});
