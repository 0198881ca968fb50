/*
 * Exercises the checks by running each on a sample value under the field name x and comparing the
 * whole answer, where null means accepted. The first two groups are tables of value and expected
 * fault, so a new rule needs only a new row. The last two tests cover the two forms of a long text
 * and one rule of a plugin channel.
 */
import { describe, expect, it } from 'vitest';
import {
  bytes,
  either,
  finiteNumber,
  list,
  longText,
  nullable,
  oneOf,
  optional,
  record,
  recordOf,
  text,
} from './checks.ts';
import { fileResourceMutation } from './file-arguments.ts';
import { BulkText } from '#contracts/shared/shell/index.ts';
import { pluginServiceProcessChannels } from './plugins/processes.ts';
import { textBytes, textPieces, textStrings, wholeText } from './long-text.ts';

describe('checks name the field and the fault', () => {
  // One required and one optional member, so the rows can reach nested faults: with sizes [1, 9]
  // the second item exceeds 5 and is named x.sizes[1], while [1, 2, 3] fails on length before its
  // items are looked at.
  const options = record({ eol: oneOf('lf', 'crlf'), sizes: optional(list(finiteNumber({ max: 5 }), 2)) });
  // Some rows depend on how the value is built. Object.create gives a prototype other than
  // Object.prototype, so the record is refused before eol is looked up, and JSON.parse makes
  // __proto__ an own key, which an object literal would not. The text 'éé' is two UTF-16 units but
  // four UTF-8 bytes, exactly the limit.
  it.each([
    [options, { eol: 'lf' }, null],
    [options, { eol: 'lf', sizes: [1, 9] }, 'x.sizes[1] must be a number of at most 5'],
    [options, { eol: 'lf', sizes: [1, 2, 3] }, 'x.sizes must be a list of at most 2'],
    [options, { eol: 'lf', sizes: undefined }, 'x.sizes must be left out when it has no value'],
    [options, {}, 'x.eol must be one of lf, crlf'],
    [options, Object.create({ eol: 'lf' }), 'x must be a record'],
    [options, JSON.parse('{"eol":"lf","__proto__":1}'), 'x.__proto__ is not known'],
    [nullable(text()), null, null],
    [nullable(text()), undefined, 'x must be a text'],
    [either(text({ max: 1 }), bytes(2)), new Uint8Array(3), 'x must be at most 2 bytes'],
    [recordOf(text(), { maxKeys: 1, maxKeyLength: 3 }), { a: 1 }, 'x.a must be a text'],
    [recordOf(text(), { maxKeys: 1, maxKeyLength: 3 }), { a: '', b: '' }, 'x must have at most 1 members'],
    [longText(4), 'éé', null],
    [longText(4), 'ééa', 'x must hold at most 4 bytes'],
    [longText(4), new BulkText([new Uint8Array(5)]), 'x must hold at most 4 bytes'],
  ])('%#', (check, value, fault) => {
    expect(check(value, 'x')).toBe(fault);
  });
});

describe('a file mutation', () => {
  const check = fileResourceMutation(oneOf('utf8'), 10);
  const revision = 'a'.repeat(64);
  const path = '/a';
  // Faults that begin with x alone concern members that must agree with each other, and those with
  // x.path or x.mode concern one member. A delete with a null revision passes only when
  // ignoreIfNotExists is true, and a rename must give expectedTargetRevision even if that is null.
  it.each([
    [{ kind: 'create', path, expectedRevision: null, content: 'x', encoding: 'utf8', eol: 'lf' }, null],
    [{ kind: 'rename', path, expectedRevision: revision, newPath: '/b', expectedTargetRevision: null }, null],
    [{ kind: 'delete', path, expectedRevision: null, ignoreIfNotExists: true }, null],
    [{ kind: 'delete', path, expectedRevision: null }, 'x must name the revision to delete'],
    [{ kind: 'delete', path, expectedRevision: revision, content: '' }, 'x has content but creates no file'],
    [
      { kind: 'rename', path, expectedRevision: null, newPath: '/b', expectedTargetRevision: null },
      'x must name the revision to rename',
    ],
    [{ kind: 'rename', path, expectedRevision: revision }, 'x must say what it expects at the new path'],
    [{ kind: 'create', path, expectedRevision: null, newPath: '/b' }, 'x has a new path but is no rename'],
    [{ kind: 'create', path: '', expectedRevision: null }, 'x.path must be a path'],
    [{ kind: 'create', path, expectedRevision: null, mode: 1 }, 'x.mode is not known'],
  ])('%j', (mutation, fault) => {
    expect(check(mutation, 'x')).toBe(fault);
  });
});

it('treats a long text alike in both its forms', () => {
  // Mixes characters of one, two, three and four UTF-8 bytes: 3 for the byte order mark, 12 for
  // six Cyrillic letters, 1 for the space and 4 for the emoji make 20. The leading mark must
  // survive, though a decoder commonly drops it.
  const whole = '\uFEFFПривет 🎉';
  const pieces = new BulkText(['\uFEFFПри', 'вет ', '🎉'].flatMap((part) => textPieces(part)));
  expect([wholeText(pieces), wholeText(whole)]).toEqual([whole, whole]);
  expect(textBytes(pieces)).toBe(textBytes(whole));
  expect([...textStrings(pieces)]).toEqual(['\uFEFFПри', 'вет ', '🎉']);
});

it('a sidecar call with secrets is a POST with a body to put them in', () => {
  // Index 2 picks the check of the call's third argument, so a change in the order of arguments
  // breaks this test.
  const check = pluginServiceProcessChannels.serviceSidecarSecretCall.checks[2]!;
  const request = { method: 'POST', timeoutMs: 1, body: '{}' };
  expect(check(request, 'x')).toBeNull();
  // Only the method differs from the request accepted above, so the refusal can come from nothing
  // else.
  expect(check({ ...request, method: 'GET' }, 'x')).toBe('x must be a POST with a body');
});
