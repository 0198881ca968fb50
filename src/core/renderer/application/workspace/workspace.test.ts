/*
 * Checks which path the explorer reveals when a group gets the focus: that of a file tab which has
 * one, and only with automatic revealing on. The group must become active and the status be
 * updated in each case.
 */
import { expect, test, vi } from 'vitest';
import { createWorkbenchFocusHandler } from './focus-handler.ts';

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
    // Starts the operation at once, so its call is recorded before the expectations run.
    runBackground: (_: string, operation: () => Promise<unknown>) => void operation(),
    revealPath,
  };
  const group = { active };
  createWorkbenchFocusHandler(ports)(group);
  expect(ports.setActive).toHaveBeenCalledWith(group);
  expect(ports.updateStatus).toHaveBeenCalledOnce();
  expect(revealPath.mock.calls.flat()).toEqual(revealed);
});
