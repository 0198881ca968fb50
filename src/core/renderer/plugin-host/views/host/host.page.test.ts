/*
 * Drives a view host in a real browser page, with a test double in the worker's place: messages go
 * in through `send`, and the posted ones are read back with `messages`. The cases cover panel
 * mounting, sliced publications, event delivery, overlay keys and the plugin's dialog. Most of
 * them compare whole lists, so an extra message fails a test as surely as a lacking one. Where a
 * deadline matters, the test clock is advanced by hand.
 */
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { describe, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { openShell } from '../../../ui/dialogs/dialog-shell.ts';
import { element } from '../../../ui/kit/element.ts';
import { PLUGIN_VIEW_MOUNT_DEADLINE_MS, VIEW_EVENT_DEADLINE_MS } from './limits.ts';
import { child, createTestViewHost } from './testing.ts';

const resultSchema = { type: 'object', properties: { name: { type: 'string', maxLength: 8 } } };
const contributes = {
  views: [
    { id: 'notes', surface: 'panel', title: 'Notes', icon: 'search' },
    { id: 'form', surface: 'dialog', title: 'Form', resultSchema },
  ],
};

test('a declared panel is bound once, mounted when it gets a body, and fails when its mount is never answered', async () => {
  const clock = createTestClock();
  const { host, send, panels, violations, container, messages } = createTestViewHost({ contributes, clock });
  // The second "notes" must pass silently: the only violation expected is the one for "other",
  // which the manifest does not declare.
  for (const panelId of ['notes', 'notes', 'other']) send({ type: 'panel-register', panelId });
  expect([violations, host.capacityHolds()]).toEqual([
    ['sample registered an undeclared side panel: other'],
    ['provider'],
  ]);
  const body = container();
  panels.get('notes')!.render(body);
  // Rendering the body posts the mount, so a view and an open call now join the registration among
  // the holds.
  expect([host.capacityHolds(), body.querySelectorAll('.v-load-bar').length]).toEqual([
    ['view', 'provider', 'call'],
    1,
  ]);
  await clock.advance(PLUGIN_VIEW_MOUNT_DEADLINE_MS);
  // The answer is a success but comes after the deadline, so the failure text must stay.
  send({ type: 'view-mount-result', viewId: messages('view-mount')[0]!.viewId, ok: true });
  expect(body.textContent).toBe('The view can’t be shown. Sample: the plugin did not draw it in time');
  await host.dispose();
  expect([panels.size, body.innerHTML, host.capacityHolds(), messages('view-disposed')]).toEqual([0, '', [], []]);
});

test('a publication is finished and acknowledged once, when all its slices are applied, and only for a view that stands', async () => {
  const frames = { schedule: (run: () => void) => void requestAnimationFrame(run) };
  const { host, mount, send, messages } = createTestViewHost({ frames });
  const { viewId, surface, root } = await mount();
  const sizes: number[] = [];
  surface.join({ afterApply: () => sizes.push(root.childElementCount) });
  // Each call makes 300 paragraphs with consecutive ids, enough to be spread over several frames.
  const rows = (first: number) => Array.from({ length: 300 }, (_, at) => child(first + at, 'p')).flat();
  send({ type: 'view-ops', viewId, batchId: 'b1', batchEnd: false, ops: rows(1) });
  // Repeats ids 1 to 300 under another mount id and must add nothing. The count of 600 below is
  // 300 from the first part of b1 and 300 from its last.
  send({ type: 'view-ops', viewId, mountId: 'mount:0', ops: rows(1) });
  send({ type: 'view-ops', viewId, batchId: 'b1', batchEnd: true, ops: rows(301) });
  await host.whenApplied(viewId);
  send({ type: 'view-ops', viewId, batchId: 'b2', batchEnd: true, ops: rows(601) });
  // The wait has to begin before the unmount, to show that one already under way is rejected.
  // Batch b2 then gets neither an `afterApply` nor an acknowledgement.
  const late = host.whenApplied(viewId);
  host.unmount(viewId);
  await expect(late).rejects.toThrow('invalid_view_id');
  expect([sizes, messages('view-publication-applied')]).toEqual([
    [600],
    [{ type: 'view-publication-applied', viewId, batchId: 'b1' }],
  ]);
});

test('of a continuous event only the newest waits, and it goes before a click, which alone is a gesture', async () => {
  const clock = createTestClock();
  const { mount, actions, acknowledge } = createTestViewHost({ clock });
  const view = await mount(
    { op: 'listen', id: 0, type: 'pointermove' },
    { op: 'listen', id: 0, type: 'click', options: { actionSlots: ['clipboard', 'terminal-launch'] } },
  );
  const fire = (type: string, ...places: number[]) =>
    places.map((clientX) => view.root.dispatchEvent(new PointerEvent(type, { clientX })));
  // Move 1 is posted at once. While it is unanswered 2 and 3 arrive, and 3 takes the place of 2;
  // the acknowledgement then lets 3 go.
  fire('pointermove', 1, 2, 3);
  acknowledge(view.events()[0]!);
  fire('pointermove', 4, 5);
  expect(actions.acting()).toBe(false);
  // Move 5 is still waiting behind the unanswered 3. The click pushes it out first, so the plugin
  // sees 1, 3, 5, 6 in the order in which they happened.
  fire('click', 6);
  expect(view.events().map(({ data }) => data.clientX)).toEqual([1, 3, 5, 6]);
  const invocation = view.events('click')[0]!.requestId;
  // The plugin has no right to the one, and did not ask for the other.
  for (const slot of ['terminal-launch', 'dialog'] as const) expect(actions.hold(slot, { invocation })).toBeNull();
  expect(actions.hold('clipboard', { invocation })).not.toBeNull();
  // Nothing has acknowledged the events before it, so 7 is posted only because their deadline
  // passes.
  fire('pointermove', 7);
  await clock.advance(VIEW_EVENT_DEADLINE_MS);
  expect(view.events().at(-1)?.data.clientX).toBe(7);
});

test('an overlay hears no character that is typed elsewhere, and nothing under a dialog or after its end', async () => {
  const { send, answerMount, container, messages } = createTestViewHost();
  const foreign = container().appendChild(element('input'));
  send({ type: 'overlay-open', localId: 'picker' });
  send({ type: 'document-keys', events: ['keydown'], stopPropagationKeys: [] });
  const { surface } = await answerMount([
    ...child(1, 'input'),
    ...child(2, 'textarea'),
    { op: 'secret', id: 2, handle: 'k' },
  ]);
  const press = (target: Element, ...keys: string[]) =>
    keys.map((key) => target.dispatchEvent(new KeyboardEvent('keydown', { key })));
  // In a field outside the plugin, "p" and the dead key count as typing and are withheld, while
  // Escape is passed on.
  press(foreign, 'p', 'Dead', 'Escape');
  // Element 2 was made a secret field by the operation above, so even the plugin's own overlay
  // does not hear "s". The plain input on the next line does pass on its "o".
  press(surface.element(2), 's');
  press(surface.element(1), 'o');
  const shell = openShell({ title: 'Question' });
  press(shell.box, 'Enter');
  shell.close();
  send({ type: 'overlay-close', localId: 'picker' });
  press(foreign, 'F2');
  expect(messages('document-key').map(({ data }) => data.key)).toEqual(['Escape', 'o']);
  expect(document.querySelector('.plugin-overlay')).toBeNull();
});

describe("a plugin's dialog", () => {
  // The opener takes the focus before the dialog opens, so that the tests can check that it gets
  // it back. `outcomes` is a function because the messages must be read afresh after each step.
  async function openForm() {
    const clock = createTestClock();
    const made = createTestViewHost({ contributes, clock });
    const opener = made.container().appendChild(element('button'));
    opener.focus();
    const ref = made.host.dialog.open('form', {}, () => undefined);
    const { surface } = await made.answerMount([...child(1, 'input'), ...child(2, 'button', 0, 'OK')]);
    const outcomes = () => made.messages('dialog-closed').map(({ outcome, result }) => [outcome, result]);
    return { ...made, clock, opener, ref, surface, outcomes };
  }

  test('is submitted only from an action and with a result that fits, and stays up after a refusal', async () => {
    const { host, ref, actions, outcomes, opener } = await openForm();
    const { dialog } = host;
    expect(() => dialog.open('form', {}, () => undefined)).toThrow('dialog_already_open');
    expect(() => dialog.close(ref, 'cancel', 1)).toThrow('invalid_dialog_result: a cancel carries no result');
    // An empty result fits the schema, which requires no member, so this refusal can only come
    // from the lacking gesture.
    expect(() => dialog.close(ref, 'submit', {})).toThrow('consent_required');
    actions.beginGesture();
    // A number where the schema wants a string is refused, but the gesture is not used up: the
    // next submit succeeds without a new one.
    expect(() => dialog.close(ref, 'submit', { name: 4 })).toThrow('does not match the declared resultSchema');
    dialog.close(ref, 'submit', { name: 'a' });
    expect([outcomes(), document.activeElement]).toEqual([[['submit', { name: 'a' }]], opener]);
    expect(() => dialog.close(ref, 'cancel', null)).toThrow('no dialog of this plugin is open');
  });

  test('keeps Tab inside, and leaves Escape to a popup or a question above it', async () => {
    const { surface, outcomes } = await openForm();
    // Going backwards must reach the last control, the button, and the Tab after it must wrap
    // round to the input.
    await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
    expect(document.activeElement).toBe(surface.element(2));
    await userEvent.keyboard('{Tab}');
    expect(document.activeElement).toBe(surface.element(1));
    // Plays a popup that takes Escape for itself. It listens once only, so the later presses get
    // through.
    surface.element(1).addEventListener('keydown', (event) => event.stopImmediatePropagation(), { once: true });
    await userEvent.keyboard('{Escape}');
    const question = openShell({ title: 'Sure?', onCancel: () => question.close() });
    const yes = question.box.appendChild(element('button'));
    question.box.focus();
    await userEvent.keyboard('{Tab}');
    expect(document.activeElement).toBe(yes);
    // This Escape belongs to the question, whose `onCancel` closes it. The form has no outcome
    // yet, and only the next press dismisses it.
    await userEvent.keyboard('{Escape}');
    expect([outcomes(), yes.isConnected]).toEqual([[], false]);
    await userEvent.keyboard('{Escape}');
    expect(outcomes()).toEqual([['dismissed', null]]);
  });

  test('that runs out under a question leaves the window covered until the question ends', async () => {
    const { clock, outcomes, opener } = await openForm();
    const question = openShell({ title: 'Sure?' });
    // Ten minutes pass, and the form is dismissed while the question is still open.
    await clock.advance(10 * 60_000);
    // The opener's container must still be inert, since the question needs the window covered.
    // Closing the question lifts that and returns the focus to the opener.
    expect([outcomes(), opener.closest('[inert]')]).toEqual([[['dismissed', null]], opener.parentElement]);
    question.close();
    expect(document.activeElement).toBe(opener);
  });

  test('goes without a word when its plugin stops', async () => {
    const { host, outcomes } = await openForm();
    await host.dispose();
    // No `dialog-closed` message is posted, not even a dismissal, yet the modal must be gone from
    // the page.
    expect([outcomes(), document.querySelector('.app-modal')]).toEqual([[], null]);
  });
});
