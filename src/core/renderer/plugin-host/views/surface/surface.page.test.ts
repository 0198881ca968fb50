import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { child, createTestViewHost } from '../host/testing.ts';
import type { OwnDocumentBinding } from './contract.ts';

const attr = (id: number, name: string, value: string | null): PluginViewOp => ({ op: 'attr', id, name, value });
const listen = (id: number, ...types: PluginViewOp<'listen'>['type'][]): PluginViewOp[] =>
  types.map((type) => ({ op: 'listen', id, type }));
const EDITOR = { op: 'create-editor', id: 1, language: 'plain', highlight: {}, value: '' } as const;

test.each<[PluginViewOp, string]>([
  [attr(2, 'type', 'submit'), 'a plugin button is always type=button'],
  [attr(3, 'type', 'file'), 'input type file is not allowed'],
  [attr(1, 'type', 'a'), 'type is not an attribute of div'],
  [attr(1, 'id', 'two words'), 'id value is not a valid identifier'],
  [attr(1, 'aria-owns', 'a #b'), 'aria-owns value is not a list of identifiers'],
  [{ op: 'prop', id: 1, name: 'width', value: 1 }, 'width is a property of a canvas only'],
  [{ op: 'prop', id: 4, name: 'width', value: 1.5 }, 'width is not a canvas size'],
  [{ op: 'prop', id: 3, name: 'checked', value: 'yes' }, 'checked must be a boolean'],
  [{ op: 'create', id: 2, tag: 'p' }, 'node 2 exists already'],
  [{ op: 'insert', id: 1, parent: 2 }, 'node 1 cannot be moved into itself'],
  [{ op: 'focus', id: 9 }, 'node 9 does not exist'],
  [{ op: 'secret', id: 3, handle: 'key' }, 'a secret draft binds to a password input or a masked textarea only'],
  [{ op: 'svg', id: 1, svg: '<html/>' }, 'Invalid SVG document'],
])('%j fails its view alone', async (op, reason) => {
  const { mount, violations, posted } = createTestViewHost();
  const other = await mount(...child(1, 'p', 0, 'fine'));
  const view = await mount(
    ...child(1, 'div'),
    ...child(2, 'button', 1),
    ...child(3, 'input'),
    ...child(4, 'canvas'),
    ...listen(2, 'click'),
  );
  const [frame, button] = [view.root.parentElement!, view.surface.element(2)];
  await view.apply(op, attr(1, 'type', 'never reached'));
  await expect.poll(() => frame.querySelector('[role="alert"]')?.textContent).toContain('Sample: the plugin failed');
  expect(violations).toEqual([`sample/${view.viewId}: view operation ${op.op} refused: ${reason}`]);
  button.click();
  expect(posted.filter(({ type }) => type === 'view-event')).toEqual([]);
  expect(other.root.textContent).toBe('fine');
});

test('ids, data names, styles and drawings reach nothing outside the view', async () => {
  const rules = 'body, .plugin-view { display: none }';
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" onload="x()"><style>${rules}</style><script>x()</script><image href="https://a.test/"/></svg>`;
  const { surface, root } = await createTestViewHost().mount(
    ...child(1, 'div'),
    attr(1, 'aria-controls', ' a  b '),
    attr(1, 'data-plugin-view', 'x'),
    attr(1, 'style', 'color: red; background: url(https://a.test/)'),
    { op: 'svg', id: 1, svg },
  );
  const node = surface.element(1);
  expect(node.getAttribute('aria-controls')).toBe(`${surface.scope}-a ${surface.scope}-b`);
  expect([node.dataset['pluginView'], node.style.color, node.style.backgroundImage]).toEqual([
    undefined,
    'red',
    'none',
  ]);
  expect(node.querySelector('.plugin-view-svg')!.shadowRoot!.innerHTML).not.toMatch(/x\(\)|a\.test/);
  expect(root.checkVisibility()).toBe(true);
});

test('a tree that is built from its leaves up is no deeper than any other', async () => {
  const { mount, violations } = createTestViewHost();
  const view = await mount({ op: 'create', id: 1, tag: 'div' });
  const wrap = (id: number): PluginViewOp[] => [
    { op: 'create', id: id + 1, tag: 'div' },
    { op: 'insert', id, parent: id + 1 },
  ];
  await view.apply(...Array.from({ length: 300 }, (_, index) => wrap(index + 1)).flat());
  expect(violations).toEqual([expect.stringContaining('nested too deeply')]);
});

