/*
 * Test fixtures for profiling: small programs in several languages that keep the processor busy in
 * a function named crunch, and helpers to build or sample them. The sources are plain strings,
 * with the Go and C ones keyed by relative path, so a caller has to write them to disk before
 * running anything. The tool helpers start real programs synchronously and block until they end.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * The clock is read once per 100000 square roots, so nearly all the time goes to crunch itself.
 * The TypeScript variant relies on the declaration being the first "crunch()" here, as replace
 * with a string changes the first match only.
 */
const BUSY_JS = `function crunch() {
  let sum = 0;
  for (const end = Date.now() + 300; Date.now() < end; ) for (let i = 0; i < 1e5; i += 1) sum += Math.sqrt(i);
  return sum;
}
crunch();
`;

/** Programs that spend their time in a function "crunch". */
export const BUSY = {
  js: BUSY_JS,
  ts: `type Unused = number;\n\n${BUSY_JS.replace('crunch()', 'crunch(): number')}`,
  python: 'import math\n\ndef crunch():\n    return sum(math.sqrt(i) for i in range(10 ** 6))\n\ncrunch()\n',
  go: {
    'module/go.mod': 'module example.test/busy\n\ngo 1.19\n',
    'module/work/work.go': `package work

//go:noinline
func crunch(n int) (sum int) {
	for i := 0; i < n; i++ {
		sum += step(i)
	}
	return sum
}

func step(i int) int { return i * i % 7 }
`,
    'module/work/work_test.go': `package work

import "testing"

func BenchmarkCrunch(b *testing.B) {
	for i := 0; i < b.N; i++ {
		crunch(100000)
	}
}
`,
  },
  c: {
    'main.c': `volatile unsigned long sum;
void crunch(void) { for (unsigned long i = 0; i < 200000000; i++) sum += i; }
int main(void) { crunch(); return 0; }
`,
    'CMakeLists.txt': 'cmake_minimum_required(VERSION 3.20)\nproject(busy C)\nadd_executable(busy main.c)\n',
    'build/.cmake/api/v1/query/codemodel-v2': '',
  },
};

export function buildWithCMake(cmake: string, cwd: string): void {
  // Configuring has to come first, since the second call builds what this one generated in build.
  // An empty codemodel-v2 query file that is already there makes CMake write its reply during this
  // step.
  execFileSync(cmake, ['-B', 'build', '-DCMAKE_BUILD_TYPE=Debug'], { cwd });
  execFileSync(cmake, ['--build', 'build'], { cwd });
}

/** Many systems let nobody but their administrator sample. */
export function perfMayRecord(perf: string): boolean {
  try {
    // A missing perf and a non-zero exit both throw, so either gives false.
    execFileSync(perf, ['record', '--no-buildid-cache', '-o', '-', '--', 'true'], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}

/** Stands in for py-spy, which no package brings: runs the script, and writes a profile of `BUSY.python`. */
export function writePySpy(folder: string): string {
  const frames = [
    { name: '<module>', file: 'SCRIPT', line: 6, col: null },
    { name: 'crunch', file: 'SCRIPT', line: 4, col: null },
  ];
  const thread = { type: 'sampled', name: 'MainThread', unit: 'seconds', startValue: 0, endValue: 0.03 };
  // Samples hold indexes into frames, outermost first. Two of the three include crunch, so it has
  // 0.02 of the 0.03 seconds.
  const recorded = {
    profiles: [{ ...thread, samples: [[0, 1], [0, 1], [0]], weights: [0.01, 0.01, 0.01] }],
    shared: { frames },
    exporter: 'py-spy@0.4.2',
  };
  // Other arguments exit with 2, as does a failing script. $5 is the output file, $7 the
  // interpreter and $8 the script, which must be relative because $PWD is put before it.
  const script = `#!/bin/sh
[ "$1" = --version ] && echo py-spy 0.4.2 && exit
[ "$1 $2 $3 $4 $6" = "record --format speedscope --output --" ] && "$7" "$8" || exit 2
echo '${JSON.stringify(recorded)}' | sed "s|SCRIPT|$PWD/$8|g" > "$5"
`;
  const file = join(folder, 'py-spy');
  writeFileSync(file, script, { mode: 0o755 });
  return file;
}
