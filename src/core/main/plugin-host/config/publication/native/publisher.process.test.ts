/*
 * Runs the built helper against real files and checks what is left on disk after each outcome.
 * Each test stages a change in its own temporary folder, publishes it and then looks at the
 * target, the slot and the private folder. The tests share one built script and, within the
 * process, the memory of which volumes have been proven. The last test relies on that memory, so
 * the order of the tests matters.
 */
import { chmodSync, existsSync, linkSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { capturePluginConfigRecoveryImage } from '../capture.ts';
import { type PluginConfigRecoveryRecord, pluginConfigRecoveryReceiptFor } from '../receipts.ts';
import { createPluginConfigStagedFile } from '../staged-file.ts';
import { builtConfigFilePublisher } from './testing.ts';

const { executable, publisherIn } = builtConfigFilePublisher();

const imageOf = async (file: string) => {
  const capture = await capturePluginConfigRecoveryImage(file);
  if (!capture.ok) throw new Error(capture.code);
  return capture.image;
};

/**
 * Prepares what publish needs without touching the target: the image before, the staged file in
 * its slot and the intent derived from both. The image is taken here, so an edit made after this
 * call counts as stale.
 */
async function stage(target: string, text: string | null) {
  const before = await imageOf(target);
  const staged = text === null ? null : await createPluginConfigStagedFile(target, text, 0o640);
  // No text means removal, text without an old file means creation, and text over an old file
  // means an exchange: 'old' and 'new' give 'exchange'.
  const primitive =
    text === null ? 'displace-no-replace' : before.state === 'absent' ? 'create-no-replace' : 'exchange';
  const record: PluginConfigRecoveryRecord = {
    schemaVersion: 2,
    installationId: 'installation',
    mutationRevision: mintPluginRefHandle(),
    targetId: 'target',
    targetPath: target,
    createdAt: 1,
    primitive,
    slot: { slotRevision: staged?.slotRevision ?? '0'.repeat(32) },
    before,
    staged: staged ? await imageOf(staged.path) : { state: 'absent' },
  };
  const intent = pluginConfigRecoveryReceiptFor(record, mintPluginRefHandle())!;
  expect(intent).not.toBeNull();
  return { record, intent };
}

/**
 * Leaves out the folder in which publisherIn has the helper's working directories made.
 */
const namesIn = (folder: string) => readdirSync(folder).filter((name) => name !== 'private');

test.each([
  ['replaces a file', 'old', 'new'],
  ['creates a file', null, 'new'],
  ['removes a file', 'old', null],
])('%s in one step, and gives it back', async (_, old, text) => {
  const folder = temporaryFolder();
  const target = path.join(folder, 'настройки.json');
  if (old !== null) writeFileSync(target, old, { mode: 0o604 });
  const publisher = publisherIn(folder);
  const { record, intent } = await stage(target, text);
  const published = await publisher.publish(record, intent);
  if (!published.ok) throw new Error(published.code);
  expect(existsSync(target) ? readFileSync(target, 'utf8') : null).toBe(text);
  // What was displaced must survive until the change is settled.
  await publisher.cleanup(record);
  expect(await publisher.rollback(record, published.effect)).toBe('rolled-back');
  expect(existsSync(target) ? readFileSync(target, 'utf8') : null).toBe(old);
  // The staged file was made with 0o640, so this mode shows that the old file itself came back and
  // not just its text.
  if (old !== null) expect(statSync(target).mode & 0o777).toBe(0o604);
  // The rollback has put the staged file back into the slot, so this time cleanup finds it there
  // and removes it.
  await publisher.cleanup(record);
  expect(namesIn(folder)).toEqual(old === null ? [] : ['настройки.json']);
  expect(readdirSync(path.join(folder, 'private'))).toEqual([]);
});

test('a file that was edited since is left alone, and the program never runs', async () => {
  const folder = temporaryFolder();
  const target = path.join(folder, 'a');
  writeFileSync(target, 'old');
  const { record, intent } = await stage(target, 'new');
  writeFileSync(target, 'edited');
  // The callback runs directly before the helper is started, so an empty list shows that publish
  // stopped at its own checks.
  const dispatched: string[] = [];
  expect(await publisherIn(folder).publish(record, intent, () => dispatched.push('run'))).toEqual({
    ok: false,
    certainty: 'not-applied',
    code: 'stale',
  });
  expect([readFileSync(target, 'utf8'), dispatched]).toEqual(['edited', []]);
});

test('what a tool wrote just before the exchange lies in the slot, and nothing deletes it', async () => {
  const folder = temporaryFolder();
  const target = path.join(folder, 'a');
  writeFileSync(target, 'old');
  const publisher = publisherIn(folder);
  const { record, intent } = await stage(target, 'new');
  // The callback falls between the last check of the target and the exchange, which is the gap in
  // which another program can still write.
  const answer = await publisher.publish(record, intent, () => writeFileSync(target, 'the tool wrote this'));
  expect(answer).toEqual({ ok: false, certainty: 'unknown', code: 'recovery_required' });
  // Cleanup removes the staged file alone, and tidy the staged or the old one. The tool's text is
  // neither, so both leave it.
  await publisher.cleanup(record);
  await publisher.tidy(record);
  const [slot] = namesIn(folder).filter((name) => name !== 'a');
  expect(readFileSync(path.join(folder, slot!), 'utf8')).toBe('the tool wrote this');
});

test('a program that is not the one of the build never runs', async () => {
  const folder = temporaryFolder();
  const copy = path.join(folder, 'copy.mjs');
  writeFileSync(copy, readFileSync(executable), { mode: 0o755 });
  const target = path.join(folder, 'a');
  const availableWith = () => publisherIn(folder, { executable: copy }).availableOn(target);
  expect(await availableWith()).toBe(true);
  // The content and its digest stay the same; the link count of 2 is what refuses the copy. The
  // volume is proven by now, which shows that the script is checked even then.
  linkSync(copy, path.join(folder, 'second'));
  expect(await availableWith()).toBe(false);
  expect(await publisherIn(folder, { expectedDigest: '0'.repeat(64) }).availableOn(target)).toBe(false);
  expect(await publisherIn(folder, { platform: 'win32' }).availableOn(target)).toBe(false);
  chmodSync(executable, 0o644);
  expect(await publisherIn(folder).availableOn(target)).toBe(false);
  // The script is shared by the whole file, and the next test needs it to pass the check again.
  chmodSync(executable, 0o755);
});

test('a program that hangs, floods or fails leaves the outcome open', async () => {
  const folder = temporaryFolder();
  const target = path.join(folder, 'a');
  writeFileSync(target, 'old');
  const { spawn } = await import('node:child_process');
  for (const script of [
    'setInterval(() => {}, 1000)',
    'process.stdout.write("x".repeat(1 << 20))',
    'process.exit(1)',
  ]) {
    let runs = 0;
    const publisher = publisherIn(folder, {
      timeoutMs: 1000,
      // An unproven volume would be probed with this faulty script too, and publish would answer
      // 'unsupported' instead. The proof from earlier tests is also why exactly one run is
      // counted.
      spawnProcess: (_file: string, options: object) => {
        runs += 1;
        return spawn(process.execPath, ['-e', script], options);
      },
    });
    const { record, intent } = await stage(target, 'new');
    // The volume was proven by the tests above.
    expect(await publisher.publish(record, intent)).toEqual({
      ok: false,
      certainty: 'unknown',
      code: 'recovery_required',
    });
    expect(runs).toBe(1);
    // None of the scripts touches a file, so the staged one still lies in the slot.
    await publisher.cleanup(record);
    expect(namesIn(folder)).toEqual(['a']);
  }
});
