import { isPlainRecord } from '../channels/checks.ts';

/** Holds a deep stack; anything larger carries data. */
export const MAX_RENDERER_TELEMETRY_JSON_CHARS = 65_536;

const FIELDS: ReadonlySet<string> = new Set([
  'event_id',
  'timestamp',
  'platform',
  'level',
  'message',
  'exception',
  'stacktrace',
  'breadcrumbs',
  'contexts',
  'tags',
  'extra',
  'fingerprint',
  'logger',
]);
const LEVELS: readonly unknown[] = [undefined, 'fatal', 'error', 'warning'];

/** An error report on its way from a window to the host. */
export type WindowErrorReport = Readonly<Record<string, unknown>>;

export function parseRendererTelemetryError(text: unknown): WindowErrorReport | null {
  if (typeof text !== 'string' || text.length > MAX_RENDERER_TELEMETRY_JSON_CHARS) return null;
  let report: unknown;
  try {
    report = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isPlainRecord(report) || !Object.keys(report).every((key) => FIELDS.has(key))) return null;
  if (!LEVELS.includes(report['level'])) return null;
  return typeof report['message'] === 'string' || isPlainRecord(report['exception']) ? report : null;
}

/** An event of the window's client as the host takes it; null for one that it would refuse. */
export function rendererTelemetryErrorJson(event: unknown): string | null {
  if (!isPlainRecord(event) || (event['type'] !== undefined && event['type'] !== 'error')) return null;
  try {
    const json = JSON.stringify(Object.fromEntries(Object.entries(event).filter(([key]) => FIELDS.has(key))));
    return parseRendererTelemetryError(json) && json;
  } catch {
    return null;
  }
}
