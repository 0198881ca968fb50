/*
 * Follows one unsaved text through stops, restarts, updates and removal of its plugin.
 * windowWithText builds a window from the real layout, documents and tabs around a fake workbench,
 * opens a tab and types into it. The tests then stop the host, start a new generation over the
 * same layout, and compare where the text ends up: stored with a held or open tab, or retained for
 * the person. The layout outlives the generations, so state passes from one start to the next
 * through it.
 */
import { pluginDocumentProjectSessionId, pluginViewInstallationTag } from '#contracts/plugin-api/views/ids.ts';
import { SAMPLE_SLOT } from '#contracts/plugin-api/views/testing.ts';
import { expect, test, vi } from 'vitest';
import type { PluginEntry } from '../../activation/contract.ts';
import type { ViewDocumentPorts } from '../documents/contract.ts';
import { OwnDocuments } from '../documents/own-documents.ts';
import { createTestViewHost } from '../host/testing.ts';
import type { WorkerViewHost } from '../host/worker-view-host.ts';
import { pluginViewLayoutPorts, type PluginViewLayoutHost } from '../layout/layout-ports.ts';
import { WaitingTabs } from '../layout/waiting-tabs.ts';
import { PluginWindowLayout, type PluginWindowLayoutPorts } from '../layout/window-layout.ts';
import { TabInstances } from './tab-instances.ts';

const installationTag = pluginViewInstallationTag('sample');
const project = pluginDocumentProjectSessionId(null);
const title = { literal: 'Query' };

/** A window whose plugin has typed a text into a tab. */
async function windowWithText() {
  // The workbench's open tabs, by id, with the callback that tells the plugin's side of a close.
  const open = new Map<string, (() => void) | undefined>();
  const choose = vi.fn();
  const reserveDocumentSlots = vi.fn(async () => undefined);
  const shared = { layoutChanged: () => undefined };
  let running: WorkerViewHost | undefined;
  // While set, the layout sees the plugin as not active, although its host is running.
  const starting = { is: false };
  const layout = new PluginWindowLayout({
    ...shared,
    internals: { choose } as unknown as PluginWindowLayoutPorts['internals'],
    viewHosts: () => (running ? [running] : []),
    isActive: () => running?.disposed === false && !starting.is,
    groups: () => [{ tabIds: [...open.keys()], activeTabId: undefined }],
    projectSessionId: () => project,
    textsAfterRemoval: async () => ({ removed: [], retained: [], hasUnsaved: false }),
  });
  // Calls the tab's dispose callback before forgetting it; an id that isn't open does nothing.
  const closeTab = (tabId: string): void => (open.get(tabId)?.(), void open.delete(tabId));

  async function start(templateId = 'query') {
    const views = [{ id: templateId, surface: 'tab', title, documentSlots: [SAMPLE_SLOT] }];
    const worker = createTestViewHost({ installationTag, contributes: { views } });
    const io = { reserveDocumentSlots, releaseDocumentSlots: async () => undefined };
    const ports = { ...shared, io, choose, documentBuffers: layout.documentBuffers, projectSessionId: project };
    const documents = new OwnDocuments(worker.host, ports as unknown as ViewDocumentPorts);
    const tabs = new TabInstances(worker.host, documents, {
      ...shared,
      held: layout.heldTabsOf('sample', installationTag, project),
      tabsGivenUp: () => layout.retainStrayTexts(),
      workbench: {
        // The id is the same for each tab, so this window shows one tab at a time. It renders
        // before the id is returned, while the plugin's side still has an empty tabId.
        openPluginTab: ({ render, dispose }) => (open.set('tab', dispose), render(worker.container()), 'tab'),
        activatePluginTab: () => undefined,
        requestCloseTab: async (tabId) => closeTab(tabId),
        closeTab,
        setDirty: () => undefined,
      },
    });
    running = worker.host;
    running.join('tabs', tabs);
    running.join('documents', documents);
    // Reopening is queued because the template has a document slot, so settled must be awaited
    // before the result is looked at.
    tabs.restoreHeld();
    await tabs.settled;
    // Takes the latest mount, since a reference from an earlier generation belongs to a host that
    // has stopped.
    return { tabs, documents, ref: () => worker.messages('view-mount').at(-1)!.instance.documents!['query'] };
  }

  const { tabs, documents, ref } = await start();
  await tabs.openTab({ localId: 'a', templateId: 'query', title: 'Query' });
  documents.replaceText(ref(), 'typed');
  const texts = () => ({
    stored: layout.documentBuffers.persistable().map(({ text }) => text),
    retained: layout.documentBuffers.retained().map(({ text }) => text),
    held: layout.heldViews().length,
    open: open.size,
  });
  return { layout, choose, reserveDocumentSlots, starting, start, texts, stop: () => running!.dispose() };
}

test("a stopping plugin's tab closes unasked, and its next generation has the text", async () => {
  const { choose, start, stop, texts } = await windowWithText();
  await stop();
  // The stop leaves the tab in the layout and its text with it, so nothing is retained separately.
  expect(texts()).toEqual({ stored: ['typed'], retained: [], held: 1, open: 0 });
  const { documents, ref } = await start();
  expect(documents.read(ref())).toMatchObject({ text: 'typed', dirty: true });
  expect(choose).not.toHaveBeenCalled();
});

