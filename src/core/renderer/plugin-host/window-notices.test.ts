/*
 * Runs the quiesce listener against a fake api whose calls each add a word to one list, so that
 * the list shows the order of effects. A drain is sent, then its release while the question is
 * still open, and only then the answer. Whichever way the person answers, the steps of the release
 * must come after the last step of the drain.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { PluginQuiesceNotice } from '#contracts/plugin-api/updates/quiesce.ts';
import { type PluginWindowNoticePorts, subscribePluginWindowNotices } from './window-notices.ts';

// No row ends with an acknowledgement of the release, because the release is sent with `committed:
// false`.
test.each([
  [true, 'ask', ['ask', 'draining', 'flush', 'ack draining', 'finish false', 'released', 'flush']],
  [false, 'ask', ['ask', 'refuse', 'finish false', 'released', 'flush']],
  // What only the plugin has of a file is lost with an update too.
  [false, 'stop', ['stop', 'refuse', 'finish false', 'released', 'flush']],
])(
  'a release that overtakes a question about unsaved texts waits for its answer (%s, %s)',
  async (agrees, asked, expected) => {
    const steps: string[] = [];
    // Both questions wait for this one promise, so the test settles whichever the row reaches.
    const answer = Promise.withResolvers<boolean>();
    let send: (notice: PluginQuiesceNotice) => void = () => undefined;
    const [stopSchedules] = subscribePluginWindowNotices({
      api: {
        onScheduleRun: () => () => undefined,
        onHostTerminalLaunch: () => undefined,
        onPluginsChanged: () => undefined,
        onPluginUpdateReturned: () => undefined,
        onPluginsQuiesce: (listener: typeof send) => (send = listener),
        pluginsQuiesceAck: async (_opId: string, phase: string) => steps.push(`ack ${phase}`),
        pluginsQuiesceRefuse: async () => steps.push('refuse'),
      },
      schedules: () => undefined,
      quiesce: ({ phase }: PluginQuiesceNotice) => void steps.push(phase),
      flushSession: async () => steps.push('flush'),
      mayStop: () => (steps.push('stop'), answer.promise),
      documentRecovery: () => ({
        prepareDocumentReplacement: () => (steps.push('ask'), answer.promise),
        finishDocumentReplacement: (_opId: string, committed: boolean) => steps.push(`finish ${committed}`),
      }),
    } as unknown as PluginWindowNoticePorts);
    onTestFinished(stopSchedules!);
    const notice = { opId: 'update', order: ['notes'] };
    // With `removed` true the drain skips `mayStop` and goes straight to the document question.
    send({
      ...notice,
      phase: 'draining',
      replacements: [{ pluginId: 'notes', removed: asked === 'ask', templates: {} }],
    });
    send({ ...notice, phase: 'released', committed: false });
    answer.resolve(agrees);
    // The steps come over several asynchronous turns after the answer, hence the polling.
    await expect.poll(() => steps).toEqual(expected);
  },
);
