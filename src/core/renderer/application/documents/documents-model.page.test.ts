/*
 * Plays random runs of typing, undoing, saving, foreign writes and restarts on a test disk, and
 * checks after each step that no typed word has vanished. Two ledgers carry the state: words that
 * are in no file yet, and foreign text that no editor has shown. The steps fill them, and the
 * checks at the end of a step strike out what has arrived. Seeded dice repeat the same choices for
 * a seed, and the log of steps goes into the failure messages.
 */
import { undo } from '@codemirror/commands';
import { afterEach, expect, test } from 'vitest';
import type { EditorHandle } from '../../workbench/editor/contract.ts';
import { closeTestWindows, openTestWindow, TestDisk, type TestWindow } from '../tabs/testing.ts';

afterEach(closeTestWindows);

const FILES = ['/p/a', '/p/b'];
const STEPS = 60;

/** The same numbers for the same seed. */
function dice(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // The product stays below 2^53, so the arithmetic is exact. With seed 7919 the first state is
    // 382258049, and below 2 that gives 1: the first run begins with `/p/b`.
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

const pause = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * A person types, undoes and saves, other programs write the same files, and the window starts anew. What was typed stays
 * until the person gives it up, and nothing that the person has not seen is replaced unasked.
 */
test.each(Array.from({ length: 5 }, (_, index) => index + 1))('no text is lost by random work %i', async (seed) => {
  const roll = dice(seed * 7919);
  const disk = new TestDisk();
  for (const file of FILES) disk.files.set(file, `${file}\n`);
  disk.startup = { folder: '/p', isAlone: false };
  const done: string[] = [];
  /** What was typed and is in no file yet. */
  const unsaved = new Map(FILES.map((file) => [file, new Set<string>()]));
  /** What another program wrote and no editor has shown yet. */
  const unseen = new Map<string, string>();
  let count = 0;

  const start = async (): Promise<TestWindow> => {
    const window = openTestWindow({ disk });
    await window.session.restore(async () => undefined);
    return window;
  };
  let window = await start();
  const editorOf = async (file: string): Promise<EditorHandle | undefined> =>
    window.sessions.getEditor(await window.editorTabs.openFilePath(file));
  const shownIn = (file: string): string | undefined => {
    const tab = window.groups.findFileTab(file)?.tab;
    return tab && window.sessions.getEditor(tab.id)?.getDoc();
  };
  /** The person gave up what the editor does not show any more. */
  const giveUp = (file: string): void => {
    for (const word of unsaved.get(file)!) if (!shownIn(file)?.includes(word)) unsaved.get(file)!.delete(word);
  };

  for (let step = 0; step < STEPS; step++) {
    const file = FILES[roll(FILES.length)]!;
    const editor = await editorOf(file);
    const type = (): void => {
      if (!editor) return;
      // The brackets keep `<1>` from being found inside `<12>`, since the checks search by
      // substring.
      const word = `<${++count}>`;
      done.push(`type ${word} in ${file}`);
      window.type(word);
      unsaved.get(file)!.add(word);
    };
    const save = async (meanwhile = (): void => undefined): Promise<void> => {
      const answer = ['overwrite', 'reload', 'cancel'][roll(3)]!;
      done.push(`save ${file}, if asked ${answer}`);
      // Replaces the whole queue, so that an answer left over from a save that asked nothing
      // cannot answer this one.
      window.answers.splice(0, Infinity, answer);
      const before = disk.files.get(file);
      const asked = window.questions.length;
      const saving = window.saveTab(window.groups.findFileTab(file)!.tab);
      meanwhile();
      await saving;
      const isAsked = window.questions.length > asked;
      if (isAsked && answer === 'reload') giveUp(file);
      const foreign = unseen.get(file);
      // Only a save that began with the unseen foreign text in the file and ended without it
      // counts as a replacement.
      if (foreign !== undefined && before === foreign && disk.files.get(file) !== foreign) {
        expect(isAsked && answer === 'overwrite', `${foreign} was replaced unasked:\n${done.join('\n')}`).toBe(true);
        unseen.delete(file);
      }
    };

    // 0 to 3 type, 4 undoes, 5 and 6 write or delete from outside, 7 to 9 save, 10 restarts, 11
    // waits. Without an editor, 4 falls through to the deletion and 7 to 9 to the wait.
    const action = roll(12);
    if (action < 4) type();
    else if (action === 4 && editor) {
      done.push(`undo in ${file}`);
      undo(editor.view);
      giveUp(file);
    } else if (action < 7) {
      const text = action === 5 ? `other ${++count}\n` : null;
      done.push(`${file} becomes ${text}`);
      if (text === null) unseen.delete(file);
      else unseen.set(file, text);
      disk.change(file, text);
    } else if (action < 9 && editor) await save();
    else if (action === 9 && editor) await save(type);
    else if (action === 10) {
      done.push('restart');
      expect(await window.session.flush()).toEqual([]);
      await closeTestWindows();
      window = await start();
      // A restored tab reads its document when it is first opened. Without this, `shownIn` would
      // find no editor and the check below would fail.
      for (const each of FILES) if (window.groups.findFileTab(each)) await editorOf(each);
    } else await pause(20);
    if (roll(2) === 0) await pause(5);

    for (const each of FILES) {
      const shown = shownIn(each);
      const stored = disk.files.get(each);
      if (shown?.includes(unseen.get(each) ?? 'nothing')) unseen.delete(each);
      for (const word of unsaved.get(each)!) {
        if (stored?.includes(word)) unsaved.get(each)!.delete(word);
        else expect(shown, `${word} is lost from ${each}:\n${done.join('\n')}`).toContain(word);
      }
    }
  }
});
