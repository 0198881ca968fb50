/*
 * Runs the attention composed in session-attention.ts against a fake shell with two windows and a
 * ledger that holds one failed session. The session is reported twice, first with its own window
 * in front and then with the other, which separates what the badge counts from what earns a
 * notice. A click on the notice goes through the ledger check back to the session's window, and
 * disposal clears both signs.
 */
import { expect, test } from 'vitest';
import {
  ledgerDocument,
  ledgerRecord,
  ledgerSession,
  LEDGER_OWNER,
  LEDGER_PROJECT,
} from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { FakeShell } from '#shell/fake/fake-shell.ts';
import { AgentSessionLedgerBridge } from '../../../agents/ledger/bridge/bridge.ts';
import { serializeTaskLedger } from '../../../agents/ledger/format.ts';
import { testLedgers } from '../../../agents/ledger/testing.ts';
import type { CapturedSessionCaller } from '../../../agents/sessions/service/contract.ts';
import { composeSessionAttention } from './session-attention.ts';

test('a failed session behind another window is told, and its notice leads back to it', async () => {
  const shell = new FakeShell();
  await shell.ready();
  const open = () =>
    shell.createWindow({
      title: 'Vorn',
      bounds: { x: 0, y: 0, width: 800, height: 600 },
      minimum: { width: 100, height: 100 },
      background: '#000000',
      page: {},
    });
  const [window, other] = [open(), open()];
  const session = ledgerSession('task', { state: 'failed', failureCode: 'tool_failed', windowId: window.page.id });
  const { store: ledgers } = testLedgers();
  const record = ledgerRecord('task', { session });
  // The click reads the ledger again and looks for this very attempt, so the record must be
  // published beforehand; without it the click would change no focus.
  await ledgers.publish(LEDGER_OWNER, null, serializeTaskLedger(ledgerDocument([record])));
  const owner = { ownerId: LEDGER_OWNER, projectKey: LEDGER_PROJECT, windowId: window.page.id };
  const caller = { ...owner, run: (work: () => unknown) => work(), assertCurrent() {} } as CapturedSessionCaller;
  const settings = { ...DEFAULT_SETTINGS, pluginNotifications: true };
  const attention = composeSessionAttention(
    { registry: { list: () => [...shell.windows()] }, settings: { get: () => settings as never }, shell },
    { ledgers, bridge: new AgentSessionLedgerBridge(ledgers) },
    { latest: () => caller, callers: () => [caller] },
  );
  const update = () => attention.update([{ ...owner, task: record.task, session, reviewCount: 0 }]);
  window.show();
  other.show();
  window.focus();
  update();
  // The failed session counts on the badge even while its window has the focus; just the notice is
  // held back.
  expect([shell.badge, shell.notices.size]).toEqual([1, 0]);
  other.focus();
  update();
  const [notice] = shell.notices;
  expect(notice).toMatchObject({ title: 'Vorn — Claude Code' });
  notice!.click();
  expect(shell.focusedWindow()).toBe(window);
  attention.dispose();
  // Disposal takes the badge from 1 back to 0 and withdraws the notice that was clicked.
  expect([shell.badge, shell.notices.size]).toEqual([0, 0]);
});
