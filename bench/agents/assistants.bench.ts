import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { makeFolder } from '#test/driver/fixture.ts';
import { buildWithPackages } from '#test/driver/plugin-packages.ts';
import { bundleAgentPlugin } from '#test/plugins/agent/package.ts';
import type { Bench } from '../support/harness.ts';
import { programLines } from '../support/texts.ts';
import { costOfKey } from '../typing.bench.ts';
import { type BenchWindow, startWindow } from '../support/window.ts';

/** What the assistants take from typing while nobody asks them anything and no code layer is on. */
const bench: Bench = async (compare) => {
  const folder = makeFolder({ 'a.ts': programLines(2000).join('\n') });
  const place = makeFolder();
  const { folder: sample } = await bundleAgentPlugin(place);
  const dist = buildWithPackages(join(import.meta.dirname, '../..'), place, [sample]);
  try {
    await using plain = await startWindow({ folder });
    await using window = await startWindow({ folder, dist });
    for (const each of [plain, window]) await each.openFile(join(folder, 'a.ts'));
    while (!(await isOffered(window))) await window.rest();
    for (const each of [plain, window]) {
      await each.focusEditor();
      await each.press('x');
      // A language server that still reads the text would be measured with it.
      await each.waitFor('.cm-lsp-diagnostic');
      await costOfKey(each);
    }
    await compare({
      name: 'a key press in an editor with assistants',
      run: () => costOfKey(window),
      peer: { name: 'without them', run: () => costOfKey(plain) },
      rounds: 15,
      atMost: { ratio: 1.1 },
    });
  } finally {
    for (const made of [folder, place]) rmSync(made, { recursive: true, force: true });
  }
};
export default bench;

/** Whether agents can be asked: the palette lists then what needs them. */
async function isOffered(window: BenchWindow): Promise<boolean> {
  await window.press('Control+p');
  await window.press('>');
  for (const key of 'Propose run') await window.press(key);
  await window.frames(2);
  const listed = await window.evaluate(`document.querySelector('[role=option]')?.textContent ?? ''`);
  await window.press('Escape');
  return String(listed).includes('Propose run');
}
