/*
 * Runs the controller of guarded documents in a browser, with a test window, real dialogs and a
 * scripted host in place of the real one. Text typed into the window travels through the
 * controller to the host as edits, each naming the revision it builds on; saves and closes follow
 * the same way. The tests compare the host's file, buffer and log of calls with the tab's text,
 * its unsaved mark and the notices. A star after a title stands for unsaved text, and typing goes
 * in at the cursor, which starts before the initial "0".
 */
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { PLUGIN_CONFIG_PROTECTED_BUFFER_MAX_BYTES } from '#contracts/plugin-api/configuration/protected-document.ts';
import { mintPluginConfigProtectedDocumentIdentity } from '#contracts/plugin-api/views/ids.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { closeTestWindows, openTestWindow, TestDisk } from '../../tabs/testing.ts';
import { createProtectedConfigEditorsFromHost, type ProtectedConfigHostApi } from './protected-config-wiring.ts';

afterEach(closeTestWindows);
afterEach(() => vi.restoreAllMocks());

const UNAVAILABLE = { outcome: 'unavailable' } as const;

/** Holds one document, whose text must be a number, by the host's rules. */
class ScriptedHost implements ProtectedConfigHostApi {
  /**
   * `file` is what was saved, `buffer` the last accepted edit. They differ from an edit until the
   * next save, and `revision` counts the accepted edits.
   */
  file = '0';
  buffer = '0';
  revision = 0;
  isChangedOutside = false;
  keepsDrafts = true;
  readonly calls: string[] = [];
  /** While set, calls wait for it. */
  gate: Promise<void> | undefined;

  /** Answers what lets the calls go on. */
  hold(): () => void {
    // The gate stays in place after it is resolved; later calls then await a settled promise and
    // go straight on.
    const { promise, resolve } = Promise.withResolvers<void>();
    this.gate = promise;
    return resolve;
  }

  async pluginConfigProtectedEdit(_id: string, revision: number, content: string) {
    await this.#call(`edit ${revision} ${content}`);
    // A refused edit leaves buffer and revision as they were, so the same text can be sent again
    // under the same revision.
    if (revision !== this.revision || !this.keepsDrafts) return UNAVAILABLE;
    this.buffer = content;
    // The answer carries the raised number: "edit 0 10" is answered with 1, and the next edit or
    // save has to name 1.
    return { outcome: 'accepted', documentRevision: ++this.revision } as const;
  }

  async pluginConfigProtectedSave(_id: string, revision: number, allowInvalid?: boolean) {
    await this.#call(`save ${revision}${allowInvalid ? ' anyway' : ''}`);
    if (revision !== this.revision) return UNAVAILABLE;
    if (this.isChangedOutside) return { outcome: 'conflict' };
    // Only digits pass, and at least one: "10" is saved, while "1x0" and an empty text need
    // `allowInvalid`.
    if (!allowInvalid && !/^\d+$/.test(this.buffer)) return { outcome: 'invalid' };
    this.file = this.buffer;
    return { outcome: 'saved' };
  }

  async pluginConfigProtectedClose(_id: string, revision: number) {
    await this.#call(`close ${revision}`);
    // A buffer that equals the file has nothing to lose, so it closes even while the host keeps no
    // drafts.
    if (this.buffer === this.file) return { outcome: 'closed' } as const;
    return this.keepsDrafts ? ({ outcome: 'recovered' } as const) : UNAVAILABLE;
  }

  async #call(call: string): Promise<void> {
    // Logged before the wait, so that a test can see a call that is still held at the gate.
    this.calls.push(call);
    await this.gate;
  }
}

