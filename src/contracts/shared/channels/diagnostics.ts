import { request } from './channel.ts';
import { type Check, isPlainRecord } from './checks.ts';

export type SupportBundleAnswer =
  | { readonly ok: true; readonly path: string; readonly bytes: number }
  | { readonly ok: false; readonly reason: 'cancelled' };

/** Judged by the diagnostics themselves, which refuse what is malformed. */
const diagnosticRecord: Check<Readonly<Record<string, unknown>>> = (value, field) =>
  isPlainRecord(value) ? null : `${field} must be a record`;

export const diagnosticsChannels = {
  /** Records an event of the window. One that speaks for the host is refused. */
  recordDiagnostic: request<(event: Readonly<Record<string, unknown>>) => { ok: boolean }>('diag:record', [
    diagnosticRecord,
  ]),
  /** Writes what helps to find a fault into a file that the person picks. Takes the window's own resources. */
  exportSupportBundle: request<(resources: Readonly<Record<string, unknown>>) => SupportBundleAnswer>(
    'diag:export-support-bundle',
    [diagnosticRecord],
  ),
};
