/** Reads and writes notebooks whose file is JSON, with what each cell has put out. */
import { plugin } from '../client.ts';

interface StoredCell {
  readonly code: readonly string[];
  readonly outputs?: readonly string[];
}

/** Once it has read a workbook that says so. */
let takesTimeToStop = false;

/**
 * Keeps the stop waiting for a second if a workbook asked for it, and otherwise returns at once.
 */
export async function deactivate(): Promise<void> {
  if (takesTimeToStop) await new Promise((resolve) => setTimeout(resolve, 1000));
}

export const activate = plugin(({ on, call, send }) => {
  on('notebook-deserialize', ({ requestId, source }) => {
    takesTimeToStop ||= source.includes('takes time to stop');
    // An empty source is no damage: it's answered with null and no message. JSON.parse would throw
    // on it and report a damaged workbook.
    if (source === '') return call('notebook.deserialize', requestId, null);
    try {
      const { cells, ...rest } = JSON.parse(source) as { readonly cells: readonly StoredCell[] };
      // The lines ["a", "b"] become the source "a\nb", and saving splits them again. Outputs and
      // other members pass through unchanged.
      const shown = cells.map(({ code, ...more }) => ({ source: code.join('\n'), language: 'python', ...more }));
      return call('notebook.deserialize', requestId, { ...rest, cells: shown });
    } catch {
      return call('notebook.deserialize', requestId, null, 'The workbook is damaged.');
    }
  });
  on('notebook-serialize', ({ requestId, model }) => {
    const { cells, ...rest } = model;
    if (cells.some(({ source }: { readonly source: string }) => source.includes('unwritable')))
      return call('notebook.serialize', requestId, null, 'A cell can’t be written.');
    const stored = cells.map((cell: Record<string, string>) => {
      const { source = '', ...more } = cell;
      // The language was added on reading, so it isn't stored. `more` is a fresh object, which
      // leaves the model's cell untouched.
      delete more['language'];
      return { code: source.split('\n'), ...more };
    });
    return call('notebook.serialize', requestId, `${JSON.stringify({ ...rest, cells: stored }, null, 1)}\n`);
  });
  send({ type: 'notebook-register', format: 'workbook' });
});
