import { element } from '../kit/element.ts';
import './assistant-entry.css';

/** The button of an assistant's action; null, and so nothing to draw, while the action is not available. */
export function assistantEntry(label: string, available: boolean, run: () => unknown): HTMLButtonElement | null {
  if (!available) return null;
  const attributes = { type: 'button', class: 'ide-assistant-entry', title: label, 'aria-label': label } as const;
  return element('button', { ...attributes, onclick: () => void run() }, label);
}
