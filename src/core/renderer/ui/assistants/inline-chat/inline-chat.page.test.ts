/*
 * Tests the chat about a selection from its parts up to the whole. The form of a report and the
 * match of a prepared change are checked as plain functions, the block in a real editor. The last
 * chat tests then drive the extension through its buttons, with ports that stand in for the agent.
 * Layout and focus are measured, so a page is needed. Editors made by `open` are destroyed after
 * each test.
 */
import { EditorState, StateEffect } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { AssistantRequest } from '../../../model/assistants/contract.ts';
import { element } from '../../kit/element.ts';
import { assistantEntry } from '../assistant-entry.ts';
import { chatBlockField, hideChatBlock, showChatBlock } from './chat-block.ts';
import { inlineChatExtension, openInlineChat, type InlineChatPorts } from './inline-chat.ts';
import { isIdeInlineChatReport, matchesInlinePreparedEdit } from './inline-chat-report.ts';

// The tests find buttons and messages by their English text.
beforeAll(() => setLanguage('en'));

/**
 * Valid as it stands. The cases lay their changes over a copy of it.
 */
const report = { schema: 'ide.inline-chat@1', revision: '1', explanation: 'It is two', replacement: '2' };

test.each<[string, object, boolean]>([
  ['a whole one', {}, true],
  ['a fifth member', { more: 1 }, false],
  ['no revision', { revision: '' }, false],
  ['too long a text', { replacement: 'x'.repeat(65_537) }, false],
])('a report with %s', (_name, change, fits) => {
  expect(isIdeInlineChatReport({ ...report, ...change })).toBe(fits);
});

/**
 * Each line takes six characters with its break, so the second starts at offset 6. Offset 4 is the
 * 1 of the first line.
 */
const TEXT = 'a = 1\nb = 1\n';
const URI = 'file:///p/a.txt';
const prepared = (newText: string, content: string | null = TEXT, more: object[] = []) => ({
  edit: {
    documentChanges: [
      {
        textDocument: { uri: URI, version: null },
        edits: [{ range: { start: { line: 0, character: 0 }, end: { line: 2, character: 0 } }, newText }],
      },
      ...more,
    ],
  },
  computedBaselines: [{ filePath: '/p/a.txt', content }],
  label: 'AI',
});

test('a prepared change fits only when it replaces just the selection', () => {
  const fits = (edit: ReturnType<typeof prepared>, from = 4, to = 5) =>
    matchesInlinePreparedEdit(edit, URI, TEXT, from, to, '2');
  expect(fits(prepared('a = 2\nb = 1\n'))).toBe(true);
  // An empty selection inserts: the 2 goes before the 1 and makes 21.
  expect(fits(prepared('a = 21\nb = 1\n'), 4, 4)).toBe(true);
  // The second line differs as well, which goes beyond the selection.
  expect(fits(prepared('a = 2\nb = 12\n'))).toBe(false);
  expect(fits(prepared('a = 2\nb = 1\n', 'another text'))).toBe(false);
  // The text is right, but a second document change comes with it.
  expect(fits(prepared('a = 2\nb = 1\n', TEXT, [{ kind: 'delete', uri: URI }]))).toBe(false);
});

const views: EditorView[] = [];
// `splice` empties the list too, so no editor is destroyed twice.
afterEach(() => views.splice(0).forEach((view) => view.destroy()));
function open(extensions: ConstructorParameters<typeof EditorView>[0] = {}): EditorView {
  const view = new EditorView({ parent: document.body, ...extensions });
  views.push(view);
  return view;
}

test('one block stands above the line that it was opened on', () => {
  const view = open({ state: EditorState.create({ doc: TEXT, extensions: chatBlockField }) });
  const blocks = () => {
    const found: number[] = [];
    // The range reaches past the text, which grows by a character below. `void` matters because
    // `between` stops as soon as its callback returns false, so no result of `push` should get
    // through.
    view.state.field(chatBlockField).between(0, TEXT.length + 9, (from) => void found.push(from));
    return found;
  };
  const show = (offset: number) => showChatBlock.of({ offset, dom: document.createElement('div') });
  view.dispatch({ effects: show(2) });
  view.dispatch({ effects: show(8) });
  // Offset 8 lies in the second line, which starts at 6. The block of the first line is gone, as a
  // new one takes its place.
  expect(blocks()).toEqual([6]);
  view.dispatch({ changes: { from: 0, insert: '!' } });
  // The character inserted at the start moves the block from 6 to 7.
  expect(blocks()).toEqual([7]);
  // Effects of one transaction are applied in their order, so hiding wins over the showing before
  // it.
  view.dispatch({ effects: [show(0), hideChatBlock.of(null)] });
  expect(blocks()).toEqual([]);
});

