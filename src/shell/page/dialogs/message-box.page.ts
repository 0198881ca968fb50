import './dialog.css';
import { CircleQuestionMark, TriangleAlert } from 'lucide-static';
import type { MessageBoxData } from '../../services/dialogs/dialog-data.ts';
import { make, makeIcon } from '../elements.ts';
import { host, readData } from './dialog-page.ts';

/**
 * Most boxes come up by themselves, over somebody who types. Keys count once none was pressed for this long: earlier ones
 * were meant for the window that had the focus before, which gets the letters.
 */
const CALM_MS = 1_000;

const { type, message, detail, buttons, defaultId, cancelId } = readData<MessageBoxData>();
const answer = (button: number): void => host.send({ button });

const made = buttons.map((label, index) =>
  make(
    'button',
    { className: index === defaultId ? 'v-btn v-primary' : 'v-btn', type: 'button', onclick: () => answer(index) },
    label,
  ),
);
document.body.className = 'dialog-box';
document.body.role = 'alertdialog';
document.body.setAttribute('aria-labelledby', 'message');
document.body.setAttribute('aria-describedby', 'detail');
document.body.append(
  make(
    'div',
    { className: 'dialog-words' },
    makeIcon(type === 'warning' ? TriangleAlert : CircleQuestionMark, `dialog-${type}`),
    make(
      'div',
      {},
      make('h1', { id: 'message', className: 'dialog-message' }, message),
      make('p', { id: 'detail', className: 'dialog-detail' }, detail),
    ),
  ),
  make('div', { className: 'dialog-buttons' }, ...made),
);
// No button: Enter and the space bar choose nothing before the person does.
document.body.tabIndex = -1;
document.body.focus();

/** An Enter that no letter follows was perhaps an answer. */
let breaks = '';
function handOn({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): void {
  if (ctrlKey || altKey || metaKey) return;
  if (key === 'Enter') breaks += '\n';
  if (key.length !== 1) return;
  host.send({ typed: breaks + key });
  breaks = '';
}

let calmFrom = performance.now() + CALM_MS;
addEventListener(
  'keydown',
  (event) => {
    if (event.timeStamp < calmFrom || event.repeat) {
      // Escape is no word that goes on: pressed again and again it still counts in the end.
      if (event.key !== 'Escape') calmFrom = event.timeStamp + CALM_MS;
      event.preventDefault();
      handOn(event);
      return;
    }
    if (event.key === 'Escape') answer(cancelId);
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
    const current = made.findIndex((button) => button === document.activeElement);
    if (current === -1 && (step || event.key === 'Tab')) {
      event.preventDefault();
      made[defaultId]?.focus();
    } else if (step) made[(current + step + made.length) % made.length]?.focus();
  },
  { capture: true },
);
