import { readFileSync } from 'node:fs';
import path from 'node:path';
import { parseRendererTelemetryError, type WindowErrorReport } from '#contracts/shared/reporting/window-report.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';

/** The running client. */
export interface ErrorReporter {
  captureError(error: unknown): void;
  captureRendererError(report: WindowErrorReport): void;
  /** Waits a bounded time for what is on its way. */
  flush(): Promise<unknown>;
}

export interface ErrorReportingModule {
  /** `isSending` is asked for every event and breadcrumb. */
  startTelemetry(isSending: () => boolean, endpoint: string): ErrorReporter;
}

/** The person's consent as it is stored. Only a plain `true` or `false` counts. */
export function telemetryFlagFromDisk(userDataDirectory: string): boolean {
  try {
    const text = readFileSync(path.join(userDataDirectory, 'settings.json'), 'utf8');
    const { telemetry } = JSON.parse(text) as { telemetry?: unknown };
    return typeof telemetry === 'boolean' ? telemetry : DEFAULT_SETTINGS.telemetry;
  } catch {
    return DEFAULT_SETTINGS.telemetry;
  }
}

/** Error reports of the host and its windows. It takes both consent and an endpoint; once off, it stays off. */
export class MainTelemetry {
  readonly #consents: () => boolean;
  readonly #endpoint: string;
  #initialized: Promise<void> | undefined;
  #sending = false;
  #reporter: ErrorReporter | undefined;

  constructor(consents: () => boolean, environment: NodeJS.ProcessEnv) {
    this.#consents = consents;
    this.#endpoint = environment['VORN_TELEMETRY_DSN']?.trim() ?? '';
  }

  get sending(): boolean {
    return this.#sending;
  }

  /** Decides once, and answers whether reports are sent. Never rejects. */
  async initMainTelemetry(load: () => Promise<ErrorReportingModule>): Promise<boolean> {
    await (this.#initialized ??= this.#initialize(load));
    return this.#sending;
  }

  /** Settles when the report has left, or has been given up. */
  async captureError(error: unknown): Promise<void> {
    this.#attempt((reporter) => reporter.captureError(error));
    await this.flush();
  }

  captureWindowReport(json: unknown): void {
    this.#attempt((reporter) => {
      const report = parseRendererTelemetryError(json);
      if (report) reporter.captureRendererError(report);
    });
  }

  async flush(): Promise<void> {
    if (this.#sending) await this.#reporter?.flush().catch(unsent);
  }

  stop(): void {
    this.#sending = false;
  }

  async #initialize(load: () => Promise<ErrorReportingModule>): Promise<void> {
    this.#sending = this.#endpoint !== '' && this.#consents();
    if (!this.#sending) return;
    try {
      this.#reporter = (await load()).startTelemetry(() => this.#sending, this.#endpoint);
    } catch (error) {
      this.#sending = false;
      console.error('[telemetry] initialization failed:', error);
    }
  }

  #attempt(send: (reporter: ErrorReporter) => void): void {
    try {
      if (this.#sending && this.#reporter) send(this.#reporter);
    } catch (error) {
      unsent(error);
    }
  }
}

function unsent(error: unknown): void {
  console.error('[telemetry] a report was not sent:', error);
}
