export interface InputReadinessPorts {
  /** Whether the process's owner still wants to know. */
  readonly current: () => boolean;
  /** Whether an output shows that the process waits for input. */
  readonly recognize: (output: string) => boolean | Promise<boolean>;
  readonly ready: () => void;
}

/**
 * Finds out when a process is ready for input by what it prints. An answer about an output that has
 * changed meanwhile counts for nothing.
 */
export class ProcessInputReadiness {
  readonly #ports: InputReadinessPorts;
  #output = '';
  #revision = 0;
  #isRecognizing = false;
  #isProbeWanted = false;

  constructor(ports: InputReadinessPorts) {
    this.#ports = ports;
  }

  /** Takes the latest output. Whoever waits for a quiet moment passes false and probes then. */
  changed(output: string, probeNow = true): void {
    this.#output = output;
    this.#revision += 1;
    if (probeNow) this.probe();
  }

  probe(): void {
    this.#isProbeWanted = true;
    if (this.#isRecognizing || !this.#ports.current()) return;
    this.#isProbeWanted = false;
    const revision = this.#revision;
    let answer: boolean | Promise<boolean>;
    try {
      answer = this.#ports.recognize(this.#output);
    } catch {
      return;
    }
    if (typeof answer === 'boolean') {
      this.#conclude(answer, revision);
      return;
    }
    this.#isRecognizing = true;
    answer.then(
      (isReady) => this.#recognized(isReady, revision),
      () => this.#recognized(false, revision),
    );
  }

  #recognized(isReady: boolean, revision: number): void {
    this.#isRecognizing = false;
    if (revision !== this.#revision && this.#isProbeWanted) this.probe();
    else this.#conclude(isReady, revision);
  }

  #conclude(isReady: boolean, revision: number): void {
    if (isReady && revision === this.#revision && this.#ports.current()) this.#ports.ready();
  }
}
