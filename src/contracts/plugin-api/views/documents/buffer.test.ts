/*
 * Exercises a plugin document buffer through its life: created for a declared slot within byte
 * budgets, initialized once, changed by batches of edits and turned into a recovery record. Each
 * operation takes a buffer and answers either a new one or a refusal with a reason, so the tests
 * chain results and compare reasons. Random batches are checked against CodeMirror's text model,
 * and hostile input must lead to a refusal or a storable buffer. The small helpers below supply
 * valid defaults, so that a case states only what it changes.
 */
import { ChangeSet, Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { hostileValues, withHostileMembers } from '../../workers/testing/hostile-values.ts';
import { documentAddress, SAMPLE_SLOT } from '../testing.ts';
import {
  createPluginDocumentBuffer,
  initializePluginDocumentBuffer,
  type PluginDocumentBuffer,
  type PluginDocumentResult,
} from './buffer.ts';
import { applyPluginDocumentEdits } from './edits.ts';
import { PLUGIN_DOCUMENT_BUFFER_LIMITS as LIMITS } from './limits.ts';
import {
  pluginDocumentRecoveryCollectionsIssue,
  pluginDocumentRecoveryRecord,
  pluginDocumentRecoveryRecordIssue,
} from './recovery.ts';

const PROJECT = documentAddress().projectSessionId;

/**
 * Unwraps a result that must succeed; a refusal during the preparation of a test then fails with
 * its own reason.
 */
function bufferOf(result: PluginDocumentResult): PluginDocumentBuffer {
  if (!result.ok) throw new Error(result.reason);
  return result.buffer;
}

const reasonOf = (result: PluginDocumentResult) => (result.ok ? null : result.reason);
/**
 * Overrides single members of a valid slot. The expected reasons rely on the sample being named
 * "query" and holding at most 4096 bytes.
 */
const create = (slot = {}, usage = {}) =>
  createPluginDocumentBuffer({ address: documentAddress(), slot: { ...SAMPLE_SLOT, ...slot }, usage });
/**
 * A created buffer is at revision 0 and initialization takes it to 1, so edits to what this
 * returns must name revision 1.
 */
const holding = (text: string) => bufferOf(initializePluginDocumentBuffer(bufferOf(create()), 0, { text }));
/**
 * Start and end lie on the same line; characters are counted from the start of that line.
 */
const edit = (from: number, to: number, text = 'x', line = 0) => ({
  range: { start: { line, character: from }, end: { line, character: to } },
  text,
});

// A buffer is charged its slot's full size when it is created, not the length of its text. With
// 4096 bytes left in the application it just fits; with 4095 it is refused. A usage that is not a
// number is refused as well, and a slot without recovery ignores the session's recovery budget.
test.each([
  [{ id: 'other' }, {}, 'the address names a different slot'],
  [{ maxBytes: '4096' }, {}, 'slot query asks for 4096 bytes, outside the declared range'],
  [{ languages: ['sql', 'x'.repeat(129)] }, {}, 'slot query has no language id'],
  [{ defaultLanguage: 'go' }, {}, 'slot query defaults to an undeclared language'],
  [{}, { installationBuffers: 128, installationBytes: 1e12 }, 'this installation holds enough'],
  [{}, { applicationBytes: LIMITS.liveBytesPerApplication - 4096 }, null],
  [
    {},
    { applicationBytes: LIMITS.liveBytesPerApplication - 4095 },
    'live text in this app exceeds its 268435456 byte budget',
  ],
  [{}, { sessionRecoveryBytes: Number.NaN }, 'session recovery exceeds its 33554432 byte budget'],
  [{ dirty: 'ephemeral', recovery: 'none' }, { sessionRecoveryBytes: 1e12 }, null],
])('a buffer is created only for a sound slot that fits the budgets (%#)', (slot, usage, reason) => {
  expect(reasonOf(create(slot, usage))).toBe(reason);
});

test('a buffer is initialized once, and only a sealed source may exceed what a plugin can send', () => {
  // The slot is as large as slots may be, so the limit on what a plugin sends is what refuses the
  // text, not the slot's own size.
  const fresh = bufferOf(create({ maxBytes: LIMITS.maxSlotBytes }));
  // Each "x" is one byte, so this is exactly one byte too long.
  const text = 'x'.repeat(LIMITS.initializeTextBytes + 1);
  const source = { sealed: true, text };
  const refusal = (input: unknown) => reasonOf(initializePluginDocumentBuffer(fresh, 0, input));
  expect(refusal({ text, source })).toBe('initial content exceeds 1048576 bytes');
  expect(refusal({ source: { text } })).toBe('initialize takes text or one sealed read-only source');
  expect(refusal({ text: '', language: 'go' })).toBe('go is not declared here');
  const buffer = bufferOf(initializePluginDocumentBuffer(fresh, 0, { source, language: 'text' }));
  expect(buffer).toMatchObject({ bytes: text.length, language: 'text', revision: 1, dirty: false });
  // The call names the current revision and is still refused: a buffer that has been initialized
  // can't be initialized again.
  expect(initializePluginDocumentBuffer(buffer, 1, { text: '' })).toEqual({
    ok: false,
    code: 'document_revision_conflict',
    reason: 'this buffer is at revision 1',
    revision: 1,
  });
});

// The text has "a" at 0, the emoji at 1 and 2, and the line end at 3 and 4. Coordinate 2 would
// split the surrogate pair and 4 the line end, so both are refused. The text takes 1 + 4 + 2 + 1 +
// 1 = 9 bytes, so 4087 more reach 4096 exactly and 4088 exceed it. In the last row the malformed
// second edit is reported before the excess of the first.
test.each([
  [[edit(1, 1), edit(1, 1)], 'two insertions share a coordinate'],
  [[edit(0, 0), edit(0, 1), edit(1, 1)], null],
  [[edit(3, 3), edit(0, 1)], 'edits overlap; a batch is not a queue'],
  [[edit(1, 0)], 'no such range here'],
  [[edit(2, 2)], 'no such range here'],
  [[edit(4, 4)], 'no such range here'],
  [[edit(1, 1, 'x', 1)], null],
  [[edit(2, 2, 'x', 1)], 'no such range here'],
  [[edit(0, 0, 'x', 3)], 'no such range here'],
  [[edit(0, 0, 'x'.repeat(4087))], null],
  [[edit(0, 0, 'x'.repeat(4088))], 'the result exceeds 4096 bytes'],
  [[edit(0, 0, 'x'.repeat(LIMITS.replacementBytes + 1))], 'too much replacement text'],
  [[edit(0, 0, 'x'.repeat(LIMITS.replacementBytes + 1)), null], 'an edit replaces a range with text'],
])('edits come in order and split neither a character nor a line end (%#)', (edits, reason) => {
  expect(reasonOf(applyPluginDocumentEdits(holding('a😀\r\nb\n'), 1, edits))).toBe(reason);
});

test('an empty batch changes nothing; a stale or last revision takes no edit', () => {
  const buffer = holding('a');
  // The very same object comes back, so an empty batch uses up no revision.
  expect(bufferOf(applyPluginDocumentEdits(buffer, 1, []))).toBe(buffer);
  // Even an empty batch must name the current revision.
  expect(reasonOf(applyPluginDocumentEdits(buffer, 0, []))).toBe('this buffer is at revision 1');
  // The edit names the matching revision, so only the lack of a next one can refuse it.
  const old = { ...buffer, revision: LIMITS.maxRevision };
  expect(reasonOf(applyPluginDocumentEdits(old, old.revision, [edit(0, 0)]))).toMatch('run out of revisions');
});

test('random batches give the text that the editor would, and every buffer can be stored', async () => {
  await runRandomSteps({
    // Buffer and model begin with the same text and must agree after every step.
    start: () => ({ buffer: holding('one\ntwo'), model: Text.of(['one', 'two']) }),
    steps: {
      edit(world, random) {
        const { model, buffer } = world;
        // The pattern takes a CRLF pair or a whole code point at a time, so no place falls inside
        // either. The end of the text is added because no match starts there.
        const places = [...buffer.text.matchAll(/\r\n|./gsu)].map(({ index }) => index).concat(model.length);
        // An even number of sorted places, taken in pairs, gives ranges that may touch but never
        // overlap: 2, 2, 5, 7 becomes an insertion at 2 and a replacement of 5 to 7.
        const ends = Array.from({ length: 2 + 2 * random.below(3) }, () => random.pick(places)).sort((a, b) => a - b);
        const changes = Array.from({ length: ends.length / 2 }, (_, index) => ({
          from: ends[2 * index]!,
          to: ends[2 * index + 1]!,
          insert: random.pick(['', 'ab', '\n', '\r', 'я😀\r\n']),
        }));
        // The model numbers lines from 1 and the edits from 0.
        const at = (offset: number) => ({
          line: model.lineAt(offset).number - 1,
          character: offset - model.lineAt(offset).from,
        });
        const edits = changes.map(({ from, to, insert }) => ({
          range: { start: at(from), end: at(to) },
          text: insert,
        }));
        const result = applyPluginDocumentEdits(buffer, buffer.revision, edits);
        // As the places are sorted, a range can end where the one before it starts only if both
        // are empty and at the same point. So 3, 3, 3, 3 must be refused, while 0, 3, 3, 5 must
        // pass.
        expect(result.ok).toBe(changes.every(({ to }, index) => to !== changes[index - 1]?.from));
        // After a refusal both sides stay as they were, and the next step goes on from there.
        if (!result.ok) return;
        // Holds even when the batch inserts nothing into empty ranges: every accepted batch that
        // has edits counts as a change.
        expect(result.buffer).toMatchObject({ revision: buffer.revision + 1, dirty: true });
        world.buffer = result.buffer;
        // With "\n" as the separator a carriage return stays in the text as a character. The
        // default would split there too, and the model's text would lose it.
        world.model = ChangeSet.of(changes, model.length, '\n').apply(model);
      },
    },
    check({ buffer, model }) {
      expect(buffer.text).toBe(model.toString());
      // The round trip through JSON shows that the record survives being stored as text.
      const stored = JSON.parse(JSON.stringify([pluginDocumentRecoveryRecord(buffer)]));
      expect(pluginDocumentRecoveryCollectionsIssue(stored, undefined, PROJECT)).toBeNull();
    },
  });
});

test.each([LIMITS.minSlotBytes, LIMITS.maxSlotBytes])(
  'as many buffers of %i bytes as are admitted can be stored',
  (maxBytes) => {
    const records = [];
    // Ends only when a buffer is refused. Each admitted one adds its full slot size to the
    // recovery usage, so the budget runs out. documentAddress has to give a new address each time,
    // or the list would hold one buffer twice.
    for (;;) {
      const result = create({ maxBytes }, { sessionRecoveryBytes: records.length * maxBytes });
      if (!result.ok) break;
      records.push(pluginDocumentRecoveryRecord(result.buffer));
    }
    expect(pluginDocumentRecoveryCollectionsIssue(records, [], PROJECT)).toBeNull();
    // One more record in the second list goes over a limit. Depending on the slot size that is the
    // count or the byte quota, so either reason will do.
    expect(pluginDocumentRecoveryCollectionsIssue(records, [records[0]], PROJECT)).toMatch(
      /too many plugin|project quota/,
    );
  },
);

test('a session takes only sound records of its own project, each once in a list', () => {
  const record = pluginDocumentRecoveryRecord(holding('я'));
  // The same record always stands in the second list, so the first acceptance also shows that a
  // buffer may occur once in each.
  const issue = (...active: unknown[]) => pluginDocumentRecoveryCollectionsIssue(active, [record], PROJECT);
  expect(issue(record)).toBeNull();
  expect(issue(record, record)).toBe('a buffer occurs twice');
  expect(issue({ ...record, key: '' })).toBe('a recovery record has exactly its declared fields');
  expect(issue({ ...record, projectSessionId: '' })).toBe('projectSessionId is not a name');
  expect(issue({ ...record, projectSessionId: 'other' })).toBe('a record belongs to another project');
  // The letter takes two bytes in UTF-8, so a count of 1, its length in characters, is wrong.
  expect(issue({ ...record, bytes: 1 })).toBe('text bytes are invalid');
  // The flag has to agree with the recovery mode. Once both say that nothing is kept, the record
  // is consistent, but a session still won't take it.
  expect(issue({ ...record, persistable: false })).toBe('persistence mode is invalid');
  expect(issue({ ...record, recovery: 'none', persistable: false })).toBe('a session keeps host-session buffers only');
});

test('whatever an operation is given, it refuses or answers a buffer that can be stored', () => {
  const hostile = hostileValues();
  // One buffer is at revision 0 and the other at 1, matching the calls below, so the revision
  // doesn't refuse the input before it is examined.
  const [fresh, filled] = [bufferOf(create()), holding('abc')];
  const init = { address: documentAddress(), slot: SAMPLE_SLOT, usage: { installationBytes: 0 } };
  const input = { text: 'a', source: { sealed: true, text: 'b' }, language: 'sql' };
  // No call is guarded, so an exception from any of them fails the test: bad input has to come
  // back as a refusal.
  const results = [
    ...withHostileMembers(init, hostile).map((value: any) => createPluginDocumentBuffer(value)),
    ...withHostileMembers(input, hostile).map((value) => initializePluginDocumentBuffer(fresh, 0, value)),
    ...withHostileMembers([edit(0, 1)], hostile, 4).map((value) => applyPluginDocumentEdits(filled, 1, value)),
    ...hostile.flatMap((value: any) => [
      applyPluginDocumentEdits(value, 0, []),
      initializePluginDocumentBuffer(value, 0, input),
    ]),
  ];
  const records = results.filter((result) => result.ok).map(({ buffer }) => pluginDocumentRecoveryRecord(buffer));
  // Comparing with a set that holds just null also requires at least one accepted buffer; with
  // none, the set would be empty and the test would fail.
  expect(new Set(records.map(pluginDocumentRecoveryRecordIssue))).toEqual(new Set([null]));
});
