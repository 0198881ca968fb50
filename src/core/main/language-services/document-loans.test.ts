/*
 * Checks that asking for the findings of ten changed documents in turn costs one long wait for a
 * silent server, and not ten. The ports are stubs around a map of texts, and time passes on a test
 * clock.
 */
import { expect, test } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { DocumentLoans } from './document-loans.ts';
import { LENT_FINDINGS_QUIET_MS, LENT_FINDINGS_UNCHANGED_MS } from './limits.ts';

test('many changed documents wait once for a server that has nothing new to say', async () => {
  const clock = createTestClock();
  const texts = new Map<string, string>();
  const loans = new DocumentLoans({
    clock,
    publish: () => {},
    textOf: (filePath) => texts.get(filePath),
    update: ({ filePath, text }) => void texts.set(filePath, text),
    serve: () => Promise.resolve(),
    request: () => Promise.resolve(null),
    cancel: () => {},
    close: () => {},
  });
  const loan = loans.open();
  const files = Array.from({ length: 10 }, (_, index) => `/p/${index}.ts`);
  const documentOf = (filePath: string, text: string) => ({ filePath, text, languageId: 'typescript', root: '/p' });
  for (const filePath of files) {
    await loan.open(documentOf(filePath, 'one') as never);
    // The server has spoken once about the first text. Nothing is recorded after the change below,
    // which makes it silent about the second.
    loans.record({ filePath, serverId: 'ts', diagnostics: [] } as never);
  }
  for (const filePath of files) await loan.change(documentOf(filePath, 'two') as never);

  const start = clock.monotonic();
  const { signal } = new AbortController();
  for (const filePath of files) {
    let found: unknown;
    void loan.findings(filePath, signal).then((value) => (found = value));
    // Time moves just here, in steps of 100 ms, until the answer arrives; the measured wait is
    // therefore a multiple of 100.
    while (found === undefined) await clock.advance(100);
    expect(found).toEqual([]);
  }
  const waited = clock.monotonic() - start;
  expect(waited).toBeGreaterThanOrEqual(LENT_FINDINGS_UNCHANGED_MS);
  // One full wait, and for each file a short quiet period with 200 ms to spare for the steps.
  expect(waited).toBeLessThan(LENT_FINDINGS_UNCHANGED_MS + files.length * (LENT_FINDINGS_QUIET_MS + 200));
  loan.close();
});
