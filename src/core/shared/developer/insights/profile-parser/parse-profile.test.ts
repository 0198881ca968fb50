/*
 * Feeds small profiles of each format through `parseProfile` and compares what comes out. The
 * helpers turn text, plain objects or raw bytes into a `Uint8Array`, so a case passes the same
 * format choice, unpacking and decoding as a real file. `stacks` then flattens the result into one
 * line for each sample, which lets formats with different inputs share one table of expectations.
 * Later tests pass parsed profiles on to the presentation functions, to check totals, trees and
 * facts.
 */
import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { PROFILE_VIEW_LIMITS } from '../limits.ts';
import type { SampledProfile } from '../profile-document.ts';
import { profileFormat } from '../profile-format.ts';
import {
  performanceProfileFact,
  prepareProfilePresentation,
  profileFunctions,
  profileTree,
} from '../profile-presentation.ts';
import { parseProfile } from './parse-profile.ts';

/**
 * A string is encoded as it stands and not as JSON, so a case can hand over broken JSON such as
 * `{"nodes":`.
 */
function bytesOf(content: unknown): Uint8Array {
  if (content instanceof Uint8Array) return content;
  return new TextEncoder().encode(typeof content === 'string' ? content : JSON.stringify(content));
}

async function parse(path: string, content: unknown): Promise<SampledProfile> {
  return (await parseProfile(path, bytesOf(content))) as SampledProfile;
}

/**
 * Names stand with the outermost caller first, then weight and unit, as in `fib;fib 3 ms`. A
 * sample with an empty stack leaves nothing before the space, which is why one expectation starts
 * with a blank.
 */
function stacks({ frames, samples, unit }: SampledProfile): string[] {
  return samples.map(({ stack, weight }) => `${stack.map((frame) => frames[frame]!.name).join(';')} ${weight} ${unit}`);
}

/**
 * Only frames 0 and 1 exist here; the refusal of a stack holding frame 2 depends on that.
 */
const speedscope = (...profiles: object[]) => ({ shared: { frames: [{ name: 'a' }, { name: 'b' }] }, profiles });
const speedscopeOf = (stack: number[]) => ({
  shared: { frames: ['main', 'f', 'leaf'].map((name) => ({ name })) },
  profiles: [{ type: 'sampled', samples: [stack] }],
});
/**
 * Each word is a type, a frame of one digit, a sign and a time: `C1@6` closes frame 1 at 6. The
 * time is cut from the fourth character on, so a frame of two digits would break it.
 */
const evented = (text: string) => ({
  type: 'evented',
  startValue: 0,
  endValue: 20,
  events: text.split(' ').map((each) => ({ type: each[0], frame: Number(each[1]), at: Number(each.slice(3)) })),
});
const call = (id: number, functionName: string, children: number[] = []) => ({
  id,
  children,
  callFrame: { functionName, url: 'file:///p/a.js', lineNumber: 3, columnNumber: 0 },
});
/**
 * Node 2 gets 1000. Node 3 gets 2000, then nothing for -500, then 1500 less the 500 owed, so 3000
 * in all. Divided by 1000, that makes the 1 ms and 3 ms expected below.
 */
const CPU = {
  nodes: [call(1, '(root)', [2]), call(2, 'fib', [3]), call(3, 'fib')],
  samples: [2, 3, 3, 3],
  timeDeltas: [1000, 2000, -500, 1500],
};

/** One field of protocol buffers, with a short content. */
const field = (tag: number, ...value: number[][]): number[] => [tag * 8 + 2, value.flat().length, ...value.flat()];
/**
 * The value is written as one byte, so it must stay below 0x80: a higher one would announce a
 * further byte.
 */
const number = (tag: number, value: number): number[] => [tag * 8, value];
/**
 * No default type is named, so the last of the two is taken: value 7 in bytes, not 9. Location 1
 * holds two lines, with the inlined function first, and location 2 has only an address. Field 9 is
 * of fixed width and must be skipped without disturbing the strings after it.
 */
