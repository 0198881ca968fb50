/** How a terminal, a session that ends or another program asks this one to go. */
const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;

export interface SignalPorts {
  /** Ends in order: the person may still be asked about unsaved work. */
  quit(): void;
  exit(status: number): void;
}

/** Quits at the first signal and ends at once at the second. */
export function quitOnSignals({ quit, exit }: SignalPorts): void {
  let isAsked = false;
  for (const signal of SIGNALS) {
    process.on(signal, () => {
      if (isAsked) exit(1);
      isAsked = true;
      quit();
    });
  }
}
