/*
 * Checks that ledgers and content agree again after a crash. Each phase builds its own stores over
 * the same folder, as a restarted process would, so only what reached the disk carries over. The
 * change swaps one of two blobs in the ledger, and recovery must then leave exactly the blobs that
 * the ledger names.
 */
import { expect, test } from 'vitest';
import type { TaskContentRow } from '#contracts/shared/ai-tasks/content.ts';
import { ledgerRecord } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { crashBeforeEachStep } from '../../filesystem/testing/crash-steps.ts';
import { ledgerText, testLedgers } from '../ledger/testing.ts';
import { ALWAYS_CURRENT as current } from './currency.ts';
import { AgentTaskContentHost } from './host.ts';
import { taskContentNamespace } from './namespace.ts';
import { testContent, TEXT_FACTS } from './testing.ts';

function restarted(folder: string) {
  const ledgers = testLedgers(`${folder}/ledgers`);
  const content = testContent(`${folder}/content`);
  const host = new AgentTaskContentHost({ store: content.store, closeReadBack() {} });
  const namespace = taskContentNamespace(ledgers.owner, 'task', 'project');
  async function stage(text: string): Promise<TaskContentRow> {
    const bytes = new TextEncoder().encode(text);
    const facts = await content.store.stageTransferred(namespace, bytes, TEXT_FACTS, current);
    return { ...facts, slot: 'attachment', trust: 'user' };
  }
  async function publish(...rows: readonly TaskContentRow[]): Promise<void> {
    const { store, owner } = ledgers;
    const text = ledgerText([], { records: [ledgerRecord('task', { content: rows })] });
    expect(await store.publish(owner, store.read(owner).digest, text)).toMatchObject({ ok: true });
  }
  return { ...content, ledgers: ledgers.store, host, namespace, stage, publish };
}

test('after a crash at any step, every blob that a ledger names is readable', async () => {
  await crashBeforeEachStep({
    async prepare(folder) {
      const { stage, publish } = restarted(folder);
      const [old, kept] = [await stage('old'), await stage('kept')];
      await publish(old, kept);
      return { folder, old, kept };
    },
    async operate({ folder, old, kept }) {
      const { store, namespace, stage, publish } = restarted(folder);
      // The new blob is staged before the ledger names it, and the old one released only after the
      // ledger has dropped it. A crash in between leaves a blob too many, never a named one
      // missing.
      await publish(kept, await stage('new'));
      await store.release(namespace, old.blobId, current);
    },
    async verify({ folder }, crashed) {
      const { store, ledgers, host, namespace, later } = restarted(folder);
      // A sweep spares what was staged a moment ago, so without this a leftover blob would still
      // be there for the last check.
      later();
      const stored = await ledgers.storedContentReferences();
      await host.recover(stored, current);
      const rows = stored.flatMap(({ references }) => references ?? []);
      expect(rows).toHaveLength(2);
      const texts = rows.map(({ blobId }) => String(store.read(namespace, blobId)));
      expect(texts).toContain('kept');
      // A crash may come before the ledger changed, and then it still names `old` instead.
      if (!crashed) expect(texts).toContain('new');
      // Two either way: `old` and `kept` before the ledger's change, `kept` and `new` after it. A
      // third would be a leftover that recovery missed.
      expect(Object.keys(store.readIndex().tasks[namespace] ?? {})).toHaveLength(2);
    },
  });
});