function openDocument(disk = new TestDisk()) {
  const host = new ScriptedHost();
  const closes: Promise<void>[] = [];
  // `editors` is declared only below. That works because the callback first runs when a tab
  // closes, and by then the constant is set.
  const window = openTestWindow({ disk, ports: { protectedClosed: (id) => void closes.push(editors.closed(id)) } });
  const notify = (message: string): void => void window.notices.push(message);
  const editors = createProtectedConfigEditorsFromHost({ ...window, hostApi: host, notify });
  const payload = { documentId: mintPluginConfigProtectedDocumentIdentity(), title: 'Agent', content: host.file };
  editors.open(payload);
  // A refused save rejects. Turning that into a word lets a test compare it in one list with true
  // and false.
  const save = () => window.saveTab(window.groups.findTab(payload.documentId)!.tab).catch(() => 'refused');
  const close = async (): Promise<void> => {
    window.answers.push('discard');
    await window.closing.request(payload.documentId);
    // The window's close request doesn't hand out the controller's own closing, so its promises
    // are collected and awaited here; otherwise the log could still lack the last calls.
    await Promise.all(closes);
  };
  return { host, window, editors, payload, save, close };
}

test('a document is edited, asked about, saved and in conflict', async () => {
  const { host, window, save } = openDocument();
  window.type('1');
  expect([await save(), host.file, window.texts()]).toEqual([true, '10', { Agent: '10' }]);

  window.type('x');
  // Not awaited yet: the save waits for the dialog, which the click below has to answer first.
  const declined = save();
  await page.getByRole('button', { name: 'Cancel' }).click();
  expect([await declined, host.file, window.texts()]).toEqual(['refused', '10', { 'Agent*': '1x0' }]);
  const accepted = save();
  await page.getByRole('button', { name: 'Save anyway' }).click();
  expect([await accepted, host.file, window.notices]).toEqual([true, '1x0', []]);

  host.isChangedOutside = true;
  window.type('2');
  expect([await save(), host.file, window.texts()]).toEqual(['refused', '1x0', { 'Agent*': '1x20' }]);
  expect(window.notices).toEqual([t('editor.protectedConflict')]);
});

test('a file keeps its line endings', async () => {
  const { host, window, editors } = openDocument();
  editors.open({ documentId: mintPluginConfigProtectedDocumentIdentity(), title: 'Other', content: 'a\r\nb' });
  window.type('1\n');
  await editors.flush();
  // The typed line feed arrives as "\r\n" like the one that was there, although the payload names
  // no line ending.
  expect(host.buffer).toBe('1\r\na\r\nb');
  expect(window.editorTabs.statusOf(window.groups.activeTab)).toMatchObject({ cursor: { line: 2 }, eol: 'crlf' });
});

test('a second opening shows the tab that is there, and a malformed one nothing', () => {
  const { window, editors, payload } = openDocument();
  window.type('1');
  window.editorTabs.newFile();
  editors.open(payload);
  // An id that isn't of the minted form opens nothing, so two texts remain: the guarded one and
  // the new file's empty one.
  editors.open({ ...payload, documentId: 'tab-9' });
  expect(window.groups.activeTab?.id).toBe(payload.documentId);
  expect(Object.values(window.texts())).toEqual(['10', '']);
});

test('a save waits for the edit on its way and sends what was typed meanwhile', async () => {
  const { host, window, save } = openDocument();
  const goOn = host.hold();
  window.type('1');
  // The first edit must be on its way before more is typed; otherwise "1" and "23" could go out as
  // one edit.
  await expect.poll(() => host.calls).toHaveLength(1);
  window.type('23');
  const saving = save();
  goOn();
  expect([await saving, host.file]).toEqual([true, '1230']);
  // The held edit is answered with revision 1, the text typed meanwhile goes out under it as
  // "1230" and gets 2, and only then does the save name 2.
  expect(host.calls).toEqual(['edit 0 10', 'edit 1 1230', 'save 2']);
});

test('what is typed during a save keeps the tab unsaved, and reaches the host after it', async () => {
  const { host, window, editors, save } = openDocument();
  window.type('1');
  await editors.flush();
  const goOn = host.hold();
  const saving = save();
  await expect.poll(() => host.calls.at(-1)).toBe('save 1');
  window.type('2');
  goOn();
  // The host saves its buffer "10" while the tab already shows "120". The save therefore answers
  // false, and the star stays until the newer text is saved.
  expect([await saving, host.file, window.texts()]).toEqual([false, '10', { 'Agent*': '120' }]);
  await expect.poll(() => host.buffer).toBe('120');
});

