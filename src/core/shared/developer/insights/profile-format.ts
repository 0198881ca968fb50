/**
 * Picks a profile's format by testing its path against a list of patterns, where the first match
 * wins and no match gives null.
 */
export type ProfileFormat = 'cpu' | 'speedscope' | 'pprof' | 'collapsed' | 'perf' | 'heap' | 'heap-sampling';

const FORMATS: readonly (readonly [RegExp, ProfileFormat])[] = [
  [/\.cpuprofile$/, 'cpu'],
  [/(?:^|[./\\])speedscope\.json$|\.speedscope$/, 'speedscope'],
  [/\.(?:pprof|pb\.gz)$/, 'pprof'],
  [/\.(?:collapsed|folded)$/, 'collapsed'],
  [/\.perf-script$|(?:^|[./\\])perf\.txt$/, 'perf'],
  [/\.heapsnapshot$/, 'heap'],
  [/\.heapprofile$/, 'heap-sampling'],
];

/** The name alone decides, never the content. */
export function profileFormat(path: string): ProfileFormat | null {
  // The patterns are all lowercase, so "A.CPUPROFILE" is still taken as 'cpu'.
  const name = path.toLowerCase();
  return FORMATS.find(([pattern]) => pattern.test(name))?.[1] ?? null;
}