test('a redraw retires what it replaces, and keeps the scroll position unless the plugin sets it', async () => {
  const drawing = [
    ...child(1, 'div'),
    attr(1, 'style', 'flex: none; height: 900px; width: 900px'),
    ...child(2, 'button', 1),
    ...listen(2, 'click'),
    { ...EDITOR, id: 3 },
    { op: 'insert', id: 3, parent: 1 } as const,
  ];
  const { mount, violations } = createTestViewHost();
  const view = await mount(...drawing);
  const [button, editor] = [view.surface.element(2), view.surface.editorView(3)!];
  const destroyed = vi.spyOn(editor, 'destroy');
  view.root.scrollTo(70, 80);
  await view.apply({ op: 'set-text', id: 0, text: '' });
  view.root.getBoundingClientRect();
  await view.apply(...drawing, { op: 'prop', id: 0, name: 'scrollTop', value: 5 });
  button.click();
  expect([violations, view.events(), destroyed.mock.calls.length]).toEqual([[], [], 1]);
  expect([view.root.scrollLeft, view.root.scrollTop]).toEqual([70, 5]);
});

test('no event, on the field or around it, tells what is typed or pasted into a secret field', async () => {
  const { mount, secretDrafts } = createTestViewHost();
  const view = await mount(
    ...child(1, 'textarea'),
    { op: 'secret', id: 1, handle: 'key' },
    ...listen(0, 'keydown', 'keyup', 'input', 'paste', 'select', 'click'),
  );
  const field = view.surface.element(1) as HTMLTextAreaElement;
  await userEvent.type(field, 'zq{ArrowUp}{Shift>}Z{/Shift}{Backspace}');
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', 'zq');
  field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  field.select();
  const told = view.events().map(({ data }) => data);
  expect(told.every(({ secretDraft }) => secretDraft?.handle === 'key')).toBe(true);
  expect(JSON.stringify(told)).not.toMatch(/"value"|"selection|clipboardText|"[zq]+"|Key[ZQ]/);
  expect([told.flatMap(({ key = [] }) => key), view.surface.selectionText()]).toEqual([['ArrowUp', 'ArrowUp'], '']);
  await view.apply({ op: 'secret', id: 1, handle: null });
  expect([field.value, secretDrafts.use('key', (value) => value)]).toEqual(['', 'zq']);
});

test('once a secret is stored, its field takes the next one', async () => {
  const { mount, secretDrafts } = createTestViewHost();
  const view = await mount(
    ...child(1, 'textarea'),
    { op: 'secret', id: 1, handle: 'key', normalize: 'trim' },
    ...listen(1, 'input'),
  );
  const field = view.surface.element(1) as HTMLTextAreaElement;
  await userEvent.type(field, 'first');
  secretDrafts.applyMainState({ handle: 'key', state: 'released' });
  expect(field.value).toBe('');
  await userEvent.type(field, 'next ');
  expect(view.events().at(-1)?.data.secretDraft).toMatchObject({ handle: 'key', present: true });
  expect(secretDrafts.use('key', (value) => value)).toBe('next');
});

test('a protected leaf is shown in its own view only, and comes back neither as a value nor as a selection', async () => {
  const { mount, refs } = createTestViewHost();
  const view = await mount(
    ...child(1, 'p', 0, 'before '),
    ...child(2, 'p'),
    ...child(3, 'select'),
    ...child(4, 'option', 3),
    ...listen(3, 'click'),
  );
  const other = await mount(...child(2, 'p'));
  const { dto: ref } = refs.mint('SensitiveTextRef', (handle, revision) => ({
    dto: { handle, revision, present: true, class: 'credential' as const },
    payload: { values: ['yes'] },
    scope: view.viewId,
  }));
  const show = (id: number): PluginViewOp => ({
    op: 'host-text',
    id,
    ref,
    leaf: 0,
    format: 'yaml-scalar',
    prefix: 'k: ',
    emptyText: '-',
  });
  await Promise.all([view.apply(show(2), show(4)), other.apply(show(2))]);
  const shown = [view, other].map(({ surface }) => surface.element(2).firstElementChild!.shadowRoot!.textContent);
  expect(shown).toEqual(['k: "yes"', '-']);
  view.surface.element(3).click();
  getSelection()!.selectAllChildren(view.root);
  expect([view.events()[0]?.data.value, view.surface.selectionText()]).toEqual(['', 'before ']);
});

test('a view takes the caret only while it has it or the person acts, and never under a menu', async () => {
  const { mount, container, actions } = createTestViewHost();
  const redraw: PluginViewOp[] = [{ op: 'set-text', id: 0, text: '' }, ...child(1, 'input'), { op: 'focus', id: 1 }];
  const outside = container();
  outside.tabIndex = 0;
  outside.focus();
  const view = await mount(...redraw);
  const hasCaret = (): boolean => document.activeElement === view.surface.element(1);
  expect(hasCaret()).toBe(false);
  view.surface.element(1).focus();
  await view.apply(...redraw);
  expect(hasCaret()).toBe(true);
  outside.focus();
  outside.role = 'menu';
  actions.beginGesture();
  await view.apply(...redraw);
  expect(hasCaret()).toBe(false);
  outside.role = null;
  await view.apply(...redraw);
  expect(hasCaret()).toBe(true);
});

test('a drop is posted only with an accepted type', async () => {
  const view = await createTestViewHost().mount({
    op: 'listen',
    id: 0,
    type: 'drop',
    options: { acceptDrag: ['text/uri-list'] },
  });
  for (const type of ['text/plain', 'text/uri-list']) {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData(type, 'a:b');
    view.root.dispatchEvent(new DragEvent('drop', { dataTransfer, cancelable: true }));
  }
  expect(view.events().map(({ data }) => [data.dragType, data.dragValue])).toEqual([['text/uri-list', 'a:b']]);
});

test('local tabs switch by arrows, and keep the choice until the plugin counts its revision up', async () => {
  const items = ['a', 'b'].map((key) => ({ key, trigger: `${key}-tab`, panel: `${key}-panel` }));
  const tabs = (revision: number): PluginViewOp => ({
    op: 'host-component',
    id: 0,
    version: 1,
    component: 'local-controls',
    props: { kind: 'tabs', revision, items, selected: 'a' },
  });
  const names = ['a-tab', 'b-tab', 'a-panel', 'b-panel'];
  const view = await createTestViewHost().mount(
    tabs(1),
    ...names.flatMap((name, at) => [...child(at + 1, at < 2 ? 'button' : 'p', 0, name), attr(at + 1, 'id', name)]),
  );
  const shown = (): unknown => view.root.querySelector('p:not([hidden])')?.textContent;
  view.surface.element(1).focus();
  await userEvent.keyboard('{ArrowLeft}');
  await view.apply(tabs(1));
  expect([shown(), document.activeElement?.textContent]).toEqual(['b-panel', 'b-tab']);
  await view.apply(tabs(2));
  expect(shown()).toBe('a-panel');
});

test("a plugin's edit leaves the editor's caret and undo steps, and is not told back to it", async () => {
  const view = await createTestViewHost().mount(
    { ...EDITOR, value: 'one\r\n', changes: true, keys: ['Enter'] },
    { op: 'insert', id: 1, parent: 0 },
  );
  const editor = view.surface.editorView(1)!;
  editor.focus();
  await userEvent.keyboard('x{Enter}');
  await view.apply({ op: 'editor-set-text', id: 1, text: 'xone\r\ntwo' });
  expect([editor.state.selection.main.head, view.events('input').length]).toEqual([1, 1]);
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(editor.state.doc.toString()).toBe('one\r\ntwo');
});

test("an editor writes into its document, and shows the document's text again when that refuses", async () => {
  const { host, mount } = createTestViewHost();
  const apply = vi.fn<OwnDocumentBinding['apply']>().mockReturnValueOnce(5).mockThrow(new Error('stale'));
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const binding = {
    text: 'a',
    revision: 4,
    language: 'plain',
    apply,
    current: () => ({ text: 'theirs', revision: 9 }),
    subscribe: () => ({ dispose: vi.fn() }),
  };
  host.join('documents' as never, { surfacePorts: () => ({ ownDocument: () => binding }) } as never);
  const view = await mount({
    ...EDITOR,
    changes: true,
    document: { handle: 'h'.repeat(43), revision: 'r'.repeat(43) },
  });
  const editor = view.surface.editorView(1)!;
  for (const insert of ['b', 'c']) editor.dispatch({ changes: { from: 1, insert } });
  expect(apply.mock.calls).toEqual([
    [[{ from: 1, to: 1, insert: 'b' }], 4],
    [[{ from: 1, to: 1, insert: 'c' }], 5],
  ]);
  expect([editor.state.doc.toString(), view.events('input').length, warn.mock.calls.length]).toEqual(['theirs', 1, 1]);
  warn.mockRestore();
});
