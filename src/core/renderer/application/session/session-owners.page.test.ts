/*
 * Opens test windows on a fake disk and checks how the session lists that breakpoints and plugins
 * own come through restoring, saving and leaving a project. Tests get a window from windowWith(),
 * whose disk holds a session for /p, and may give it a plugins() layout with single steps held up
 * or broken. A list that is missing from a snapshot matters as much as its content, since the host
 * then keeps what it has stored.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { NO_BREAKPOINTS, type SessionSnapshot } from '#contracts/shared/workspace/session.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { closeTestWindows, openTestWindow, TestDisk } from '../tabs/testing.ts';
import type { PluginLayoutPorts } from './restore-targets.ts';
import type { SessionOwnerPorts } from './session-owners.ts';

failOnLeaks();
afterEach(closeTestWindows);
afterEach(() => void vi.restoreAllMocks());

const none = async (): Promise<void> => undefined;
const STORED: SessionSnapshot = {
  version: 1,
  savedAt: 1,
  folders: ['/p'],
  tabs: [{ kind: 'file', path: '/p/a', title: 'a', group: 0, active: true }],
  activeGroup: 0,
  breakpoints: { version: 1, files: ['a:1'] },
  pluginViews: ['view'],
  pluginDocuments: ['document'],
};

function windowWith(sessionOwners: SessionOwnerPorts) {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'text');
  disk.sessions.set('/p', STORED);
  disk.startup = { folder: '/p', isAlone: false };
  return { disk, window: openTestWindow({ disk, ports: { sessionOwners } }) };
}

/**
 * Both lists live in this call, so what a restore hands over is what the next snapshot reads back.
 * Overrides are spread last and replace single members.
 */
function plugins(overrides: Partial<PluginLayoutPorts> = {}): PluginLayoutPorts {
  let views: readonly unknown[] = [];
  let documents: readonly unknown[] = [];
  return {
    pluginViews: () => views,
    pluginDocuments: () => documents,
    pluginDocumentRetained: () => [],
    pluginDocumentRemoved: () => [],
    pluginDocumentRetainedRemoved: () => [],
    restorePluginDocuments: (records) => (documents = records),
    restorePluginDocumentRetained: () => undefined,
    preparePluginViews: none,
    restorePluginViews: (entries) => (views = entries).length,
    captureRestoreCurrent: () => () => true,
    ...overrides,
  };
}

test('a window says nothing of lists whose owners it lacks, and "none" for an owner that has nothing', async () => {
  const restoreBreakpoints = vi.fn();
  // The breakpoint owner is there but answers undefined, which capture() turns into
  // NO_BREAKPOINTS. Without a pluginLayout port, both plugin lists stay out of the snapshot.
  const { window } = windowWith({ breakpoints: () => ({ breakpoints: () => undefined, restoreBreakpoints }) });
  await window.session.restore(none);
  expect(restoreBreakpoints).toHaveBeenCalledExactlyOnceWith(STORED.breakpoints);
  expect(window.session.snapshot().breakpoints).toEqual(NO_BREAKPOINTS);
  expect(window.session.snapshot()).not.toHaveProperty('pluginViews');
  expect(window.session.snapshot()).not.toHaveProperty('pluginDocuments');
});

test('unsaved text is stored while plugins take their time, and their views are not given up meanwhile', async () => {
  const ready = Promise.withResolvers<void>();
  // Until ready resolves, the views are still owed, and a snapshot taken meanwhile leaves
  // pluginViews out. The documents do not wait for it, so they are saved already.
  const layout = plugins({ preparePluginViews: () => ready.promise });
  const { disk, window } = windowWith({ pluginLayout: () => layout });
  const restored = window.session.restore(none);
  await vi.waitFor(() => expect(window.texts()).toEqual({ a: 'text' }));
  window.type('new ');
  await vi.waitFor(() => expect(disk.sessions.get('/p')?.tabs[0]?.draft).toBeDefined(), 10_000);
  expect(disk.sessions.get('/p')).not.toHaveProperty('pluginViews');
  expect(disk.sessions.get('/p')?.pluginDocuments).toEqual(['document']);

  ready.resolve();
  await restored;
  await window.session.flush();
  expect(disk.sessions.get('/p')?.pluginViews).toEqual(['view']);
  expect(window.notices).toEqual(['2 tabs restored']);
});

