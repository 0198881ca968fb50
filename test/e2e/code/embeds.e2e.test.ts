/*
 * Checks what the Markdown preview does with `![[name]]`: it shows the named document in place,
 * except where that would lead in a circle or out of the project. The preview also has to follow
 * the typing in the editor.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder } from '../../driver/fixture.ts';

test('a document embeds another; a cycle and a link out of the project stay text', async () => {
  const folder = makeFolder({ 'a.md': '# A\n\n![[b]]\n\n![[linked]]\n', 'b.md': 'Words of **B**\n\n![[a]]\n' });
  // The link lies in the project, but the file it points to is in a second folder outside.
  symlinkSync(join(makeFolder({ 'private.md': 'private words' }), 'private.md'), join(folder, 'linked.md'));
  await using application = await startApplication({ folder });
  const { page } = application;
  await new Editing(application).open('a.md');
  await page.getByRole('button', { name: /preview/i }).click();
  await page.locator('.md-transclusion strong').waitFor();
  const shown = () => page.locator('.markdown-content').innerText();
  // b.md embeds a.md in turn. That inner reference stays as text, since following it would have no
  // end.
  expect((await shown()).split(/\n+/)).toEqual(['A', 'Words of B', '![[a]]', '![[linked]]']);
  await page.locator('.cm-content').focus();
  await page.keyboard.type('Typed\n\n');
  await expect.poll(shown).toMatch(/^Typed\s+A\s+Words of B/);
  await application.takePicture('markdown-embed');
});