test('the block keeps to what shows of the text, however long its lines are', async () => {
  // As much as the minimap takes.
  const narrow = EditorView.theme({ '&': { width: '400px' }, '.cm-scroller': { paddingRight: '64px' } });
  const view = open({ state: EditorState.create({ doc: 'long '.repeat(400), extensions: [chatBlockField, narrow] }) });
  const dom = element('div', { class: 'line-block inline-chat' }, 'A question');
  dom.style.boxSizing = 'border-box';
  view.dispatch({ effects: showChatBlock.of({ offset: 0, dom }) });
  // Negative when the block ends to the left of the scroller's right edge.
  const right = () => dom.getBoundingClientRect().right - view.scrollDOM.getBoundingClientRect().right;
  // Polled, because the block is fitted after the layout and not within the dispatch. It has to
  // end before the 64 pixels of padding.
  await expect.poll(right).toBeLessThan(-64);
  // Scrolled sideways, the block has to stay in view instead of leaving with the text.
  view.scrollDOM.scrollLeft = 900;
  await expect.poll(right).toBeLessThan(-64);
  expect(dom.getBoundingClientRect().left).toBeGreaterThan(view.scrollDOM.getBoundingClientRect().left);
});

test('a change is offered when it is the one that the agent told of', async () => {
  // Read anew at each launch, so that the later rounds can change the answer.
  let answered: object = report;
  const review = vi.fn(async () => undefined);
  const request = { origin: { revision: '1' }, sources: [], instruction: '' } as unknown as AssistantRequest;
  const ports: InlineChatPorts = {
    supported: () => true,
    capture: () => request,
    launch: async () => ({ taskId: 't', result: Promise.resolve(answered), cancel: async () => undefined }),
    verification: async () => ({ status: 'unverified', summary: '' }),
    // The change stays the same in all rounds. It fits a replacement of '2' and nothing else.
    preparedEdit: async () => prepared('a = 2\nb = 1\n'),
    review,
    fileUri: () => URI,
    openTask: async () => undefined,
    notify: () => undefined,
  };
  const view = open({
    state: EditorState.create({ doc: TEXT, selection: { anchor: 4, head: 5 }, extensions: inlineChatExtension(ports) }),
  });
  // Looked up at each use, since the buttons come and go with the state of the chat.
  const button = (name: string) =>
    [...view.dom.querySelectorAll('button')].find(({ textContent }) => textContent === name);
  const ask = async (): Promise<void> => {
    openInlineChat(view);
    view.dom.querySelector('textarea')!.value = 'Make it two';
    // `click` does not move the focus as a real press would, so it is set by hand. The check that
    // it ends up in the text field would mean little otherwise.
    button('Ask')!.focus();
    button('Ask')!.click();
  };
  await ask();
  await expect.poll(() => button('Review the change')).toBeTruthy();
  expect(view.dom.textContent).toContain('It is two');
  expect(document.activeElement).toBe(view.dom.querySelector('textarea'));
  button('Review the change')!.click();
  await expect.poll(() => review.mock.calls.length).toBe(1);
  // Going on to the review closes the chat.
  expect(view.dom.querySelector('.inline-chat')).toBeNull();

  // The request came from revision 1, so a report about revision 2 is turned down.
  answered = { ...report, revision: '2' };
  await ask();
  await expect.poll(() => view.dom.textContent).toContain('answer can’t be used');
  // The report now tells of a 3 while the prepared change still writes a 2. They disagree, and no
  // review is offered.
  answered = { ...report, replacement: '3' };
  await ask();
  await expect.poll(() => view.dom.textContent).toContain('more than the selection');
  expect(button('Review the change')).toBeUndefined();
});

// The chat may be visible, out of the page with its editor, or gone from the editor's state when
// the failure arrives.
test.each<[string, (view: EditorView) => void]>([
  ['in sight', () => undefined],
  ['behind another tab', (view) => view.dom.remove()],
  ['without its chats', (view) => view.dispatch({ effects: StateEffect.reconfigure.of([]) })],
])('the loss of the provider is told once, with the editor %s', async (_name, leave) => {
  // Stays open until the test rejects it, so that the editor can be left while the task is
  // running.
  const { promise, reject } = Promise.withResolvers<unknown>();
  const notify = vi.fn();
  const cancel = vi.fn(async () => undefined);
  const ports = {
    supported: () => true,
    capture: () => ({ origin: { revision: '1' }, sources: [], instruction: '' }) as unknown as AssistantRequest,
    launch: async () => ({ taskId: 't', result: promise, cancel }),
    notify,
  } as unknown as InlineChatPorts;
  const view = open({ state: EditorState.create({ doc: TEXT, extensions: inlineChatExtension(ports) }) });
  openInlineChat(view);
  view.dom.querySelector('textarea')!.value = 'Make it two';
  view.dom.querySelector('button')!.click();
  // Waits until the task has been launched. The failure would otherwise come before there is a
  // running chat to leave.
  await expect.poll(() => view.dom.textContent).toContain('Open');
  leave(view);
  reject(new Error('provider_call_failed'));
  // The whole list of calls is compared, so a second message would fail the test as well.
  await expect.poll(() => notify.mock.calls).toEqual([['provider_call_failed', true]]);
  expect(view.dom.querySelector('.inline-chat')).toBeNull();
  // The task ended by itself, so there is nothing left to cancel.
  expect(cancel).not.toHaveBeenCalled();
});

// Without its action the entry is null, not a disabled element.
test('an entry is there only while its action is', () => {
  const run = vi.fn();
  expect(assistantEntry('Ask', false, run)).toBeNull();
  assistantEntry('Ask', true, run)!.click();
  expect(run).toHaveBeenCalledOnce();
});
