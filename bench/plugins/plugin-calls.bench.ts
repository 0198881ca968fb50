import { rmSync } from 'node:fs';
import { startApplication } from '#test/driver/application.ts';
import { Editing } from '#test/driver/editing.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { bundleSamplePlugin } from '#test/plugins/bundle.ts';
import type { Bench } from '../support/harness.ts';

/** What it costs a plugin to call another through the host. */
const bench: Bench = async (compare) => {
  const folder = makeFolder();
  try {
    const samples = await Promise.all(['lexicon', 'reader'].map((name) => bundleSamplePlugin(name, folder)));
    await using application = await startApplication({ folder, builtinPackages: samples.map((one) => one.folder) });
    const editing = new Editing(application);
    const shown = (text: string) => application.page.getByText(text).filter({ visible: true }).first();
    let round = 0;
    /** The sample times many in a row, and shows how often it has done so and what one took. */
    const time = async (command: string, item: string): Promise<number> => {
      round += 1;
      await editing.run(command);
      const text = await shown(`reader ${item}: [${round},`).textContent();
      return Number(/,([\d.]+)\]/.exec(text ?? '')?.[1]);
    };
    await shown('reader activated').waitFor();
    await compare({
      name: "a small call of another plugin's service",
      run: () => time('Reader: Time calls', 'calls'),
      peer: { name: 'a question that the host answers', run: () => time('Reader: Time questions', 'questions') },
      atMost: { ratio: 3 },
    });
  } finally {
    rmSync(folder, { recursive: true });
  }
};
export default bench;
