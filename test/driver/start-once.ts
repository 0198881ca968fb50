import { rmSync } from 'node:fs';
import { afterAll, afterEach } from 'vitest';

/**
 * One application, or whatever else starts slowly, for all tests of a file or of a `describe` block. It starts when the
 * first of them asks. A test that fails ends it, so that the next, or the same once more, begins anew.
 *
 *     const running = startOnce(() => startApplication({ folder }));
 *     it('is there', async () => {
 *       const { page } = await running();
 */
export function startOnce<Started extends AsyncDisposable>(start: () => Promise<Started>): () => Promise<Started> {
  let started: Promise<Started> | undefined;
  const end = async (): Promise<void> => {
    const last = started;
    started = undefined;
    await (await last?.catch(() => undefined))?.[Symbol.asyncDispose]();
  };
  afterEach(async ({ task }) => {
    if (task.result?.state === 'fail') await end();
  });
  afterAll(end);
  return () => (started ??= start());
}

/** For what `startOnce` starts: ends the application, and removes the folders that were made for it. */
export function endingWith(application: AsyncDisposable, ...folders: readonly string[]): () => Promise<void> {
  return async () => {
    await application[Symbol.asyncDispose]();
    for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  };
}
