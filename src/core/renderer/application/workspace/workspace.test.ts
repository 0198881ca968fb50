import { expect, test, vi } from 'vitest';
import { createWorkbenchFocusHandler } from './focus-handler.ts';
import { WorkbenchRefreshScheduler } from './refresh-scheduler.ts';

test.each([
  [{ kind: 'file', filePath: '/a.ts' }, true, ['/a.ts']],
  [{ kind: 'file', filePath: '/a.ts' }, false, []],
  [{ kind: 'file' }, true, []],
  [{ kind: 'plugin', filePath: '/a.ts' }, true, []],
  [null, true, []],
])('focusing a group whose tab is %j, revealing %s, shows %j in the explorer', (active, autoReveal, revealed) => {
  const revealPath = vi.fn(async () => undefined);
  const ports = {
    setActive: vi.fn(),
    updateStatus: vi.fn(),
    autoReveal: () => autoReveal,
    runBackground: (_: string, operation: () => Promise<unknown>) => void operation(),
    revealPath,
  };
  const group = { active };
  createWorkbenchFocusHandler(ports)(group);
  expect(ports.setActive).toHaveBeenCalledWith(group);
  expect(ports.updateStatus).toHaveBeenCalledOnce();
  expect(revealPath.mock.calls.flat()).toEqual(revealed);
});

test('the requests of one task are one refresh', async () => {
  const log: string[] = [];
  let current = true;
  const scheduler = new WorkbenchRefreshScheduler({
    current: () => current,
    activeDocumentId: () => 'active',
    refreshDocument: (tabId) => log.push(tabId),
    refreshStatus: () => log.push('status'),
  });
  for (const tabId of ['b', undefined, 'a', 'b']) scheduler.request(tabId);
  expect(log).toEqual([]);
  await Promise.resolve();
  expect(log.splice(0)).toEqual(['b', 'a', 'active', 'status']);
  scheduler.request();
  await Promise.resolve();
  expect(log.splice(0)).toEqual(['active', 'status']);
  scheduler.request('a');
  current = false;
  await Promise.resolve();
  expect(log).toEqual([]);
});
