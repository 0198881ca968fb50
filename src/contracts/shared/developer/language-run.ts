/** The files that only their project can tell how to run. */
export type LanguageRunKind = 'csharp-script' | 'csharp' | 'cpp' | 'php' | 'kotlin' | 'java';

const KINDS: ReadonlyMap<string, LanguageRunKind> = new Map([
  ['csx', 'csharp-script'],
  ['cs', 'csharp'],
  ['c', 'cpp'],
  ['cc', 'cpp'],
  ['cpp', 'cpp'],
  ['cxx', 'cpp'],
  ['c++', 'cpp'],
  ['php', 'php'],
  ['kt', 'kotlin'],
  ['kts', 'kotlin'],
  ['java', 'java'],
]);

const TOOLCHAINS = {
  'csharp-script': null,
  csharp: 'dotnet',
  cpp: null,
  php: 'php',
  kotlin: 'java',
  java: 'java',
} as const;

/** In lower case and without its point. */
export function runFileExtension(file: string): string {
  return /\.([^./\\]+)$/.exec(file)?.[1]?.toLowerCase() ?? '';
}

export function languageRunKindOf(file: string): LanguageRunKind | null {
  return KINDS.get(runFileExtension(file)) ?? null;
}

/** The language whose selected toolchain a kind needs. */
export function languageRunToolchain(kind: LanguageRunKind): 'dotnet' | 'php' | 'java' | null {
  return TOOLCHAINS[kind];
}
