import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { filesBelow } from '#core/main/plugin-host/resources/testing.ts';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

test('a plugin works in the project, reads a log of 10 MiB, exports it and reads a picked file; its spool goes with the page', async () => {
  const [folder, outside] = [makeProject(), makeProject()];
  const log = Array.from({ length: 300_000 }, (_, line) => `${line} 😀 строка журнала\n`).join('');
  mkdirSync(join(folder, 'notes'));
  writeFileSync(join(folder, 'notes/a.txt'), 'a note');
  writeFileSync(join(folder, 'large.log'), log);
  writeFileSync(join(outside, 'secret'), 'given on purpose');
  symlinkSync(outside, join(folder, 'outside'));
  const sample = await bundleSamplePlugin('files', makeProject());
  await using application = await startApplication({ folder, builtinPackages: [sample.folder] });
  const editing = new Editing(application);
  const report = async (name: string): Promise<unknown> => {
    const file = join(folder, `${name}.json`);
    await expect.poll(() => existsSync(file), { timeout: 60_000 }).toBe(true);
    return JSON.parse(readFileSync(file, 'utf8'));
  };

  await editing.run('Sample: Tidy files');
  expect(await report('tidy')).toEqual({
    listed: [{ name: 'a.txt', path: 'notes/a.txt', type: 'file', size: 6 }],
    kept: 'a note',
    escape: 'root_escape',
    byPath: 'EACCES',
    withoutGesture: expect.stringMatching(/consent_required|action_context/),
  });
  expect(existsSync(join(folder, 'notes/a.txt'))).toBe(false);

  await editing.run('Sample: Export the log');
  await application.choose(join(outside, 'exported.log'));
  expect(await report('export')).toEqual({
    length: log.length,
    isWhole: true,
    lines: 300_001,
    last: ['299999 😀 строка журнала', ''],
  });
  expect(readFileSync(join(outside, 'exported.log')).equals(Buffer.from(log))).toBe(true);

  await editing.run('Sample: Read a picked file');
  await application.choose(join(outside, 'secret'));
  expect(await report('pick')).toEqual({ displayName: 'secret', text: 'given on purpose', closed: 'resource_unknown' });

  const spool = join(application.userData, 'plugin-spool');
  expect(filesBelow(spool)).toHaveLength(1);
  await application.page.evaluate('void setTimeout(() => location.reload())');
  await expect.poll(() => filesBelow(spool)).toEqual([]);
});
