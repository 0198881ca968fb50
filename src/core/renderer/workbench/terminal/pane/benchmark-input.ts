import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';

const EVENT = 'vorn:terminal-benchmark-input';

/** Lets an automated run type commands, by an event that names the terminal's process. Answers the end of it. */
export function followBenchmarkInput(run: (ptyId: string, command: string) => void): () => void {
  const listeners = new AbortController();
  const accept = ({ detail }: CustomEvent<unknown>): void => {
    const { id, command } = (detail ?? {}) as { readonly id?: unknown; readonly command?: unknown };
    if (typeof id !== 'string' || typeof command !== 'string' || command.trim() === '') return;
    if (command.length <= TERMINAL_POLICY.assistant.commandChars && !/[\0\n\r]/.test(command)) run(id, command);
  };
  window.addEventListener(EVENT, (event) => accept(event as CustomEvent<unknown>), { signal: listeners.signal });
  return () => listeners.abort();
}
