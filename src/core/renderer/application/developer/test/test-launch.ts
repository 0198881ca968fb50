/*
 * Opens a prepared test through the given launcher, waits for the first final snapshot of its
 * terminal, and then reports exit code, duration and outcome to the host. Cleanup is only handed
 * back, so the caller decides when the token is given up.
 */
import type { TestCompletion } from '#contracts/shared/developer/test/requests.ts';
import type { TerminalLaunchSnapshot } from '../../../workbench/terminal/contract.ts';
import type { PreparedTest, TestLaunch, TestLauncher, TestWorkflowPorts } from './contract.ts';
import { finalTerminal } from './result-admission.ts';

/** Hands a token to its terminal or debugger, and tells the host when that has ended. */
export function launchPreparedTest(
  { host, clock }: Pick<TestWorkflowPorts, 'host' | 'clock'>,
  { testToken, label, workspaceRoot }: PreparedTest,
  open: TestLauncher,
): TestLaunch {
  const terminal = open(testToken, label, workspaceRoot);
  const startedAt = clock.monotonic();
  const ended = new Promise<TerminalLaunchSnapshot>((resolve) => {
    const look = (snapshot: TerminalLaunchSnapshot): void => {
      if (!finalTerminal(snapshot)) return;
      subscription.dispose();
      resolve(snapshot);
    };
    const subscription = terminal.onDidChange(look);
    // Looks once by hand, for a terminal that had ended before the subscription. This must come
    // after the subscription is assigned, because look disposes it.
    look(terminal.snapshot());
  });
  const report = ended.then((snapshot) =>
    host.devTestReport(testToken, {
      exitCode: snapshot.exitCode,
      durationMs: Math.max(0, Math.round(clock.monotonic() - startedAt)),
      outcome: outcomeOf(snapshot),
    }),
  );
  return { terminal, report, cleanup: () => host.devTestCleanup(testToken) };
}

function outcomeOf({ state, reason }: TerminalLaunchSnapshot): TestCompletion['outcome'] {
  // Comes first, so a failed start stays start-failed even if the reason says stopped.
  if (state === 'failed') return 'start-failed';
  return state === 'disposed' || reason === 'stopped' ? 'cancelled' : 'exited';
}
