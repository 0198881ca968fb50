import type { Terminal } from '@xterm/xterm';
import type { CreatedPty } from '#contracts/shared/channels/terminal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { TerminalLifecycle } from '../contract.ts';
import type { TerminalProcessPorts } from '../process/process-controller.ts';
import { notice } from './notices.ts';
import type { PaneCommands } from './pane-commands.ts';

export interface PaneProcessEventPorts {
  readonly term: Pick<Terminal, 'write'>;
  readonly commands: PaneCommands;
  readonly lifecycle: TerminalLifecycle | undefined;
  readonly isClosing: () => boolean;
  readonly created: (created: CreatedPty) => void;
  /** The process is gone or never came; the text says why. */
  readonly ended: (text: string) => void;
}

/** What a pane does with the events of its process. A closing pane draws nothing, but its owner still hears of the end. */
export function createTerminalPaneProcessEvents(ports: PaneProcessEventPorts): Omit<TerminalProcessPorts, 'host'> {
  const { term, commands, lifecycle, isClosing, created, ended } = ports;
  const whileOpen =
    <Args extends unknown[]>(effect: (...args: Args) => void) =>
    (...args: Args): void => {
      if (!isClosing()) effect(...args);
    };
  return {
    render(data, done) {
      // What nobody sees any more is acknowledged at once, so that the process can end.
      if (isClosing()) return done();
      term.write(data, () => {
        commands.rendered(data);
        done();
      });
    },
    created: whileOpen(created),
    output: (data) => lifecycle?.output?.(data),
    control: whileOpen((message) => commands.shellSession.observe(message)),
    journal: whileOpen((run) => commands.outputJournal.accept(run)),
    exitStarted: whileOpen(() => commands.hints.withdraw()),
    exitDrained(exitCode) {
      lifecycle?.exited?.(exitCode);
      if (isClosing()) return;
      commands.end(exitCode < 0 ? null : exitCode);
      ended(`\r\n${notice('muted', t('terminal.processExited', { code: exitCode }))}`);
    },
    startFailed(error) {
      lifecycle?.failed?.();
      const reason = failureText(error);
      if (!isClosing()) ended(notice('error', t('terminal.startFailed', { error: reason })));
    },
    inputFailed: whileOpen(() => term.write(`\r\n${notice('error', t('terminal.inputFailed'))}`)),
  };
}
