/*
 * Starts a build task that would keep waiting for 200 seconds, revokes its attempt meanwhile, and
 * expects the pending call to answer with a failure.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { startIdeTools } from './testing.ts';

test('a run ends with its attempt', { timeout: 240_000 }, async () => {
  const begun = path.join(temporaryFolder(), 'begun');
  const program = `require('fs').writeFileSync(${JSON.stringify(begun)}, ''); setTimeout(() => {}, 200_000)`;
  const task = { label: 'wait', type: 'process', command: process.execPath, args: ['-e', program] };
  const tasks = [{ ...task, group: { kind: 'build', isDefault: true } }];
  const ide = await startIdeTools({ '.vscode/tasks.json': JSON.stringify({ version: '2.0.0', tasks }) });
  const running = ide.invoke('ide.runTask', { planId: 'build' });
  const ready = vi.waitFor(() => expect(existsSync(begun)).toBe(true), { timeout: 100_000 });
  // The marker file proves that the process runs before the attempt is revoked. Racing against the
  // run spares the full poll when the task ends early.
  await Promise.race([ready, running]);
  await ide.api.agentGatewayAttemptRevoke(ide.principal, 'admission');
  expect(await running).toMatchObject({ outcome: { ok: false, code: 'ide_tool_attempt_unavailable' } });
});