const PPROF = Uint8Array.from([
  ...field(1, number(1, 1), number(2, 1)),
  ...field(1, number(1, 2), number(2, 2)),
  ...field(2, field(1, [1, 2]), field(2, [9, 7])),
  ...field(4, number(1, 1), field(4, number(1, 2), number(2, 30)), field(4, number(1, 1), number(2, 12))),
  ...field(4, number(1, 2), number(3, 0x7f)),
  ...field(5, number(1, 1), number(2, 3), number(5, 10)),
  ...field(5, number(1, 2), number(2, 4)),
  9 * 8 + 1,
  ...new Uint8Array(8),
  ...['', 'count', 'bytes', 'outer', 'inlined'].flatMap((text) => field(6, [...bytesOf(text)])),
]);
/**
 * Covers the awkward parts of perf output: a line end with a carriage return, names with spaces, a
 * semicolon inside a name, which would otherwise split the stack, and a header with no frames,
 * which yields no sample.
 */
const PERF = `# header
a.out 12 1.5: cpu-clock:\r
\t  11a9 std::f(int; x) (/p/a.out (deleted))\r
\t  7F00 std::function<void (int)>::operator() (inlined)
\t  7F00 main+0x2f (/p/a.out)

a.out 12 1.6: cpu-clock:
a.out 12 1.7: cpu-clock:
\t  0 [unknown] ([unknown])`;

// The name decides, whatever its letter case or path separator. A known name must be the whole
// last part or follow a dot, so `myspeedscope.json` and `superf.txt` match nothing.
test.each([
  ['trace.speedscope.json', 'speedscope'],
  ['C:\\p\\speedscope.json', 'speedscope'],
  ['myspeedscope.json', null],
  ['cpu.pb.gz', 'pprof'],
  ['x.cpuprofile.gz', null],
  ['PERF.TXT', 'perf'],
  ['superf.txt', null],
])('the format of %s is %s', (path, format) => {
  expect(profileFormat(path)).toBe(format);
});

// The evented case adds up time between events: nothing is open from 0 to 1, `a` runs until 3,
// `a;b` until 6, and `a` again until 10. The packed copy of `CPU` has an ordinary filename, which
// shows that the bytes and not the name cause unpacking.
test.each([
  ['a.cpuprofile', CPU, ['fib 1 ms', 'fib;fib 3 ms']],
  ['a.cpuprofile', gzipSync(bytesOf(CPU)), ['fib 1 ms', 'fib;fib 3 ms']],
  ['a.speedscope', speedscope(evented('O0@1 O1@3 C1@6 C0@10')), [' 1 none', 'a 2 none', 'a;b 3 none', 'a 4 none']],
  ['a.speedscope', speedscope({ type: 'sampled', unit: 's', samples: [[0, 1], [1]] }), ['a;b 1 s', 'b 1 s']],
  [
    'a.folded',
    '\uFEFF# note\r\nmain;work (a.c:12) 5\r\n\r\na b;c+0x2f/0x90\t1.5',
    ['main;work 5 samples', 'a b;c 1.5 samples'],
  ],
  ['perf.txt', PERF, ['main;std::function<void (int)>::operator();std::f(int: x) 1 samples', '[unknown] 1 samples']],
  ['a.pb.gz', gzipSync(PPROF), ['0x7f;outer;inlined 7 bytes']],
])('%s is read', async (path, content, expected) => {
  expect(stacks(await parse(path, content))).toEqual(expected);
});

test('a function is one frame, with its place counted from one', async () => {
  expect((await parse('a.cpuprofile', CPU)).frames).toEqual([
    { name: 'fib', file: 'file:///p/a.js', line: 4, column: 1 },
  ]);
  // The path has a colon of its own, so only the last one may part the line number from it.
  expect((await parse('a.folded', 'work (C:/a.c:12) 5')).frames).toEqual([
    { name: 'work', file: 'C:/a.c', line: 12, column: 0 },
  ]);
  expect((await parse('a.pprof', PPROF)).frames.map(({ line }) => line)).toEqual([30, 10, 0]);
});

