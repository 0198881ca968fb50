/*
 * Builds the rows of the stack section from the controller's present threads and frames. Nothing
 * is kept between calls; clicks go back to the controller, whose new state shows when the rows are
 * built again. Each frame gets a button that selects it, and further buttons where the adapter
 * supports disassembly or restarting a frame.
 */
import type { DebugStackFrame } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import { element } from '../../kit/element.ts';
import { button, emptyRow, withFocusKey } from './controls.ts';

type DisplayPath = (path: string) => string;

/** The choice among threads where there are several, and the frames of the chosen one. */
export function stackRows(controller: DebugController, displayPath: DisplayPath): readonly HTMLElement[] {
  // Frames count only while stopped; otherwise the list is empty and the placeholder row takes its
  // place.
  const frames = controller.isStopped ? controller.callStack : [];
  // The row that Tab reaches is the active frame, or the topmost one when the active id is not in
  // the list.
  const stop = frames.find(({ id }) => id === controller.activeFrameId) ?? frames[0];
  const rows = frames.map((frame) => {
    const row = frameRow(controller, frame, displayPath);
    // Tab passes a deep stack in one row; the arrows lead to the others.
    if (frame !== stop) for (const each of row.querySelectorAll('button')) each.tabIndex = -1;
    return row;
  });
  return [
    ...(controller.threads.length > 1 ? [threadChoice(controller)] : []),
    ...(rows.length > 0 ? rows : [emptyRow(t('debug.stackOnPause'))]),
  ];
}

function threadChoice(controller: DebugController): HTMLElement {
  const options = controller.threads.map(({ id, name }) =>
    element('option', { value: id, selected: id === controller.activeThreadId }, name),
  );
  const select = element('select', { class: 'v-select debug-threads', 'aria-label': t('debug.thread') }, ...options);
  // The select element gives its value as a string, while thread ids are numbers.
  select.addEventListener('change', () => void controller.selectThread(Number(select.value)));
  return withFocusKey(select, 'thread');
}

function frameRow(controller: DebugController, frame: DebugStackFrame, displayPath: DisplayPath): HTMLElement {
  const { features } = controller;
  const { id, name, filePath, instructionPointerReference: pointer } = frame;
  const isCurrent = id === controller.activeFrameId;
  const location = filePath === undefined ? (frame.source ?? '') : `${displayPath(filePath)}:${frame.line}`;
  // Turns an asynchronous action into a click handler that returns nothing and hands a rejection
  // to the controller instead of leaving it unhandled.
  const attempt = (run: () => Promise<unknown>) => (): void =>
    void run().catch((error: unknown) => controller.reportError(error));

  const select = element(
    'button',
    {
      type: 'button',
      class: filePath === undefined ? 'debug-row debug-frame sourceless' : 'debug-row debug-frame',
      title: `${name}\n${location}`,
      'aria-current': isCurrent,
      onclick: attempt(() => controller.selectFrame(id)),
    },
    element('span', { class: 'debug-label' }, name),
    element('span', { class: 'debug-location debug-path' }, element('bdi', {}, location)),
  );
  const row = element('div', { class: isCurrent ? 'debug-frame-row current' : 'debug-frame-row' }, select);
  // The frame id in the key tells rows apart, and the prefix tells apart the buttons within one
  // row.
  withFocusKey(select, `frame-${id}`);
  if (pointer !== undefined && features.supports('disassemble')) {
    const disassemble = async (): Promise<void> => {
      // Awaited first, so that the frame is selected before its instructions are requested; if
      // selecting fails, no disassembly is requested.
      await controller.selectFrame(id);
      await features.viewDisassembly(pointer);
    };
    row.append(withFocusKey(button('≡', t('debug.disassembly'), attempt(disassemble)), `disassemble-${id}`));
  }
  if (features.supports('restartFrame')) {
    const restart = button(
      '⟲',
      t('debug.restartFrame'),
      attempt(() => features.restartFrame(id)),
    );
    // The same button stands in every row, so its accessible name includes the frame it would
    // restart.
    restart.ariaLabel = `${t('debug.restartFrame')}: ${name}`;
    row.append(withFocusKey(restart, `restart-${id}`));
  }
  return row;
}
