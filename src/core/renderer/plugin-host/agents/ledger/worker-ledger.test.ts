/*
 * Runs WorkerAgentLedger against a port kept in memory, which compares digests on publishing as a
 * host would. The tests cover reading in pieces, writing in pieces or by patch, and the notices of
 * changes.
 */
import { expect, test } from 'vitest';
import type { AgentLedgerRead } from '#contracts/shared/channels/agents/tasks.ts';
import { AGENT_LEDGER_CHUNK_CHARS as CHUNK } from './limits.ts';
import { WorkerAgentLedger } from './worker-ledger.ts';

/**
 * Depends on the length modulo 16 alone: 8 units give 64 times "8". Texts of equal length share a
 * digest, so a test that needs a new one must change the length.
 */
const digestOf = (text: string): string => (text.length % 16).toString(16).repeat(64);

function open(text: string | null) {
  const stored: { read: AgentLedgerRead } = { read: { text, digest: text === null ? null : digestOf(text) } };
  const posted: unknown[] = [];
  let tell = (_change: { digest: string }): void => undefined;
  const ledger = new WorkerAgentLedger(
    {
      read: async () => stored.read,
      async publish(expected, next) {
        if (expected !== stored.read.digest) {
          return { ok: false, code: 'ledger_concurrent_owner', digest: stored.read.digest };
        }
        stored.read = { text: next, digest: digestOf(next) };
        return { ok: true, digest: digestOf(next) };
      },
      onChanged(listener) {
        tell = listener;
        return { dispose: () => void (tell = () => undefined) };
      },
    },
    (message) => posted.push(message),
  );
  // Wrapped, because `tell` is reassigned on subscribing; handing out the variable itself would
  // freeze the first, empty function.
  return { ledger, stored, posted, tell: (digest: string) => tell({ digest }) };
}

test('a large ledger is read in pieces that split no character', async () => {
  // The emoji takes two units, the first of them the last that fits into the piece. The piece
  // therefore ends one unit early, at CHUNK - 1.
  const text = `${'a'.repeat(CHUNK - 1)}😀${'b'.repeat(CHUNK)}`;
  const { ledger } = open(text);
  const first = await ledger.ledgerRead();
  expect(first.text).toHaveLength(CHUNK - 1);
  const second = ledger.ledgerReadNext(first.cursor!);
  const third = ledger.ledgerReadNext(second.cursor!);
  expect([first.text + second.text + third.text === text, third.cursor]).toEqual([true, null]);
  expect(await ledger.ledgerRead(first.digest)).toEqual({ text: null, digest: first.digest, unchanged: true });
  const { cursor } = await ledger.ledgerRead();
  // Four more unfinished reads reach MAX_LEDGER_READS and push out the oldest. A higher limit
  // needs more rounds here.
  for (let read = 0; read < 4; read += 1) await ledger.ledgerRead();
  expect(() => ledger.ledgerReadNext(cursor!)).toThrow('agent_ledger_read_expired');
  expect(await open('c'.repeat(CHUNK)).ledger.ledgerRead()).not.toHaveProperty('cursor');
  await expect(ledger.ledgerRead('no digest')).rejects.toThrow('agent_ledger_digest_invalid');
});

test('a write in pieces replaces what was expected, or nothing', async () => {
  const { ledger, stored } = open(null);
  const { id } = ledger.ledgerPublishStart(null);
  ledger.ledgerPublishAppend(id, '{"a":');
  expect(await ledger.ledgerPublishCommit(id, '1}\n')).toMatchObject({ ok: true });
  expect(stored.read.text).toBe('{"a":1}\n');
  expect(() => ledger.ledgerPublishAppend(id, 'x')).toThrow('agent_ledger_write_expired');
  const { digest } = stored.read;
  expect(await ledger.ledgerPublishPatch('f'.repeat(64), '[]')).toMatchObject({ ok: false, digest });
  // 22 makes the text 9 units long instead of 8, so `digest` is outdated for the late write below,
  // which is refused only at its commit.
  await ledger.ledgerPublishPatch(digest, '[{"path":["a"],"value":22}]');
  expect(stored.read.text).toBe('{"a":22}\n');
  const late = ledger.ledgerPublishStart(digest);
  expect(await ledger.ledgerPublishCommit(late.id, 'x')).toMatchObject({ ok: false, code: 'ledger_concurrent_owner' });
});

test('a plugin hears of changes while it wants to', () => {
  const { ledger, posted, tell } = open(null);
  tell('0');
  ledger.ledgerWatch(true);
  ledger.ledgerWatch(true);
  tell('1');
  ledger.dispose();
  tell('2');
  expect(posted).toEqual([{ type: 'agent-ledger-changed', digest: '1' }]);
});
