/*
 * Cancels a recording at two moments at which the host does not know of it yet: while its
 * capability is being asked for, and while a start is being admitted. Promises that the test
 * settles by hand hold the recorder at each of them. The first run must then ask for no admission,
 * and the second must give back the one it got.
 */
import { expect, test, vi } from 'vitest';
import type { DebugRecordingCapability } from '#contracts/shared/debug/recording.ts';
import { DebugRecorder } from './debug-recorder.ts';

const AVAILABLE: DebugRecordingCapability = { available: true, provider: 'js-debug', reason: null };

test('a recording that is cancelled before it reaches the host runs nothing', async () => {
  const capability = Promise.withResolvers<DebugRecordingCapability>();
  const admission = Promise.withResolvers<string>();
  const host = {
    debugRecordingCapability: vi
      .fn<() => Promise<DebugRecordingCapability>>(async () => AVAILABLE)
      .mockReturnValueOnce(capability.promise),
    debugStartAdmission: vi.fn(() => admission.promise),
    debugCancelStart: vi.fn(async () => undefined),
    debugRecordLaunch: vi.fn(() => Promise.reject(new Error('A program was started'))),
    debugRecordStatements: vi.fn(() => Promise.reject(new Error('Nothing runs'))),
    debugCancelRecording: vi.fn(async () => undefined),
  };
  const recorder = new DebugRecorder({
    host,
    chooseLaunch: async () => ({
      configuration: { name: 'a', type: 'node', request: 'launch', program: 'a.js' },
      workspaceRoot: '/project',
    }),
    documentRevision: () => '1',
    current: () => true,
    ask: () => undefined,
    openStep: () => undefined,
    canRecord: () => true,
    recordable: () => undefined,
    notify: () => undefined,
    changed: () => undefined,
  });

  const probed = recorder.recordAndRun();
  await vi.waitFor(() => expect(host.debugRecordingCapability).toHaveBeenCalled());
  // The recorder is idle again from here, though the first run still waits for its capability.
  await recorder.cancel();
  capability.resolve(AVAILABLE);
  await probed;
  expect(host.debugStartAdmission).not.toHaveBeenCalled();

  const admitted = recorder.recordAndRun();
  await vi.waitFor(() => expect(host.debugStartAdmission).toHaveBeenCalled());
  await recorder.cancel();
  admission.resolve('ticket');
  await admitted;
  // The ticket came after the cancelling, so the run itself has to hand it back.
  expect(host.debugCancelStart).toHaveBeenCalledExactlyOnceWith('ticket');
  expect([host.debugRecordLaunch.mock.calls, recorder.active]).toEqual([[], false]);
});
