/*
 * Drives a TerminalJournal through the calls of a shell and checks what it keeps and what it
 * refuses. The first test uses a fixed clock and mixes valid calls with calls out of order. The
 * second sets tiny limits and watches older runs fall out.
 */
import { expect, it } from 'vitest';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import { TerminalJournal } from './terminal-journal.ts';

const location = { handle: 'h', generation: 1, scheme: 'file', displayAuthority: '', displayPath: '/p' };
const SUCCESS = { kind: 'code', code: 0 } as const;

function begin(journal: TerminalJournal, id: string, output: string): void {
  journal.accept(id, 'make');
  journal.start(id, 1, location);
  journal.append(output);
}

it('keeps the output of a command, and refuses what is out of order', () => {
  const journal = new TerminalJournal('s', () => 7);
  expect([journal.start('a', 1, location), journal.interrupt(SUCCESS)]).toEqual([false, undefined]);
  journal.append('$ make\r\n');
  journal.accept('a', 'make');
  const decision = { decision: 'private', reason: 'asked' } as const;
  expect([journal.decide('b', decision), journal.decide('a', decision), journal.start('a', 4, location)]).toEqual([
    false,
    true,
    true,
  ]);
  journal.append('\u001B[32mok\u001B[0m\r\n');
  // Accepted while a still runs: b waits as pending, so its start and finish fail here and its
  // start further down succeeds.
  journal.accept('b', '');
  expect([journal.start('b', 5, location), journal.finish('b', SUCCESS)]).toEqual([false, undefined]);
  const run = journal.finish('a', SUCCESS);
  expect(run).toMatchObject({
    command: 'make',
    state: 'completed',
    historyDecision: { mode: 'private' },
    output: { text: 'ok' },
    finishedAt: 7,
  });
  // The run handed out is a copy, so wiping it must leave the ESC byte in the journal's own.
  run?.output.rawTail.fill(0);
  expect(journal.snapshot()[0]?.output.rawTail[0]).toBe(0x1b);

  journal.start('b', 5, location);
  const cut = journal.interrupt({ kind: 'pty_exit', code: 3 });
  expect(cut).toMatchObject({ state: 'interrupted', exit: { kind: 'pty_exit', code: 3 } });
  expect(cut).not.toHaveProperty('command');
});

it('stays within its number of runs and its weight', () => {
  const journal = new TerminalJournal('s', Date.now, {
    ...TERMINAL_POLICY.journal,
    runs: 2,
    rawTailBytes: 20,
    sessionTextUnits: 60,
  });
  const idsAfter = (id: string, output: string): string => {
    begin(journal, id, output);
    expect(journal.snapshot().at(-1)?.state).toBe(output.length > 20 ? 'truncated' : 'running');
    expect(journal.finish(id, SUCCESS)?.output.text).toBe(output);
    return journal
      .snapshot()
      .map((run) => run.id)
      .join('');
  };
  // One x weighs 1 raw byte + 2 × 1 unit = 3, so a leaves by the count of two runs. d weighs 20 +
  // 40 = 60 and pushes b and c out; e weighs 20 + 42 = 62, over 60 by itself, and isn't kept.
  expect([
    idsAfter('a', 'x'),
    idsAfter('b', 'x'),
    idsAfter('c', 'x'),
    idsAfter('d', 'x'.repeat(20)),
    idsAfter('e', 'x'.repeat(21)),
  ]).toEqual(['a', 'ab', 'bc', 'd', '']);
});