// Each input breaks one rule, and the expected text tells which check stopped it. For the raw
// bytes, 10 opens field 1 with a length, here 5 with a single byte left. 11 has wire type 3, which
// the reader doesn't accept. A number of ten bytes may end in 0 or 1 at most, so the closing 2 is
// out of range.
test.each<[string, unknown, string | RegExp]>([
  ['a.txt', '', 'unsupported profile filename'],
  ['a.cpuprofile', '{"nodes":', /JSON/],
  ['a.cpuprofile', [], 'a record was expected'],
  ['a.cpuprofile', Uint8Array.of(0xff), /encod/],
  ['a.cpuprofile', { ...CPU, samples: [2, 3, 3, 9] }, 'unknown CPU node'],
  [
    'a.cpuprofile',
    { ...CPU, nodes: [call(2, 'a', [3]), call(3, 'b', [2])] },
    'CPU nodes that call each other in a circle',
  ],
  ['a.speedscope', speedscope(evented('O0@0 O1@1 C0@2')), 'unbalanced speedscope event'],
  ['a.speedscope', speedscope(evented('O0@5 C0@2')), 'non-monotonic speedscope events'],
  ['a.speedscope', speedscope(evented('O0@5')), 'unclosed speedscope event'],
  ['a.speedscope', speedscope({ type: 'sampled', samples: [[2]] }), 'unknown speedscope frame'],
  ['a.speedscope', speedscope({ type: 'sampled', samples: [[0]], weights: [] }), 'speedscope weight mismatch'],
  [
    'a.speedscope',
    speedscope({ type: 'sampled', samples: [], unit: 's' }, evented('O0@0 C0@1')),
    'mixed speedscope units',
  ],
  ['a.folded', 'a;b', 'invalid collapsed-stack row'],
  ['a.folded', '# nothing', 'empty collapsed profile'],
  ['perf.txt', 'rubbish', 'invalid perf-script record'],
  ['a.pprof', Uint8Array.of(0, 0), 'protobuf field zero'],
  ['a.pprof', Uint8Array.of(10, 5, 0), 'protobuf length'],
  ['a.pprof', Uint8Array.of(11), 'protobuf wire type'],
  ['a.pprof', Uint8Array.of(8, ...Array<number>(9).fill(0xff), 2), 'protobuf 64-bit varint range'],
  ['a.pprof', Uint8Array.of(8, 0x80), 'truncated protobuf'],
])('a bad %s is refused: %#', async (path, content, reason) => {
  await expect(parse(path, content)).rejects.toThrow(reason);
});

// Every builder gives `main`, then `depth` calls of `f`, then `leaf`, in the order its format
// wants: perf lists the leaf first, and the CPU nodes form a chain by their children.
test.each<[string, (depth: number) => unknown]>([
  ['a.folded', (depth) => `main;${'f;'.repeat(depth)}leaf 1`],
  ['perf.txt', (depth) => `a.out 12 1.5: cpu-clock:\n 1 leaf (/a)\n${' 2 f+0x1 (/a)\n'.repeat(depth)} 3 main (/a)`],
  ['a.speedscope', (depth) => speedscopeOf([0, ...Array<number>(depth).fill(1), 2])],
  [
    'a.cpuprofile',
    (depth) => ({
      nodes: Array.from({ length: depth + 2 }, (_, at) =>
        call(at + 1, at === 0 ? 'main' : at <= depth ? 'f' : 'leaf', at <= depth ? [at + 2] : []),
      ),
      samples: [depth + 2],
    }),
  ],
])('a stack of %s that is too deep keeps its ends', async (path, contentOf) => {
  const { depth } = PROFILE_VIEW_LIMITS;
  // The two ends count as well, so `depth - 2` repeats fill the limit exactly. `cutStacks` is then
  // left out of the profile, hence undefined and not zero.
  const fits = await parse(path, contentOf(depth - 2));
  expect([fits.cutStacks, fits.samples[0]?.stack.length]).toEqual([undefined, depth]);
  const cut = await parse(path, contentOf(1000));
  expect([cut.cutStacks, cut.samples[0]?.stack.length]).toEqual([1, depth]);
  // The many `f` in the stack count once in its total. `leaf` leads because totals are equal and
  // it alone has weight of its own.
  expect(profileFunctions(cut).map(({ name, self, total }) => `${name} ${self}/${total}`)).toEqual([
    'leaf 1/1',
    'main 0/1',
    'f 0/1',
  ]);
});

