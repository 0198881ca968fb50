import { PLUGIN_NATIVE_PROCESS_WATCH_MS } from '../../../plugin-host/runtime/native/limits.ts';

export interface SessionSwitchDeadline {
  /** After everything that may have begun or ended a switch. */
  check(): void;
  dispose(): void;
}

/** Gives up on a change that the tool never confirms. */
export function createSessionSwitchDeadline(
  adapter: { switchPending(): string | null; switchExpired(): void },
  ms = PLUGIN_NATIVE_PROCESS_WATCH_MS,
): SessionSwitchDeadline {
  let armed: string | null = null;
  let timer: NodeJS.Timeout | undefined;

  function dispose(): void {
    clearTimeout(timer);
    armed = null;
  }

  return {
    check() {
      const token = adapter.switchPending();
      if (token === armed) return;
      dispose();
      if (token === null) return;
      armed = token;
      timer = setTimeout(() => {
        dispose();
        if (adapter.switchPending() === token) adapter.switchExpired();
      }, ms);
    },
    dispose,
  };
}
