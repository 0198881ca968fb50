/*
 * Checks that a file's line endings survive the way into an editor and back. A fake host streams
 * the file in pieces through `readFileContent`, whose text and odd breaks together open a test
 * editor; `getFileText` then gives the file's text again. The later tests change the text by
 * edits, undo and redo, and try the changes that `textChanges` computes on plain texts without an
 * editor.
 */
import { redo, undo } from '@codemirror/commands';
import { ChangeSet, Text } from '@codemirror/state';
import { expect, it } from 'vitest';
import { normalizeEol } from '#core/shared/text/line-endings.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import type { EditorHandle } from '../../contract.ts';
import { openTestEditor } from '../../testing.ts';
import { readFileContent } from './file-content.ts';
import { textChanges } from './text-changes.ts';

failOnLeaks();

/** Opens a file that arrives in pieces of the given length. */
async function open(file: string, eol: 'lf' | 'crlf', pieceLength = 3): Promise<EditorHandle> {
  // Does nothing until `onFileChunk` stores the reader's listener here; the reader subscribes
  // before it calls `fileReadStart`, so no piece is lost.
  let take: (chunk: { requestId: string; data?: string[]; done?: boolean }) => void = () => undefined;
  const host = {
    readFile: async () => ({ ...form, eol, streamed: true as const, requestId: 'r' }),
    fileReadStart: async () => {
      for (let at = 0; at < file.length; at += pieceLength) {
        take({ requestId: 'r', data: [file.slice(at, at + pieceLength)] });
      }
      take({ requestId: 'r', done: true });
    },
    fileReadReceived: () => undefined,
    fileReadCancel: () => undefined,
    onFileChunk: (listener: typeof take) => {
      take = listener;
      return () => undefined;
    },
  };
  const { text, oddBreaks } = await readFileContent(host, '/f');
  return openTestEditor({ doc: text, oddBreaks });
}
const form = { size: 1, encoding: 'utf8', revision: 'r', lossy: false, external: false } as const;

it.each([
  ['lf', 'a\r\nb\nc\r\n\r\nd\n'],
  ['crlf', 'a\r\nb\nc\r\n\n\n'],
  ['crlf', '\na\r\r\nb\r\r\r\n\r'],
  ['lf', '\r\n\ra\r\r\n\r\r'],
  ['crlf', 'a\r\nb\r\n'],
] as const)('a file of %s with other breaks among them is written back as it was: %j', async (eol, file) => {
  // Each length cuts the file elsewhere, so a carriage return and its line feed also arrive in
  // separate pieces; the reader has to hold the return back until the next piece.
  for (let pieceLength = 1; pieceLength <= file.length; pieceLength++) {
    const editor = await open(file, eol, pieceLength);
    expect(editor.getDoc()).toBe(normalizeEol(file, 'lf'));
    expect(editor.getFileText(eol)).toBe(file);
  }
});

it('only touched line breaks take the file’s ending, and an undo gives theirs back', async () => {
  const editor = await open('a\r\nb\r\nc\nd\n', 'lf');
  const { view } = editor;
  view.dispatch({ changes: { from: 0, insert: '0\n' } });
  // Offset 3 lies just before the odd break behind `a`, which is pushed on to offset 5, while the
  // inserted break takes the usual ending.
  view.dispatch({ changes: { from: 3, insert: '!\n' } });
  expect(editor.getFileText('lf')).toBe('0\na!\n\r\nb\r\nc\nd\n');
  // Deletes the odd break at 5 but not the one at 7, which now follows `y`.
  view.dispatch({ changes: { from: 0, to: 7, insert: 'x\ny' } });
  expect(editor.getFileText('lf')).toBe('x\ny\r\nc\nd\n');
  // Edits that follow each other fast are one step.
  const runAll = (command: typeof undo): void => {
    for (let isDone = true; isDone;) isDone = command(view);
  };
  runAll(undo);
  expect(editor.getFileText('lf')).toBe('a\r\nb\r\nc\nd\n');
  runAll(redo);
  expect(editor.getFileText('lf')).toBe('x\ny\r\nc\nd\n');
  runAll(undo);
  expect(editor.getFileText('lf')).toBe('a\r\nb\r\nc\nd\n');

  editor.setDoc('a\nb2\nnew\nc\nd\n', { undoable: true });
  expect(editor.getFileText('lf')).toBe('a\r\nb2\r\nnew\nc\nd\n');
  editor.unifyLineBreaks();
  expect(editor.getFileText('crlf')).toBe('a\r\nb2\r\nnew\r\nc\r\nd\r\n');
});

it('line by line, any text becomes any other', () => {
  const letters = ['a', 'b', 'a\r', 'a', '', 'x'];
  const random = (seed: number): string[] =>
    Array.from({ length: (seed % 6) + 1 }, (_, index) => letters[(seed * 7 + index * (seed % 5)) % letters.length]!);
  for (let seed = 0; seed < 400; seed++) {
    const [before, after] = [random(seed), random((seed * 31) % 397)].map((lines) => Text.of(lines));
    for (const keepsBreaks of [false, true]) {
      // The explicit separator keeps carriage returns at line ends as text; by default an inserted
      // string would be split there too.
      const changes = ChangeSet.of(textChanges(before!, after!, keepsBreaks), before!.length, '\n');
      expect(changes.apply(before!).toString()).toBe(after!.toString());
    }
  }
});