test('a packed file that is cut, or grows beyond the limit, is refused', async () => {
  // The kind of error comes from the platform's stream, so only the fact that it fails is checked.
  await expect(parse('a.pb.gz', gzipSync(PPROF).subarray(0, 30))).rejects.toThrow(Error);
  // Zeros pack so well that the file passes the check on its packed size, and only the count
  // during unpacking can stop it.
  const whole = gzipSync(new Uint8Array(PROFILE_VIEW_LIMITS.bytes + 1), { level: 1 });
  await expect(parse('a.pb.gz', whole)).rejects.toThrow('decompressed byte limit');
});

test('a function counts once in a sample, and callers stand by weight below their callee', async () => {
  const profile = prepareProfilePresentation(await parse('a.folded', 'main;f 2\nmain;g;f 3\nmain;g;main 4'));
  const nameOf = (frame: number): string => profile.frames[frame]?.name ?? 'all';
  // Writes a node as `name self/total`, with each child in brackets after it. The root's frame is
  // -1, which finds no name and so reads `all`.
  const shape = (node: ReturnType<typeof profileTree>): string =>
    `${nameOf(node.frame)} ${node.self}/${node.total}${node.children.map((child) => `(${shape(child)})`).join('')}`;
  // `main` stands twice in the third stack, yet its total is 2 + 3 + 4 = 9 and not 13.
  expect(profileFunctions(profile).map(({ name, self, total }) => `${name} ${self}/${total}`)).toEqual([
    'main 4/9',
    'g 0/7',
    'f 5/5',
  ]);
  // By first appearance `f` comes before `g`; the heavy tree turns them round, since 7 outweighs
  // 2. Bottom-up, each branch starts at the function that ran and goes on to its callers.
  expect(shape(profileTree(profile))).toBe('all 0/9(main 0/9(f 2/2)(g 0/7(f 3/3)(main 4/4)))');
  expect(shape(profileTree(profile, false, true))).toBe('all 0/9(main 0/9(g 0/7(main 4/4)(f 3/3))(f 2/2))');
  expect(shape(profileTree(profile, true))).toBe(
    'all 0/9(f 0/5(g 0/3(main 3/3))(main 2/2))(main 0/4(g 0/4(main 4/4)))',
  );
});

test('a fact keeps the costliest functions, and its members in the stored order', async () => {
  // The weights run from 0 to 299 and add up to 44,850, the divisor of the share below.
  const profile = await parse('a.folded', Array.from({ length: 300 }, (_, index) => `f${index} ${index}`).join('\n'));
  const origin = { projectId: '/p', configurationId: 'c', gitRevision: 'g', artifactRevision: 'a' };
  const fact = performanceProfileFact(profile, origin);
  // `Object.keys` follows the order of insertion, so moving a member in the fact fails here.
  expect(Object.keys(fact)).toEqual([
    'schemaVersion',
    ...Object.keys(origin),
    'unit',
    'total',
    'truncated',
    'functions',
  ]);
  expect([fact.truncated, fact.functions.length]).toEqual([true, 256]);
  expect(fact.functions[0]).toEqual({ name: 'f299', file: '', line: 0, self: 299, total: 299, share: 299 / 44_850 });
});
