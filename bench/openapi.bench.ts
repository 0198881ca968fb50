/*
 * Writes an OpenAPI description of 10,000 operations and toggles its preview in a window. One
 * contest times the way until the last block appears, beside parsing the YAML alone; the other
 * takes the longest task on the same way. Both begin and end with the preview closed, because a
 * single button switches it on and off.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { parse, stringify } from 'yaml';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench } from './support/harness.ts';
import { startWindow } from './support/window.ts';

const OPERATIONS = 10_000;

function description(): string {
  const paths = Array.from({ length: OPERATIONS }, (_, index) => {
    const get = {
      summary: `Reads thing ${index}`,
      tags: [`group ${index % 40}`],
      parameters: [{ name: 'id', in: 'path', required: true, schema: { type: 'string' } }],
      responses: { 200: { description: 'The thing' }, 404: { description: 'No such thing' } },
    };
    return [`/things${index}/{id}`, { get }] as const;
  });
  // The one schema follows the paths in the text. Its block is what show() waits for as the sign
  // that the preview has come to its end.
  const schemas = { Last: { type: 'string' } };
  return stringify({ openapi: '3.1.0', paths: Object.fromEntries(paths), components: { schemas } });
}

/** From the press on the preview's button until the last block of a large API is drawn. */
const bench: Bench = async (compare) => {
  const source = description();
  const folder = makeFolder({ 'api.yaml': source, 'home/.config/Vorn/settings.json': '{ "languageServers": [] }' });
  await using window = await startWindow({ folder, home: join(folder, 'home') });
  try {
    await window.openFile(join(folder, 'api.yaml'));
    const toggle = () => window.evaluate(`document.querySelector('.editor-group [aria-pressed]').click()`);
    const show = async (): Promise<void> => {
      await toggle();
      await window.waitFor('[data-key="schema Last"]');
    };
    const thenClosed = async (measure: () => Promise<number>): Promise<number> => {
      await window.rest();
      // Keeps the measured number and closes the preview even after a failure. The closing comes
      // after the clock has been read, so it is not counted. Were the preview left open, the next
      // press in show() would close it.
      return await measure().finally(toggle);
    };
    await compare({
      name: 'previewing 10,000 operations in YAML',
      run: () =>
        thenClosed(async () => {
          const start = performance.now();
          await show();
          return performance.now() - start;
        }),
      peer: { name: 'the bare parser', run: () => void parse(source, { uniqueKeys: false }) },
      rounds: 3,
      atMost: { ratio: 1.5 },
    });
    await compare({
      name: 'the longest task meanwhile',
      run: () => thenClosed(async () => Math.max(...(await window.tasksDuring(show)))),
      rounds: 3,
      atMost: { value: 50 },
    });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;
