import './dialog.css';
import { CircleQuestionMark, TriangleAlert } from 'lucide-static';
import type { MessageBoxData } from '../../services/dialogs/dialog-data.ts';
import { make, makeIcon } from '../elements.ts';
import { host, readData } from './dialog-page.ts';

/** Keys pressed this early were meant for the window that had the focus before. */
const DEAF_MS = 300;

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
made[defaultId]?.focus();

addEventListener(
  'keydown',
  (event) => {
    if (event.timeStamp < DEAF_MS || event.repeat) {
      event.preventDefault();
      return;
    }
    if (event.key === 'Escape') answer(cancelId);
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
    if (!step) return;
    const current = made.findIndex((button) => button === document.activeElement);
    made[(current + step + made.length) % made.length]?.focus();
  },
  { capture: true },
);
