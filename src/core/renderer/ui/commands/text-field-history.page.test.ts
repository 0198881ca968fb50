/*
 * Needs a real page, since the step back relies on the browser's own history of typed text. Spies
 * stand in for the editor's routes and show which side each call reached.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { element } from '../kit/element.ts';
import { withTextFieldHistory } from './text-field-history.ts';

test('undo and redo act on the text field that has the focus, and else on the editor', async () => {
  const editor = { undo: vi.fn(), redo: vi.fn() };
  const { undo, redo } = withTextFieldHistory(editor);
  const field = element('input');
  const inEditor = element('input');
  document.body.append(field, element('div', { class: 'cm-editor' }, inEditor));
  field.focus();
  await userEvent.keyboard('a');
  undo();
  expect(field.value).toBe('');
  redo();
  expect(field.value).toBe('a');
  expect(editor.undo).not.toHaveBeenCalled();
  // An input inside the editor's element counts as the editor, and so does having no field focused
  // after the blur.
  inEditor.focus();
  undo();
  inEditor.blur();
  redo();
  expect([editor.undo, editor.redo].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  document.body.replaceChildren();
});
