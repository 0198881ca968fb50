import type { ConsoleLevel } from '#contracts/shared/shell/index.ts';
import type { ProtocolSession, Result } from './protocol.ts';

const LEVELS: Readonly<Record<string, ConsoleLevel>> = {
  debug: 'debug',
  verbose: 'debug',
  trace: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};

/** Said of a view's first, empty document, which has the window's origin and never a script. */
const OF_AN_EMPTY_VIEW = 'An iframe which has both allow-scripts and allow-same-origin';

/** Hands on what the page's scripts print, what they fail with, and what the browser says about them. */
export function mirrorConsole(session: ProtocolSession, report: (level: ConsoleLevel, text: string) => void): void {
  /** The browser keeps what a message is about, with all that this hangs on to, until it hears that nobody will ask. */
  const release = (about: readonly (Result | undefined)[] = []): void => {
    if (about.some((each) => each?.['objectId']))
      session.tell('Runtime.releaseObjectGroup', { objectGroup: 'console' });
  };
  session.on('Runtime.consoleAPICalled', ({ type, args }) => {
    release(args);
    report(LEVELS[type] ?? 'info', args.map(printed).join(' '));
  });
  session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    release([exceptionDetails.exception]);
    report('error', exceptionDetails.exception?.description ?? exceptionDetails.text);
  });
  session.on('Log.entryAdded', ({ entry }) => {
    release(entry.args);
    if (!entry.text.startsWith(OF_AN_EMPTY_VIEW)) report(LEVELS[entry.level] ?? 'info', entry.text);
  });
  session.tell('Log.enable');
}

function printed({ type, value, description }: Result): string {
  if (type === 'string') return value;
  return description ?? JSON.stringify(value) ?? String(value);
}
