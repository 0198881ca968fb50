/*
 * Checks which events the sanitizer refuses and what a support bundle holds in the end. One valid
 * event is the base: most refusal cases spoil a single member of it. The bundle test feeds one
 * service through three of its entry points, then reads the result back from the JSON.
 */
import { expect, test, vi } from 'vitest';
import { sanitizeDiagnosticEvent } from '#core/shared/diagnostics/diagnostic-event.ts';
import { DiagnosticsService } from './diagnostics-service.ts';

const event = {
  version: 1,
  level: 'warn',
  kind: 'session.save',
  code: 'session_slow',
  ownerId: 'renderer:application',
  operationId: 'session.save',
  message: 'took long in /home/anna/work',
};

test.each([
  ['a member too many', { ...event, extra: 1 }],
  ['a blank message', { ...event, message: ' ' }],
  ['an unknown level', { ...event, level: 'fatal' }],
  ['a kind with blanks', { ...event, kind: 'a b' }],
  ['details that are a list', { ...event, details: [] }],
  ['a text', 'event'],
])('an event with %s is refused', (_name, value) => expect(sanitizeDiagnosticEvent(value, {})).toBeNull());

test('a support bundle holds the latest events without secrets and home directory, and fits its limit', () => {
  // `reportFailure` prints to the terminal as well, which would clutter the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const diagnostics = new DiagnosticsService({ homeDir: '/home/anna' });
  // The second event differs only in its version; it is refused and must not show up among the
  // codes below.
  expect([diagnostics.record(event), diagnostics.record({ ...event, version: 2 })]).toEqual([
    { ok: true },
    { ok: false, reason: 'invalid' },
  ]);
  diagnostics.reportFailure({
    ownerId: 'main:application',
    operationId: 'application.resources.dispose',
    code: 'main_cleanup_failed',
    message: 'MAIN resource cleanup failed',
    error: new Error('password=hunter2hunter2 in /home/anna/x'),
  });
  // Dropped by its level before anything is recorded.
  diagnostics.recordPageConsole('info', 'a greeting');
  diagnostics.recordPageConsole('error', '[app] save failed in /home/anna/x');
  const bundle = (maxBytes?: number) =>
    diagnostics.buildSupportBundle({
      application: { name: 'Vorn' },
      plugins: { git: [{ ts: 1, kind: 'sync', code: 'slow', dims: { place: '/home/anna/x' } }] },
      resources: {},
      ...(maxBytes ? { maxBytes } : {}),
    });
  const { json, bytes } = bundle();
  expect(bytes).toBe(Buffer.byteLength(json));
  // Newest first, so the codes come in the reverse order of recording.
  expect((JSON.parse(json) as { events: { code: string }[] }).events.map(({ code }) => code)).toEqual([
    'page_console',
    'main_cleanup_failed',
    'session_slow',
  ]);
  expect(json).toContain('"place": "~/x"');
  expect(json).not.toMatch(/hunter2|anna/);
  // The limit per list is halved from 1000 down to 3, 1 and 0 until the text fits; here only the
  // frame with empty lists does.
  expect(bundle(200).bytes).toBeLessThanOrEqual(200);
  vi.restoreAllMocks();
});
