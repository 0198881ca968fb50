import type { BoundaryReport, ScrubContext } from '#contracts/shared/boundary/index.ts';
import type { ConsoleLevel } from '#contracts/shared/shell/index.ts';
import {
  type DiagnosticEvent,
  diagnosticEventFromBoundaryReport,
  diagnosticEventFromFailure,
  type FailureInput,
  sanitizeDiagnosticEvent,
} from '#core/shared/diagnostics/diagnostic-event.ts';
import { DIAGNOSTIC_EVENT_VERSION } from '#core/shared/diagnostics/limits.ts';

/** The latest events tell the story; a bundle of a thousand is still read by a person. */
const MAX_EVENTS = 1_000;

/** A support bundle is sent by mail. */
const MAX_BUNDLE_BYTES = 8 * 1024 * 1024;

export interface SupportBundleInput {
  readonly application: Readonly<Record<string, string>>;
  readonly resources: Readonly<Record<string, unknown>>;
  readonly maxBytes?: number;
}

interface StoredEvent extends DiagnosticEvent {
  /** Milliseconds since the epoch. */
  readonly at: number;
}

/** Remembers the latest events of host and windows, for the support bundle. Nothing of it is stored. */
export class DiagnosticsService {
  readonly #context: ScrubContext;
  #events: readonly StoredEvent[] = [];

  constructor(context: ScrubContext) {
    this.#context = context;
  }

  record(value: unknown): { readonly ok: boolean } {
    const event = sanitizeDiagnosticEvent(value, this.#context);
    if (event) this.#events = [...this.#events.slice(1 - MAX_EVENTS), { at: Date.now(), ...event }];
    return { ok: event !== null };
  }

  /** A call of a window that failed as expected: the window knows the envelope, the cause stays here. */
  recordBoundary(report: BoundaryReport): void {
    this.record(diagnosticEventFromBoundaryReport(report, 'main:ipc', this.#context));
  }

  /** What a page wrote to its console, uncaught failures among it. Only what went wrong is kept. */
  recordPageConsole(level: ConsoleLevel, message: string): void {
    if (level !== 'error' && level !== 'warning') return;
    const place = { kind: 'page.console', code: 'page_console', ownerId: 'renderer:page', operationId: 'page.console' };
    this.record({
      version: DIAGNOSTIC_EVENT_VERSION,
      level: level === 'error' ? 'error' : 'warn',
      ...place,
      message,
    });
  }

  /** For failure paths: it never throws, and tells the terminal too. */
  reportFailure(input: FailureInput): void {
    try {
      const event = diagnosticEventFromFailure({ context: this.#context, ...input });
      this.record(event);
      console.error(`[${event.ownerId}] ${event.code}: ${event.message}`, event.details?.['cause'] ?? '');
    } catch (error) {
      console.error('[diagnostics] a failure could not be recorded:', error);
    }
  }

  /** The newest events first; the oldest are left out where the bundle would be too large. */
  buildSupportBundle(input: SupportBundleInput): { readonly json: string; readonly bytes: number } {
    const { application, resources, maxBytes = MAX_BUNDLE_BYTES } = input;
    let events = this.#events.toReversed();
    for (;;) {
      const json = `${JSON.stringify({ version: 1, application, events, resources }, null, 2)}\n`;
      const bytes = Buffer.byteLength(json);
      if (bytes <= maxBytes || events.length === 0) return { json, bytes };
      events = events.slice(0, Math.floor(events.length / 2));
    }
  }
}
