import { type BoundaryReport, type ScrubContext, scrubText } from '#contracts/shared/boundary/index.ts';
import type { PluginDiagnosticEntry, RecordingAnswer } from '#contracts/shared/channels/diagnostics.ts';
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
  readonly plugins: Readonly<Record<string, readonly PluginDiagnosticEntry[]>>;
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

  record(value: unknown): RecordingAnswer {
    const event = sanitizeDiagnosticEvent(value, this.#context);
    if (event) this.#events = [...this.#events.slice(1 - MAX_EVENTS), { at: Date.now(), ...event }];
    return event ? { ok: true } : { ok: false, reason: 'invalid' };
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

  /** The host's newest events first; the oldest of every list are left out where the bundle would be too large. */
  buildSupportBundle(input: SupportBundleInput): { readonly json: string; readonly bytes: number } {
    const { application, resources, maxBytes = MAX_BUNDLE_BYTES } = input;
    const logs = Object.entries(input.plugins).map(
      ([id, log]) => [id, log.map((entry) => this.#scrubbed(entry))] as const,
    );
    for (let most = MAX_EVENTS; ; most = Math.floor(most / 2)) {
      const events = newest(this.#events, most).toReversed();
      const plugins = Object.fromEntries(logs.map(([id, log]) => [id, newest(log, most)]));
      const json = `${JSON.stringify({ version: 1, application, events, plugins, resources }, null, 2)}\n`;
      const bytes = Buffer.byteLength(json);
      if (bytes <= maxBytes || most === 0) return { json, bytes };
    }
  }

  /** A plugin's texts are its own, and may name the home directory or a token. */
  #scrubbed(entry: PluginDiagnosticEntry): unknown {
    const scrub = (value: unknown): unknown => (typeof value === 'string' ? scrubText(value, this.#context) : value);
    const dims =
      entry.dims && Object.fromEntries(Object.entries(entry.dims).map(([name, value]) => [name, scrub(value)]));
    return { ...entry, code: scrub(entry.code), dims };
  }
}

function newest<Entry>(entries: readonly Entry[], most: number): readonly Entry[] {
  return entries.slice(Math.max(entries.length - most, 0));
}
