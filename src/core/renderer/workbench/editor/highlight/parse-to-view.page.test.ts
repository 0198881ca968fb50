/*
 * Checks that the plugin does not keep redrawing while a grammar is missing: the code block's
 * language here never finishes loading.
 */
import { markdown } from '@codemirror/lang-markdown';
import { LanguageDescription } from '@codemirror/language';
import { EditorView } from '@codemirror/view';
import { expect, it, onTestFinished } from 'vitest';
import { parseToView } from './parse-to-view.ts';

it('rests while the language of a code block is being loaded', async () => {
  const slow = LanguageDescription.of({ name: 'slow', load: () => new Promise(() => undefined) });
  let updates = 0;
  const view = new EditorView({
    doc: '```slow\ncode\n```\n',
    extensions: [markdown({ codeLanguages: [slow] }), parseToView, EditorView.updateListener.of(() => updates++)],
    parent: document.body,
  });
  onTestFinished(() => view.destroy());
  // Were each idle read to dispatch, its update would schedule the next read and the count would
  // climb.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(updates).toBeLessThan(5);
});