// Each row breaks edits in its own way after a first one was accepted. In the last, revision 0
// can't be right, since the host already stands at 1.
test.each<[string, (host: ScriptedHost) => unknown]>([
  ['refuses', (host) => (host.keepsDrafts = false)],
  ['fails', (host) => vi.spyOn(host, 'pluginConfigProtectedEdit').mockRejectedValue(new Error('gone'))],
  [
    'answers nonsense to',
    (host) =>
      vi.spyOn(host, 'pluginConfigProtectedEdit').mockResolvedValue({ outcome: 'accepted', documentRevision: 0 }),
  ],
])('while the host %s edits nothing is saved, and the person is told once', async (_, breakHost) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { host, window, editors, save } = openDocument();
  window.type('1');
  await editors.flush();
  breakHost(host);
  window.type('2');
  await editors.flush();
  window.type('3');
  // The file still holds its first "0": saving the host's buffer, which stops at "10", would pass
  // off old text as saved.
  expect([await save(), host.file, window.texts()]).toEqual(['refused', '0', { 'Agent*': '1230' }]);
  // One notice for the lost drafts and one for the refused save; typing "3" adds none.
  expect(window.notices).toEqual([
    t('editor.protectedRecoveryUnavailable'),
    t('editor.protectedNotSaved', { name: 'Agent' }),
  ]);
  expect(editors.unkeptTitles()).toEqual(['Agent']);

  // Brings the host's own edit method back, so that the next save can send the whole text first
  // and then succeed.
  vi.restoreAllMocks();
  host.keepsDrafts = true;
  expect([await save(), host.file, editors.unkeptTitles()]).toEqual([true, '1230', []]);
});

test('a text above the limit is neither sent nor saved', async () => {
  const { host, window, payload, save } = openDocument();
  // The inserted pairs of bytes fill the limit exactly, and the "0" that is already there takes
  // the text one byte beyond it.
  const insert = '1\n'.repeat(PLUGIN_CONFIG_PROTECTED_BUFFER_MAX_BYTES / 2);
  window.sessions.getEditor(payload.documentId)!.view.dispatch({ changes: { from: 0, insert } });
  expect([await save(), host.calls]).toEqual(['refused', []]);
});

test('a close first sends the text that the host lacks', async () => {
  const { host, window, editors, close } = openDocument();
  // The first edit is refused, so the host stays at revision 0. The close sends it again, gets
  // revision 1 and closes with that.
  host.keepsDrafts = false;
  window.type('1');
  await editors.flush();
  host.keepsDrafts = true;
  await close();
  expect(host.calls.slice(-2)).toEqual(['edit 0 10', 'close 1']);
});

test('a document that the host could not close goes on at its revision, with the text that is shown', async () => {
  const { host, window, editors, payload, save, close } = openDocument();
  window.type('1');
  await editors.flush();
  host.keepsDrafts = false;
  await close();
  expect(window.notices).toEqual([t('editor.protectedRecoveryUnavailable')]);
  host.keepsDrafts = true;
  editors.open(payload);
  // The host still holds "10" at revision 1, but the reopened tab shows the payload's "0". That
  // text is sent as "edit 1 0" before the save, or the file would get "10".
  expect([await save(), host.file, host.calls.slice(-2)]).toEqual([true, '0', ['edit 1 0', 'save 2']]);
});

test('saving everything goes on past a refused document', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', '');
  const { host, window } = openDocument(disk);
  host.isChangedOutside = true;
  window.type('1');
  await window.editorTabs.openFilePath('/p/a');
  window.type('a');
  await window.saves.saveAll();
  // The guarded document keeps its star after the conflict, while the plain file behind it in the
  // queue is written.
  expect(window.texts()).toEqual({ 'Agent*': '10', a: 'a' });
});
