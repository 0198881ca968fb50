/*
 * Checks which window calls pass knowledgeArgs and which answers the compiled contracts accept.
 * One valid query, recall and draft serve as the base, and the table varies them by path, version,
 * extra members, number of arguments and the pairing of service with operation. The second test
 * covers the limits of answers and requests.
 */
import { expect, test } from 'vitest';
import { DEBUG_KNOWLEDGE_CONTRACT, knowledgeArgs, SYMBOL_KNOWLEDGE_CONTRACT } from './contracts.ts';

const query = { schemaVersion: 1, projectId: '/p', file: 'src/a.ts', symbol: 'a' };
const recall = { schemaVersion: 1, projectId: 'p', signature: 's' };
const draft = { ...recall, symptom: '', cause: 'c', fix: 'f', taskId: 't' };

// A draft sent to "recall" fails for its additional members. The two long signatures mark the
// limit in bytes: "я" takes 2 in UTF-8, so 1024 of them make 2048 and pass, and one "a" more makes
// 2049.
test.each<[string, string, unknown[], boolean]>([
  ['symbol-knowledge', 'lookup', [query], true],
  ['symbol-knowledge', 'lookup', [{ ...query, file: '.github/a..b' }], true],
  ...['/a', '../a', 'a/./b', 'a//b', 'C:/a', 'a\\b', 'a\nb', ''].map((file): [string, string, unknown[], boolean] => [
    'symbol-knowledge',
    'lookup',
    [{ ...query, file }],
    false,
  ]),
  ['symbol-knowledge', 'lookup', [{ ...query, schemaVersion: 2 }], false],
  ['symbol-knowledge', 'lookup', [{ ...query, symbol: ' ' }], false],
  ['symbol-knowledge', 'lookup', [{ ...query, more: 1 }], false],
  ['symbol-knowledge', 'lookup', [query, query], false],
  ['symbol-knowledge', 'recall', [query], false],
  ['knowledge', 'recall', [recall], true],
  ['knowledge', 'recall', [draft], false],
  ['knowledge', 'capture', [draft], true],
  ['knowledge', 'capture', [{ ...draft, signature: 'я'.repeat(1024) }], true],
  ['knowledge', 'capture', [{ ...draft, signature: `a${'я'.repeat(1024)}` }], false],
  ['knowledge', 'lookup', [query], false],
  ['other', 'lookup', [query], false],
])('%s %s %j: %s', (service, operation, args, fits) => expect(knowledgeArgs(service, operation, args)).toBe(fits));

test('answers are bounded', () => {
  const lookup = SYMBOL_KNOWLEDGE_CONTRACT.operations['lookup']!;
  const citation = { id: 'a', revision: '1', title: '', text: '', kind: 'owner' };
  const answers = [
    Array(16).fill(citation),
    Array(17).fill(citation),
    [{ ...citation, value: 100 }],
    [{ ...citation, value: 101 }],
    [{ ...citation, kind: 'other' }],
  ];
  // Both limits are inclusive: 16 citations and a value of 100 pass, 17 and 101 don't.
  expect(answers.map((answer) => lookup.validateResponse(answer))).toEqual([true, false, true, false, false]);
  const { capture, recall: recalled } = DEBUG_KNOWLEDGE_CONTRACT.operations;
  // "capture" has the default of its service, while "recall" sets its own lower limit.
  expect([capture, recalled].map((operation) => operation?.limits.requestBytes)).toEqual([40_960, 4096]);
});
