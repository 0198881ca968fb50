/*
 * Runs the recovery of unsaved texts against stub ports that log their effects, so a test checks
 * both what happened and in which order. The one waiting tab has one buffer, which belongs to
 * another project session than the current one.
 */
import { expect, test } from 'vitest';
import { PluginViewRecovery, type PluginViewRecoveryPorts } from './view-recovery.ts';

function setUp(answer: string, savePath: string | null) {
  const effects: string[] = [];
  const buffer = {
    installationId: 'i',
    projectSessionId: 'other',
    viewRecordId: 'tab',
    slotId: 'note',
    text: 'unsaved',
  };
  const ports = {
    internals: {
      choose: async () => answer,
      api: {
        chooseSavePath: async () => savePath,
        writeFile: async (path: string, text: string) => effects.push(`${path}: ${text}`),
      },
    },
    viewRestores: {
      all: () => [{ pluginId: 'notes', installation: 'i', record: { recordId: 'tab', templateId: 'editor' } }],
      drop: () => effects.push('drop'),
    },
    documentBuffers: {
      pendingRecovery: () => [buffer],
      retainedRecord: () => buffer,
      // `push` returns the new length, so this logs the call and answers true.
      forgetRetained: () => effects.push('forget') > 0,
      quarantine: (_address: unknown, retain: boolean) => effects.push(retain ? 'retain' : 'give up'),
      finishReplacement() {},
    },
    // With no view host running, only the waiting tab is asked about.
    viewsOf: () => undefined,
    projectSessionId: () => 'here',
    viewLayoutChanged() {},
  };
  return { effects, recovery: new PluginViewRecovery(ports as unknown as PluginViewRecoveryPorts) };
}

// A row holds the answer, the save path, whether the replacement goes on, and the effects. An
// export without a path stops it just as a cancel does, and the tab is dropped only when it goes
// on.
test.each([
  ['cancel', null, false, []],
  ['export', null, false, []],
  ['export', '/note.txt', true, ['/note.txt: unsaved', 'give up', 'drop']],
  ['retain', null, true, ['retain', 'drop']],
  ['discard', null, true, ['give up', 'drop']],
])('a text that the new package can’t open: %s to %s', async (answer, savePath, goesOn, expected) => {
  const { effects, recovery } = setUp(answer, savePath);
  expect(await recovery.prepareDocumentReplacement('notes', { removed: true, templates: {} }, 'update')).toBe(goesOn);
  recovery.finishDocumentReplacement('update', goesOn);
  expect(effects).toEqual(expected);
});

// The session ids `other` and `here` differ, so both calls stop before they reach a port that
// logs.
test('another project’s retained text can be neither exported nor discarded', async () => {
  const { effects, recovery } = setUp('export', '/note.txt');
  const answers = [await recovery.exportRetainedDocument('key'), recovery.discardRetainedDocument('key')];
  expect([answers, effects]).toEqual([[false, false], []]);
});
