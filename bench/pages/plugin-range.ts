/*
 * Times the replacement of one character in a text of 5 MiB, once through a plugin's write target
 * and once by a bare dispatch on the same editor.
 */
import '#core/renderer/plugin-host/editor/editor.css';
import { history } from '@codemirror/commands';
import { EditorView } from '@codemirror/view';
import { writeTargetOf } from '#core/renderer/plugin-host/editor/write-target.ts';
import type { EditorHandle } from '#core/renderer/workbench/editor/contract.ts';
import type { Tab } from '#core/renderer/workbench/tabs/contract.ts';

const LINE = `${'word '.repeat(12)}end\n`;
const TIMES = 200;
/**
 * A line has 64 characters, so the division is exact and gives 81,920 lines.
 */
const doc = LINE.repeat((5 * 1024 * 1024) / LINE.length);
const view = new EditorView({ parent: document.body, doc, extensions: history() });

/**
 * Answers the mean time of a call in milliseconds. What `replace` returns is not awaited, so only
 * its synchronous part counts.
 */
const timed = (replace: (text: string) => unknown) => async (): Promise<number> => {
  const start = performance.now();
  for (let time = 0; time < TIMES; time++) replace(String(time % 10));
  return (performance.now() - start) / TIMES;
};
/**
 * A target is made for each replacement, so its making is part of the measured time.
 */
const target = () => writeTargetOf({} as Tab, { view } as EditorHandle, async () => true);

Object.assign(window, {
  actions: {
    plugin: timed((text) => target().replaceRange(100, 101, text)),
    bare: timed((insert) => view.dispatch({ changes: { from: 100, to: 101, insert } })),
  },
});
