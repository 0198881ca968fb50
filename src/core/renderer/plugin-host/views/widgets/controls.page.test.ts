/*
 * Drives the widgets of a view through ops and real input, and checks what they draw, which events
 * the plugin gets and which violations are noted. Several tests turn on revisions: a widget acts
 * on its own state at once, but an answer made for an older state must not count. The tests
 * therefore mix late, repeated and matching ops, and compare the list of events after each step.
 */
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { expect, onTestFinished, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { child } from '../host/testing.ts';
import { SPLIT_PANE_CONFIRM_TIMEOUT_MS } from './limits.ts';
import { component, createWidgetHost, listen, texts } from './testing.ts';

test('a moved separator waits for its confirmation, and goes back without one', async () => {
  let expire = (): void => undefined;
  // Catches the confirmation timer, so that the test ends the wait by calling expire; other timers
  // go to the system clock.
  const after: typeof systemClock.after = (ms, run) =>
    ms === SPLIT_PANE_CONFIRM_TIMEOUT_MS ? ((expire = run), () => undefined) : systemClock.after(ms, run);
  const { mount, violations } = createWidgetHost({}, { clock: { ...systemClock, after } });
  const limits = { minFirstPermille: 100, minSecondPermille: 200, defaultRatioPermille: 500 };
  const split = (ratioPermille: number, splitRevision: number) =>
    ({
      op: 'split-pane',
      id: 1,
      props: { orientation: 'horizontal', ...limits, ratioPermille, splitRevision },
    }) as const;
  const children = [...child(2, 'div', 1), ...child(3, 'div', 1)];
  const view = await mount(...child(1, 'div'), split(300, 0), ...children, ...listen(1, 'split-resize'));
  const width = () => view.surface.element(2).offsetWidth;
  const told = () => view.events().map(({ data }) => `${data.ratioPermille}@${data.splitRevision}`);
  const separator = view.root.querySelector<HTMLElement>('[role=separator]')!;
  separator.focus();
  // ArrowRight moves from 300 to 320 permille. End goes to 800, the furthest that a second pane of
  // at least 200 permille allows.
  await userEvent.keyboard('{ArrowRight}{End}');
  await view.apply(split(300, 0));
  // The pane is 320 pixels wide, which is 800 permille of 400: End is drawn at once, but it is not
  // told while 320@1 waits. The op with revision 0 repeats the last confirmed state and so
  // confirms nothing.
  expect([width(), told()]).toEqual([320, ['320@1']]);
  await view.apply(split(320, 1));
  // The confirmation of revision 1 lets the waiting move out as revision 2.
  expect(told()).toEqual(['320@1', '800@2']);
  expire();
  // Without a confirmation the pane returns to the confirmed 320 permille, which is 128 of 400
  // pixels.
  expect(width()).toBe(128);
  // A confirmation that comes after the time is over still takes effect. The op with revision 0 is
  // then behind the host and is noted as a violation instead of being drawn.
  await view.apply(split(800, 2), split(500, 0));
  expect(width()).toBe(320);
  // Two pixels of 400 would be 5 permille, so the minimum of 100 applies: 40 pixels, told as
  // revision 3.
  await userEvent.dragAndDrop(separator, view.surface.element(1), { targetPosition: { x: 2, y: 20 } });
  expect([width(), told().at(-1)]).toEqual([40, '100@3']);
  await view.apply({ op: 'remove', id: 3 });
  await view.apply({ op: 'set-text', id: 2, text: 'alone' });
  expect(violations.map((each) => each.split(': ')[1])).toEqual([
    'split pane 1 drew splitRevision 0; the host is at 2',
    'split pane 1 has 1 children, not two',
  ]);
});

test('the words that the window puts into a view follow the language', async () => {
  const limits = { minFirstPermille: 100, minSecondPermille: 200, defaultRatioPermille: 500 };
  const props = { orientation: 'horizontal', ...limits, ratioPermille: 300, splitRevision: 0 } as const;
  const tree = { op: 'tree', id: 2, props: { treeId: 'none' } } as const;
  const view = await createWidgetHost().mount(
    ...child(1, 'div'),
    { op: 'split-pane', id: 1, props } as const,
    ...child(2, 'div', 1),
    ...child(3, 'div', 1),
    tree,
  );
  const words = () => [view.root.querySelector('[role=separator]')?.ariaLabel, view.surface.element(2).textContent];
  expect(words()).toEqual(['Resize the panes', 'The plugin does not provide this tree.']);
  onTestFinished(() => setLanguage('en'));
  setLanguage('ru');
  // No op was applied in between; the change of language alone replaces both texts.
  expect(words()).toEqual(['Изменить размер областей', 'Плагин не предоставляет это дерево.']);
});

test('a lane graph draws no line through its own node', async () => {
  const lanes = { laneCount: 2, lane: 0, beforeLanes: [0], afterLanes: [0, 1], parentLanes: [1], mergedFrom: [] };
  const graph = component(1, 'lane-graph', { ...lanes, marker: 'merge', accessibility: { label: 'Merge' } });
  const { root } = await createWidgetHost().mount(...child(1, 'span'), graph, graph);
  // Lane 0 lies at x 8 and lane 1 at x 20, with the node at y 12. Lane 0 goes on below, but it is
  // the node's own lane and not among the parents, so it gets no line there; the curve to parent
  // lane 1 starts at the node. The op was given twice, and three paths show that the second
  // drawing replaced the first.
  expect([...root.querySelectorAll('[role=img] path')].map((path) => path.getAttribute('d'))).toEqual([
    'M 8 0 C 8 6 8 6 8 12',
    'M 20 12 C 20 18 20 18 20 24',
    'M 8 12 C 8 18 20 18 20 24',
  ]);
});

test('a diff keeps the nodes after its rows, retires the others, and tells of its anchors', async () => {
  const { mount, violations } = createWidgetHost();
  const rows = [
    { kind: 'hunk', text: '@@' },
    { kind: 'del', oldLine: 1, text: 'old' },
    { kind: 'add', newLine: 1, text: 'new', anchor: true },
  ];
  const classes = { row: 'r', lineNumber: 'n', text: 't', anchor: 'a' };
  // Puts the node after the row with that index, counted from 0.
  const diff = (row: number, node: number) => component(1, 'diff', { rows, classes, after: [{ row, node }] });
  const nodes = [...child(1, 'div'), ...child(2, 'p', 1, 'note'), ...child(3, 'p', 1), ...child(4, 'p')];
  const view = await mount(...nodes, diff(0, 2), ...listen(1, 'diff-anchor'));
  const note = view.surface.element(2);
  // The button has the focus before the note moves from row 0 to row 1. Enter reaches it
  // afterwards only if the rows were not drawn afresh without it.
  view.root.querySelector('button')!.focus();
  await view.apply(diff(1, 2));
  await userEvent.keyboard('{Enter}');
  await userEvent.click(note);
  expect(texts(view.surface.element(1), ':scope > *')).toEqual(['@@', '1-old', 'note', '1+new+']);
  // Node 3 was a child of the diff but not named in after, so it is gone. The anchor is in the
  // third row, hence diffRow 2, and the click on the note adds no event.
  expect([view.surface.node(3), view.events().map(({ data }) => data)]).toEqual([undefined, [{ diffRow: 2 }]]);
  await view.apply(diff(1, 4));
  expect(violations.join()).toContain('node 4 is not inside the diff');
});

test('a review in an editor decides once, and never after the text has changed', async () => {
  const { mount, acknowledge } = createWidgetHost();
  const revision = { documentId: 'd', documentRevision: '1', artifactDigest: 'x' };
  const review = (current: object | null, ...ids: string[]) =>
    component(2, 'inline-diff-review', {
      revision,
      current,
      hunks: ids.map((id) => ({ id, before: 'a', after: 'b' })),
      labels: { accept: 'Yes', discard: 'No', stale: 'Stale' },
      placement: { kind: 'editor', nodeId: 1 },
    });
  const view = await mount(
    { op: 'create-editor', id: 1, language: 'plain', highlight: {}, value: 'a' },
    { op: 'insert', id: 1, parent: 0 },
    ...child(2, 'div'),
    review(revision, 'one', 'two'),
  );
  // The review belongs to node 2, but its placement puts the hunks into the editor of node 1,
  // where the buttons are looked up.
  const accept = (id: string) => view.root.querySelector<HTMLElement>(`.cm-editor [data-hunk=${id}] button`)!;
  accept('one').focus();
  // The second Enter comes before the first decision is acknowledged and must not send another.
  await userEvent.keyboard('{Enter}{Enter}');
  expect(view.events().map(({ data }) => data.inlineDiffDecision)).toEqual([
    { ...revision, hunkId: 'one', decision: 'accept' },
  ]);
  acknowledge(view.events()[0]!, { inlineDiffOutcome: 'applied' });
  await expect.poll(() => view.root.textContent).toContain('Accepted');

  // The text changes while the review still names the old revision, so the hunks are stale and the
  // click sends nothing.
  await view.apply({ op: 'editor-set-text', id: 1, text: 'b' }, review(revision, 'one', 'two'));
  accept('two').click();
  expect([view.events().length, texts(view.root, '.plugin-review-stale')]).toEqual([1, ['Stale']]);
  // A further review op clears the stale mark, and the same button decides again.
  await view.apply(review(revision, 'two'));
  accept('two').click();
  expect([view.events().length, texts(view.root, '.plugin-review-stale')]).toEqual([2, ['']]);
  // Null props remove the review, and what is left is the editor's own text.
  await view.apply(component(2, 'inline-diff-review', null));
  expect(view.root.textContent).toBe('b');
});

test('suggestions show for the text that they were made for, and keep their keys from the view', async () => {
  const view = await createWidgetHost().mount(
    ...child(1, 'input'),
    ...listen(1, 'input', 'suggestion'),
    ...listen(0, 'keydown'),
  );
  const field = view.surface.element(1) as HTMLInputElement;
  const items = ['Brest', 'Bremen'].map((name) => ({ id: name, label: name, insertText: name }));
  const suggest = (inputRevision: unknown) =>
    view.apply(component(1, 'suggestions', { inputRevision, replaceFrom: 0, replaceTo: 2, items }));
  const shown = () => texts(view.root, ':popover-open [role=option]');
  await userEvent.type(field, 'Br');
  // Typing two letters brings the field to revision 2, so suggestions for revision 1 are not
  // shown.
  await suggest(1);
  expect(shown()).toEqual([]);
  await suggest(view.events('input').at(-1)!.data.inputRevision);
  expect(shown()).toEqual(['Brest', 'Bremen']);
  await userEvent.keyboard('{Escape}');
  expect(shown()).toEqual([]);
  // Escape closed the list but left the text alone, so the same revision may open it again.
  await suggest(2);
  await userEvent.keyboard('{ArrowDown}{Enter}');
  // ArrowDown moves from Brest to Bremen, and Enter replaces characters 0 to 2. The view hears the
  // two typed letters, but not Escape, ArrowDown or Enter, which the open list used up.
  expect([field.value, view.events('keydown').map(({ data }) => data.key)]).toEqual(['Bremen', ['B', 'r']]);
  const choice = { suggestionId: 'Bremen', inputRevision: 2, replaceFrom: 0, replaceTo: 2 };
  expect(view.events('suggestion').map(({ data }) => data)).toEqual([choice]);
});
