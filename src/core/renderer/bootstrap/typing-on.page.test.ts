/*
 * Plays a page start in the browser: keys are typed before an editor exists, then one is created
 * and focused, and typing goes on. The result shows whether the early keys were handed over and
 * whether the person was told.
 */
import { EditorView } from '@codemirror/view';
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { keepTypingOn } from './typing-on.ts';

let view: EditorView;
afterEach(() => {
  // Takes the `running` mark out of the storage, or the next test would start as a lost page.
  dispatchEvent(new Event('pagehide'));
  view.destroy();
});

/** What an editor holds that gets the keyboard while somebody types. */
async function typeOverStart(act = async (): Promise<void> => {}) {
  const tell = vi.fn();
  keepTypingOn(tell);
  // Held as "word\ntwo": the Backspace takes the "x" away and Enter becomes a line break.
  await userEvent.keyboard('worx{Backspace}d{Enter}two');
  await act();
  view = new EditorView({ doc: 'one ', selection: { anchor: 4 }, parent: document.body });
  view.focus();
  await userEvent.keyboard(' three');
  // The handover waits for an import, so the text may arrive after the keys were sent.
  await vi.waitFor(() => expect(view.state.doc.toString()).toMatch(/three$/));
  return { text: view.state.doc.toString(), told: tell.mock.calls.length };
}

test('what is typed while a lost page comes back is in the text, in its order', async () => {
  sessionStorage.setItem('running', '');
  expect(await typeOverStart()).toEqual({ text: 'one word\ntwo three', told: 1 });
});

test.each([
  ['the page was left in order', async () => {}, false],
  ['the person has clicked since', async () => void dispatchEvent(new PointerEvent('pointerdown')), true],
])('nothing is kept when %s', async (_, act, wasLost) => {
  if (wasLost) sessionStorage.setItem('running', '');
  // Only the "one " of the document and the later " three" remain, hence the two spaces.
  expect(await typeOverStart(act)).toEqual({ text: 'one  three', told: 0 });
});
