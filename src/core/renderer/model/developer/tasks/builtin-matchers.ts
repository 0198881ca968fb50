type Declaration = Readonly<Record<string, unknown>>;

/**
 * For patterns whose first three groups are file, line and column in this order. A new group put
 * before them would shift these numbers.
 */
const position = { file: 1, line: 2, column: 3 };

/** Written as a tasks file would, which can name them. */
export const BUILTIN_PROBLEM_PATTERNS: Readonly<Record<string, readonly Declaration[]>> = {
  // "a.ts(7,26): error TS2591: …" into a pipe, and "a.ts:7:26 - error TS2591: …" into a terminal.
  tsc: [
    {
      regexp: String.raw`^(\S.*)[(:](\d+)[,:](\d+)(?:\):\s+|\s+-\s+)(error|warning|info)\s+(TS\d+)\s*:\s*(.*)$`,
      ...position,
      severity: 4,
      code: 5,
      message: 6,
    },
  ],
  'eslint-compact': [
    {
      regexp: String.raw`^(.+):\sline\s(\d+),\scol\s(\d+),\s(Error|Warning|Info)\s-\s(.+?)(?:\s\((\S+)\))?$`,
      ...position,
      severity: 4,
      message: 5,
      code: 6,
    },
  ],
  'eslint-stylish': [
    { regexp: String.raw`^(\S.*)$`, file: 1 },
    {
      regexp: String.raw`^\s+(\d+):(\d+)\s+(error|warning|info)\s+(\S.*?)(?:\s\s+(\S+))?$`,
      line: 1,
      column: 2,
      severity: 3,
      message: 4,
      code: 5,
      loop: true,
    },
  ],
  gcc: [
    {
      regexp: String.raw`^(\S.*?):(\d+):(?:(\d+):)?\s+(?:fatal\s+)?(warning|error):\s+(.*)$`,
      ...position,
      severity: 4,
      message: 5,
    },
  ],
  go: [{ regexp: String.raw`^(?:\w+: )?(\S.*?\.go):(\d+)(?::(\d+))?: (.*)$`, ...position, message: 4 }],
  rustc: [
    { regexp: String.raw`^(warning|error)(?:\[(\w+)\])?: (.*)$`, severity: 1, code: 2, message: 3 },
    { regexp: String.raw`^\s*--> (.*?):(\d+):(\d+)$`, ...position },
  ],
};

/**
 * Relative paths in the output are left to "autoDetect".
 */
function matcher(owner: string, source: string, pattern: string): Declaration {
  return { owner, source, pattern, fileLocation: 'autoDetect' };
}

/**
 * "tsc-watch" reads problems as "tsc" does, and adds the lines by which a compilation begins and
 * ends.
 */
export const BUILTIN_PROBLEM_MATCHERS: Readonly<Record<string, Declaration>> = {
  tsc: matcher('typescript', 'ts', '$tsc'),
  'tsc-watch': {
    ...matcher('typescript', 'ts', '$tsc'),
    background: {
      activeBegin: true,
      beginsPattern: String.raw`Starting compilation in watch mode|File change detected\. Starting incremental`,
      endsPattern: String.raw`Watching for file changes\.`,
    },
  },
  'eslint-compact': matcher('eslint', 'eslint', '$eslint-compact'),
  'eslint-stylish': matcher('eslint', 'eslint', '$eslint-stylish'),
  gcc: matcher('cpp', 'gcc', '$gcc'),
  go: matcher('go', 'go', '$go'),
  rustc: matcher('rust', 'rustc', '$rustc'),
};