test('a tab that another window has stays held', async () => {
  const { reserveDocumentSlots, start, stop, texts } = await windowWithText();
  // The refused reopening is logged once, and this keeps it out of the test's output.
  vi.spyOn(console, 'error').mockImplementationOnce(() => undefined);
  await stop();
  // The reservation fails before the entry is dropped from the held tabs, so it stays and its text
  // isn't given up.
  reserveDocumentSlots.mockRejectedValue(new Error('document_slot_held'));
  await start();
  expect(texts()).toEqual({ stored: ['typed'], retained: [], held: 1, open: 0 });
});

test("a tab that the session brings in the middle of its plugin's start opens after that", async () => {
  const { layout, starting, start, stop, texts } = await windowWithText();
  await stop();
  const stored = layout.heldViews();
  // Empties the held tabs, so that the new generation finds none at its start and the session has
  // to bring the tab.
  layout.heldTabsOf('sample', installationTag, project).take();
  starting.is = true;
  await start();
  const session = pluginViewLayoutPorts({
    layout,
    tabsHeld: () => undefined,
    startup: { canActivateRestoredView: () => true } as unknown as PluginViewLayoutHost['startup'],
    activateForView: async () => (starting.is = false),
    projectSessionId: () => project,
  });
  // Nothing counts as opened yet and no tab is open, because the plugin is still starting.
  expect([session.restorePluginViews(stored), texts().open]).toEqual([0, 0]);
  // activateForView clears the starting flag, and the entry opens after that.
  await session.settled!();
  expect(texts()).toEqual({ stored: ['typed'], retained: [], held: 0, open: 1 });
});

test('the text of a tab whose template has gone is retained for the person', async () => {
  const { start, stop, texts } = await windowWithText();
  await stop();
  // The new generation declares 'other' and not 'query'. It takes 1 entry and reopens 0, so the
  // text is given up to the retained ones.
  await start('other');
  expect(texts()).toEqual({ stored: [], retained: ['typed'], held: 0, open: 0 });
});

// The answer takes effect with the commit: 'retain' without one leaves the text with its held tab,
// just as 'cancel' does. With a commit the tab is no longer held, and the text is retained or
// gone.
test.each([
  ['cancel', false, { stored: ['typed'], retained: [], held: 1 }],
  ['retain', false, { stored: ['typed'], retained: [], held: 1 }],
  ['retain', true, { stored: [], retained: ['typed'], held: 0 }],
  ['discard', true, { stored: [], retained: [], held: 0 }],
])('an update without the slot, answered %s, committed: %s', async (answer, committed, expected) => {
  const { layout, choose, stop, texts } = await windowWithText();
  const { documentRecovery } = layout;
  choose.mockResolvedValue(answer);
  // The template stays but has no slots, so the typed text has no place in the new package.
  const replacement = { removed: false, templates: { query: [] } };
  // Cancelling is the answer that stops the update; the other two let it go on.
  expect(await documentRecovery.prepareDocumentReplacement('sample', replacement, 'op')).toBe(answer !== 'cancel');
  await stop();
  documentRecovery.finishDocumentReplacement('op', committed);
  expect(texts()).toMatchObject(expected);
});

test('while its plugin is off the person knows where the text is; the tab is back with the plugin, unless that lost it', async () => {
  const { layout, start, stop, texts } = await windowWithText();
  const told: string[] = [];
  const waiting = new WaitingTabs({
    layout,
    isLeaving: () => false,
    isChanging: () => false,
    endReason: () => undefined,
    startOwners: () => start(),
    notify: (text) => void told.push(text),
  });
  const plugin = (id: string): PluginEntry => {
    const contributes = { views: [{ id, surface: 'tab', title }] };
    return { id: 'sample', enabled: true, installationTag, manifest: { name: 'Sample', contributes } } as never;
  };
  const kept = () => layout.documentRecovery.waitingDocumentSummaries();
  waiting.pluginsListed([plugin('query')]);
  // The first round brings the plugin back with its tab, the second without the template.
  for (const openAgain of [true, false]) {
    await stop();
    waiting.pluginsListed([]);
    // Listed twice without the plugin, to show that the person is told once for each stop.
    waiting.pluginsListed([]);
    // 'typed' is 5 bytes long.
    expect(kept()).toMatchObject([{ slotId: 'query', bytes: 5, pluginId: 'sample' }]);
    waiting.pluginsListed([plugin(openAgain ? 'query' : 'other')]);
    // The listing doesn't wait for the start it sets off, so the open tab has to be polled for.
    if (openAgain) await vi.waitFor(() => expect(texts()).toMatchObject({ open: 1, held: 0 }));
    // As the start of a plugin does, it looks at the plan once more.
    waiting.pluginsListed([plugin(openAgain ? 'query' : 'other')]);
  }
  // After the second round the text is retained, and no document waits for the plugin any longer.
  expect(texts()).toEqual({ stored: [], retained: ['typed'], held: 0, open: 0 });
  expect(kept()).toEqual([]);
  const word = 'The unsaved text of “Query” is kept until Sample runs again.';
  // Two stops and four listings without the plugin give two notices.
  expect(told).toEqual([word, word]);
});
