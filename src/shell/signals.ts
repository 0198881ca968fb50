/** How a terminal, a session that ends or another program asks this one to go. */
const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;

/** A terminal that closes tells every program in it, and those that started the application pass it on. */
const SAME_REQUEST_MS = 1000;

export interface SignalPorts {
  /** Ends in order: the person may still be asked about unsaved work. */
  quit(): void;
  exit(status: number): void;
}

/** Quits at the first request and ends at once at the second. */
export function quitOnSignals({ quit, exit }: SignalPorts): void {
  let askedAt: number | undefined;
  for (const signal of SIGNALS) {
    process.on(signal, () => {
      const now = performance.now();
      if (askedAt === undefined) {
        askedAt = now;
        quit();
      } else if (now - askedAt > SAME_REQUEST_MS) exit(1);
    });
  }
}
