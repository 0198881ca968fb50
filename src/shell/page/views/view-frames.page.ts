// Runs in the shell's world of a window's page when that gets its first view.
import { VIEW_FRAMES_GLOBAL, type ViewFrames } from '../../wire/view-notes.ts';
import { pressedAt } from '../pressed-keys.ts';
import { LateKeys } from './late-keys.ts';

declare const scheduler: {
  postTask(task: () => void, options: { priority: 'user-blocking'; delay: number }): Promise<void>;
};

/** Above all that a page draws in its flow; below its sashes, menus and dialogs. */
const LAYER = 45;

// The page can't reach frames in a closed tree, not even through `window.frames`.
const host = document.documentElement.appendChild(document.createElement('div'));
const root = host.attachShadow({ mode: 'closed' });
host.style.cssText = `position: fixed; top: 0; left: 0; z-index: ${LAYER}`;
const frames = new Map<number, HTMLIFrameElement>();

// A frame would swallow the moves of whatever is dragged across it.
const letPass = (isDragging: boolean) => (): void => {
  host.style.pointerEvents = isDragging ? 'none' : '';
};
const pressed = (event: PointerEvent): void => {
  letPass(event.buttons !== 0 && event.target !== host)();
  if (event.type !== 'pointerdown' || !event.isTrusted) return;
  pressAt = pressedAt(event);
  setTimeout(() => (pressAt = null));
};
for (const type of ['pointerdown', 'pointermove', 'pointerup'] as const) window.addEventListener(type, pressed, true);
window.addEventListener('dragend', letPass(false), true);

/**
 * For some seconds after a click in a view its page may take the keyboard. That ends as soon as the person has it elsewhere:
 * a field without a picker uses up what the click allowed, in all frames.
 */
function endActivation(): void {
  if (!navigator.userActivation.isActive) return;
  document.createElement('input').showPicker();
}

/** By then a page has heard that the keyboard is elsewhere. */
const HEARD_MS = 1_000;
/** By then what a click in a page allowed is over, and it may not take the keyboard any more. */
const ALLOWED_MS = 6_000;
/** By then a view has told of a press that no pointer led to, such as one of a finger. */
const TOLD_MS = 100;
let returnedAt = Number.NEGATIVE_INFINITY;
/** The press that is being handled. */
let pressAt: number | null = null;
/** When the person last went from a view to the window's own page. */
let leftAt = 0;
/** The view that has the keyboard. */
let holder: Element | null = null;
/** It took the keyboard by itself. */
let isTaken = false;
/** Where the pointer lay when the keyboard came back: a person who goes to a page moves it there, and presses. */
let pointed: Element | null = null;
let focused: HTMLElement | null = null;
const follow = ({ target }: FocusEvent): void => {
  if (target !== host && target instanceof HTMLElement) focused = target;
};
window.addEventListener('focusin', follow, true);
window.addEventListener('focus', () => {
  endActivation();
  returnedAt = performance.now();
  if (!isTaken) leftAt = pressAt ?? Date.now();
  isTaken = false;
  pointed = root.querySelector(':hover');
  // Its page may have got keys that were pressed since the click here.
  if (holder?.isConnected) lateKeys.wait();
  holder = null;
});
const lateKeys = new LateKeys(() => root.activeElement === null);
const mayLeave = (): void => void (returnedAt = Number.NEGATIVE_INFINITY);
window.addEventListener('keydown', ({ key }) => key === 'Tab' && mayLeave(), true);
window.addEventListener('blur', () => {
  const frame = root.activeElement;
  holder = frame;
  const late = performance.now() - returnedAt;
  const isPressed = frame?.matches(':hover') && (frame !== pointed || late > HEARD_MS);
  if (!frame || isPressed || late > ALLOWED_MS) return;
  isTaken = true;
  // The page has moved the focus within itself, and taken the keyboard along. Nobody gets it while it moves.
  const takeBack = (): void => {
    if (isTaken && root.activeElement === frame) focused?.focus();
  };
  void scheduler.postTask(takeBack, { priority: 'user-blocking', delay: late > HEARD_MS ? TOLD_MS : 0 });
});

const viewFrames: ViewFrames = {
  add(id, attributes) {
    const frame = document.createElement('iframe');
    for (const [name, value] of Object.entries(attributes)) frame.setAttribute(name, value);
    Object.assign(frame.style, { position: 'fixed', border: '0', visibility: 'hidden' });
    frame.inert = true;
    frames.set(id, root.appendChild(frame));
    return frame;
  },
  place(id, x, y, width, height, visible) {
    const frame = frames.get(id);
    if (!frame) return;
    const size = { width: `${width}px`, height: `${height}px` };
    Object.assign(frame.style, { left: `${x}px`, top: `${y}px`, ...size, visibility: visible ? 'visible' : 'hidden' });
    if (!visible && root.activeElement === frame) frame.blur();
    frame.inert = !visible;
  },
  focus(id) {
    mayLeave();
    frames.get(id)?.focus();
  },
  pressed(id, at) {
    if (at > leftAt && root.activeElement === frames.get(id)) isTaken = false;
  },
  leftAt: (id) => (!isTaken && root.activeElement === frames.get(id) ? null : leftAt),
  wait: (keys) => lateKeys.wait(keys),
  type: () => lateKeys.type(),
  remove(id) {
    frames.get(id)?.remove();
    frames.delete(id);
    lateKeys.type();
  },
};
Object.assign(globalThis, { [VIEW_FRAMES_GLOBAL]: viewFrames });
