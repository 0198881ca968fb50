/*
 * Checks what may leave the application in usage events and error reports, and that a client which
 * fails to start leaves sending off. Consent is read from a real settings file in a temporary
 * folder, while the clients are fakes passed in through the loader parameters, so no service is
 * contacted. Failures are observed through a silenced `console.error`.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { parseRendererTelemetryError, rendererTelemetryErrorJson } from '#contracts/shared/reporting/window-report.ts';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import { Analytics, sanitizeAnalyticsEvent } from './analytics.ts';
import { MainTelemetry, telemetryFlagFromDisk } from './telemetry.ts';

/**
 * Call it inside a running test: the spy is restored when that test finishes.
 */
function loggedErrors() {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  return log;
}

// The string "true" is no boolean and falls back to the default. Broken JSON and `null` both
// throw, the latter when its member is read, and end at the same default.
test.each([
  ['{"telemetry":true}', true],
  ['{"telemetry":"true"}', false],
  ['{"telemetry":tr', false],
  ['null', false],
])('the settings file %s gives consent: %s', (text, consents) => {
  const folder = temporaryFolder();
  writeFileSync(path.join(folder, 'settings.json'), text);
  expect(telemetryFlagFromDisk(folder)).toBe(consents);
});

// The path fails on its slashes. The `ghp_` word fits the vocabulary pattern, so only the
// scrubbing keeps it out.
test.each([
  [[1], undefined],
  [{ adapterId: Number.NaN, hintKey: {}, hasProposal: null }, undefined],
  [{ adapterId: '/home/ann/a.txt', hintKey: 'ghp_0123456789abcdefghij' }, undefined],
  [
    { adapterId: 'npm', hasProposal: false, other: 1 },
    { adapterId: 'npm', hasProposal: false },
  ],
])('of the properties %j are sent %j', (given, props) => {
  expect(sanitizeAnalyticsEvent('terminal_diagnosis', given)).toEqual({ name: 'terminal_diagnosis', props });
  // A lookup in a plain object would find an inherited `constructor`; the map does not.
  expect(sanitizeAnalyticsEvent('constructor', given)).toBeNull();
});

test('a usage client that fails to start is sent nothing', async () => {
  const log = loggedErrors();
  const client = { initialize: () => Promise.reject(new Error('no')), trackEvent: vi.fn(async () => {}) };
  const analytics = new Analytics({ key: 'A-SH-1', environment: {}, version: '1.0.0' });
  await analytics.initAnalytics(true, async () => client);
  analytics.trackAppEvent('app_started');
  expect(client.trackEvent).not.toHaveBeenCalled();
  expect(log).toHaveBeenCalledWith('[analytics] initialization failed:', new Error('no'));
});

// Consent and an endpoint are both given, so that the loader is reached. The second call awaits
// the first one's promise, hence the single log entry.
test('an error client that fails to load stays off for the run', async () => {
  const log = loggedErrors();
  const telemetry = new MainTelemetry(() => true, { VORN_TELEMETRY_DSN: 'https://key@example.org/1' });
  const load = vi.fn(() => Promise.reject(new Error('no')));
  expect([await telemetry.initMainTelemetry(load), await telemetry.initMainTelemetry(load)]).toEqual([false, false]);
  expect(log).toHaveBeenCalledExactlyOnceWith('[telemetry] initialization failed:', new Error('no'));
});

test('only an error of bounded size and known members travels from a window', () => {
  // The empty frame takes 14 characters, so a length of 65,536 gets 65,522 times `x`.
  const ofLength = (length: number): string =>
    JSON.stringify({ message: 'x'.repeat(length - '{"message":""}'.length) });
  expect(parseRendererTelemetryError(ofLength(65_536))).not.toBeNull();
  // One character too many, an unknown member, an array, broken JSON and a value that is no
  // string.
  for (const text of [ofLength(65_537), '{"message":"a","user":{}}', '[]', '{', 5]) {
    expect(parseRendererTelemetryError(text)).toBeNull();
  }
  // The writing side drops an unknown member that the reading side would refuse.
  expect(rendererTelemetryErrorJson({ message: 'a', user: {} })).toBe('{"message":"a"}');
  // JSON cannot hold the bigint, and the last entry's `message` replaces the valid one in the
  // spread below.
  const refused = [{ type: 'transaction' }, { level: 'info' }, { extra: 1n }, { message: 1, exception: [] }];
  for (const event of refused) expect(rendererTelemetryErrorJson({ message: 'a', ...event })).toBeNull();
});