test('the views of a project that was left while they waited stay closed', async () => {
  const ready = Promise.withResolvers<void>();
  const restorePluginViews = vi.fn(() => 0);
  const layout = plugins({ preparePluginViews: () => ready.promise, restorePluginViews });
  const { window } = windowWith({ pluginLayout: () => layout });
  const restored = window.session.restore(none);
  await vi.waitFor(() => expect(window.texts()).toEqual({ a: 'text' }));
  await window.workspace.closeProject();
  ready.resolve();
  await restored;
  // The nesting reads as one call with one argument, an empty list: the stored view is not passed
  // on although its preparation finished.
  await vi.waitFor(() => expect(restorePluginViews.mock.calls).toEqual([[[]]]));
  expect(window.notices).not.toContain('1 tab restored');
});

test('a target that fails costs neither the others nor its stored list', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const layout = plugins({
    // Throwing here leaves the documents owed, so the snapshot lacks pluginDocuments and the host
    // keeps its stored list. The further target comes later in targets() and still restores its 2.
    restorePluginDocuments() {
      throw new Error('broken');
    },
  });
  const { window } = windowWith({
    pluginLayout: () => layout,
    restoreTargets: () => [{ name: 'further', restore: async () => 2 }],
  });
  await window.session.restore(none);
  expect(window.notices).toEqual(['3 tabs restored']);
  expect(window.session.snapshot()).not.toHaveProperty('pluginDocuments');
});

test('a publication succeeds only when it is stored with the project that it was captured in', async () => {
  const layout = plugins();
  const { disk, window } = windowWith({ pluginLayout: () => layout });
  await window.session.restore(none);
  const publish = window.session.captureDocumentPublication();
  // This change comes after the capture and is still what gets stored: publish() writes the
  // documents as they are when it runs.
  layout.restorePluginDocuments(['closed']);
  await publish();
  expect(disk.sessions.get('/p')?.pluginDocuments).toEqual(['closed']);

  disk.sessionsFull = true;
  await expect(publish()).rejects.toThrow('document_retirement_unavailable');
  disk.sessionsFull = false;
  // The disk takes sessions again by now, so the next rejection comes from the closed project and
  // not from a failed save.
  await window.workspace.closeProject();
  await expect(publish()).rejects.toThrow('publication context ended');
  await expect(openTestWindow().session.captureDocumentPublication()()).rejects.toThrow('publication context ended');
});

test('tabs that the session does not keep are told of once', async () => {
  // Each save answers with 3 dropped tabs, so the second flush could bring a second notice if the
  // window did not remember the first.
  const host = { ...new TestDisk().host(), saveSession: async () => ({ lostDrafts: [], droppedTabs: 3 }) };
  const window = openTestWindow({ ports: { host } });
  window.editorTabs.newFile();
  window.type('x');
  await window.session.flush();
  await window.session.flush();
  expect(window.notices).toEqual([expect.stringContaining('first 200 tabs')]);
});

test('a project is left with unsaved changes that only a plugin has when the person says so', async () => {
  const layout = plugins({ unsavedInPlugins: () => ['tides.csv'] });
  const { window } = windowWith({ pluginLayout: () => layout });
  await window.session.restore(none);
  window.answers.push('replace', 'stay', 'replace', 'leave');
  // The loop runs over the folder expected afterwards, not the one to open. Each round uses two
  // answers: replace and stay keep /p, replace and leave bring /q.
  for (const folder of ['/p', '/q']) {
    await window.workspace.openFolder('/q');
    expect(window.workspace.folders).toEqual([folder]);
  }
});
