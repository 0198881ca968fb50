import type { PluginDiagnosticEvent } from '../../plugin-api/contracts/diagnostic-event.ts';
import { request } from './channel.ts';
import { type Check, isPlainRecord, optional, parsedLater } from './checks.ts';
import { type PluginPrincipal, pluginPrincipal } from './principal.ts';

export type SupportBundleAnswer =
  | { readonly ok: true; readonly path: string; readonly bytes: number }
  | { readonly ok: false; readonly reason: 'cancelled' };

/** An event that is dropped is an ordinary answer, not a failure. */
export type RecordingAnswer =
  | { readonly ok: true }
  | { readonly ok: false; readonly reason: 'invalid' | 'capacity' | 'rate_limited' };

/** What a plugin told about itself, with the time in milliseconds since 1970. */
export interface PluginDiagnosticEntry extends PluginDiagnosticEvent {
  readonly ts: number;
}

/** Judged by the diagnostics themselves, which refuse what is malformed. */
const diagnosticRecord: Check<object> = (value, field) => (isPlainRecord(value) ? null : `${field} must be a record`);

export const diagnosticsChannels = {
  /** Adds to a plugin's own log; `sanitizePluginDiagnosticEvent` judges the event. */
  diagEmit: request<(event: unknown, principal: PluginPrincipal) => RecordingAnswer>('diag:emit', [
    parsedLater(),
    pluginPrincipal,
  ]),
  diagSnapshot: request<(principal: PluginPrincipal) => PluginDiagnosticEntry[]>('diag:snapshot', [pluginPrincipal]),
  /** Records an event of the window, or with a principal of that plugin. One that speaks for the host is refused. */
  diagRecord: request<(event: object, principal?: PluginPrincipal) => RecordingAnswer>('diag:record', [
    diagnosticRecord,
    optional(pluginPrincipal),
  ]),
  /** Writes what helps to find a fault into a file that the person picks. Takes the window's own resources. */
  exportSupportBundle: request<(resources: object) => SupportBundleAnswer>('diag:export-support-bundle', [
    diagnosticRecord,
  ]),
};
