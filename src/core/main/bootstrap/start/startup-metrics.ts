/** Tells once per stage how long the host's start took, in milliseconds since the process started. */
export class MainStartupMetrics {
  readonly #clock: () => number;
  readonly #report: (line: string) => void;
  readonly #stages = new Map<string, number>();

  constructor(clock = () => performance.now(), report: (line: string) => void = (line) => console.info(line)) {
    this.#clock = clock;
    this.#report = report;
  }

  reach(stage: string): void {
    if (this.#stages.has(stage)) return;
    const milliseconds = Math.round(this.#clock());
    this.#stages.set(stage, milliseconds);
    try {
      this.#report(`[startup-main] ${JSON.stringify({ stage, milliseconds })}`);
    } catch {
      // A closed terminal must not stop the start.
    }
  }
}
