/*
 * Checks how open editors gain and lose extensions from outside, and how a file is handed to
 * another view instead of the text editor. The first test wires real factories into a test window
 * and reads their effect from an attribute on the editor's element. The second gives the window a
 * handler that takes one path and declines the other.
 */
import { undo } from '@codemirror/commands';
import { EditorView } from '@codemirror/view';
import { afterEach, expect, test, vi } from 'vitest';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { openCoreView } from '../tabs/core-view.ts';
import { closeTestWindows, openTestWindow, TestDisk, type TestWindow } from '../tabs/testing.ts';
import { createIdeEditorExtensions, EditorExtensionFactories } from './editor-extensions.ts';

failOnLeaks();
afterEach(closeTestWindows);
afterEach(() => void vi.restoreAllMocks());

test('open editors take and lose the extensions of plugins with their history; a guarded one never has any', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const disk = new TestDisk();
  disk.files.set('/p/a', '');
  const ports = {
    factories: new EditorExtensionFactories(),
    // `window` is declared further down. This works because the function first runs when an editor
    // asks for its extensions, after the window exists.
    isProtected: (tabId: string) => window.groups.findTab(tabId)?.tab.kind === 'protected',
    featureExtensions: () => [],
  };
  const window: TestWindow = openTestWindow({
    disk,
    ports: { pluginEditorExtensions: (tabId, path) => createIdeEditorExtensions(ports, tabId, path) },
  });
  const tabId = await window.editorTabs.openFilePath('/p/a');
  // Typed before any extension comes, so that the undo at the end shows that the history outlived
  // each exchange.
  window.type('typed');
  const secret = { documentId: 'secret', title: 'secret', content: 'key' };
  window.editorTabs.openProtectedConfig(secret, { changed: vi.fn(), save: async () => true });
  const marks = () => [tabId, 'secret'].map((id) => window.sessions.getEditor(id)!.view.dom.dataset['mark']);

  // Registered first, so the mark of the next factory also shows that a failure costs no other
  // plugin its extension.
  ports.factories.register('broken', () => {
    throw new Error('broken');
  });
  const remove = ports.factories.register('marks', ({ filePath }) =>
    EditorView.editorAttributes.of({ 'data-mark': String(filePath) }),
  );
  window.editorTabs.refreshEditorExtensions();
  expect(marks()).toEqual(['/p/a', undefined]);
  // No refresh is asked for here: the new path alone must make the factories run again.
  window.retarget(window.groups.findTab(tabId)!.tab, '/p/b');
  expect(marks()).toEqual(['/p/b', undefined]);
  remove();
  window.editorTabs.refreshEditorExtensions();
  expect(marks()).toEqual([undefined, undefined]);
  undo(window.sessions.getEditor(tabId)!.view);
  expect(window.sessions.getEditor(tabId)!.getDoc()).toBe('');
});

test('a file goes to the view that takes it, and is text when that gives it back or an encoding is named', async () => {
  const disk = new TestDisk();
  for (const name of ['taken', 'refused']) disk.files.set(`/p/${name}`, name);
  const onClose = vi.fn();
  const window: TestWindow = openTestWindow({
    disk,
    ports: {
      openWithHandler: async (path) =>
        path === '/p/taken' ? openCoreView(window, 'view', vi.fn(), onClose).tabId : undefined,
    },
  });
  const viewId = await window.editorTabs.openFilePath('/p/taken');
  await window.editorTabs.openFilePath('/p/refused');
  expect(window.texts()).toEqual({ view: '(unread)', refused: 'refused' });
  await window.closing.request(viewId);
  // Without the encoding the handler would take this path again. The view was closed before, so
  // the file opens in a new tab.
  await window.editorTabs.openFilePath('/p/taken', { encoding: 'utf8' });
  expect(window.texts()).toEqual({ taken: 'taken', refused: 'refused' });
  expect(onClose).toHaveBeenCalledOnce();
});
