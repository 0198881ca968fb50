/*
 * Makes the same small change again and again, each time with a crash before another step, and
 * checks what the next start finds. One callback fills a folder, the next plans and confirms a
 * change in it, and the last opens the folder with a new host. The two hosts share nothing but
 * that folder, so recovery has only the disk to go by.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { crashBeforeEachStep } from '../../../filesystem/testing/crash-steps.ts';
import { builtConfigFilePublisher } from './native/testing.ts';
import { CONFIG_CONTEXT, configTestHost, manifestOf, requestFor } from './testing.ts';

const { publisherIn } = builtConfigFilePublisher();

test('a crash before any step of a change leaves its file wholly old or new, and no other beside it', async () => {
  const hostIn = (userData: string, alive: string) =>
    configTestHost({ userData, files: path.join(userData, 'files'), publisher: publisherIn(userData), alive: [alive] });
  const crashes = await crashBeforeEachStep({
    prepare(folder) {
      mkdirSync(path.join(folder, 'files'));
      writeFileSync(path.join(folder, 'files/a'), 'old\n');
      return folder;
    },
    async operate(folder) {
      const { coordinator } = hostIn(folder, 'dead');
      const plan = await coordinator.plan(CONFIG_CONTEXT, manifestOf('a'), [requestFor('a')], 'key');
      if (plan.ok && plan.outcome === 'planned') await coordinator.apply(plan.planId, 'confirm');
    },
    async verify(folder, crashed) {
      // This host counts only 'next' as alive, so what 'dead' left unfinished is open to be taken
      // over.
      const next = hostIn(folder, 'next');
      expect(await next.recovery.recoverAtStart()).toEqual({ blockedAll: false, unresolved: 0 });
      const text = readFileSync(path.join(folder, 'files/a'), 'utf8');
      expect(crashed ? ['old\n', 'old\nnew\n'] : ['old\nnew\n']).toContain(text);
      expect(readdirSync(path.join(folder, 'files'))).toEqual(['a']);
      const known = next.journal.get('installation', 'key');
      // New text demands an 'applied' result in the journal. With the old text the key may be
      // unknown, but a known result must not claim success.
      if (text !== 'old\n') expect(known).toMatchObject({ found: true, result: { outcome: 'applied' } });
      else if (known.found) expect(known.result.outcome).toBe('partial');
    },
  });
  // With no crash points at all the checks above would pass unseen, so a least number of them is
  // required.
  expect(crashes.length).toBeGreaterThan(20);
}, 600_000);
