import { TERMINAL_POLICY_BOUNDS, TERMINAL_POLICY_DEFAULTS } from './policy-defaults.ts';

type DeepReadonly<T> = { readonly [K in keyof T]: T[K] extends object ? DeepReadonly<T[K]> : T[K] };

export type TerminalPolicy = DeepReadonly<typeof TERMINAL_POLICY_DEFAULTS>;
type Sections = Omit<TerminalPolicy, 'version'>;

export type TerminalPolicyOverrides = {
  readonly [S in keyof Sections]?: S extends 'history'
    ? Partial<Omit<Sections['history'], 'ranking'>> & { readonly ranking?: Partial<Sections['history']['ranking']> }
    : Partial<Sections[S]>;
};

/** Pairs of values of which the first must not exceed the second, with the words for it. */
const ORDERED_VALUES = [
  ['journal.currentLineCells', 'journal.textUnits', 'journal.currentLineCells must not exceed journal.textUnits'],
  ['history.importEntries', 'history.entries', 'history.importEntries must not exceed history.entries'],
  [
    'rendering.recoveryBaseMs',
    'rendering.recoveryMaxMs',
    'rendering.recoveryMaxMs must not be below rendering.recoveryBaseMs',
  ],
  ['assistant.priorityMin', 'assistant.priorityMax', 'assistant.priorityMin must not exceed assistant.priorityMax'],
  [
    'diagnosis.shortWordEdits',
    'diagnosis.longWordEdits',
    'diagnosis.shortWordEdits must not exceed diagnosis.longWordEdits',
  ],
] as const;

/** The default policy with some values changed. Fails with all problems at once. */
export function createTerminalPolicy(overrides: TerminalPolicyOverrides = {}): TerminalPolicy {
  const defaults = TERMINAL_POLICY_DEFAULTS;
  const policy: TerminalPolicy = {
    version: defaults.version,
    blocks: { ...defaults.blocks, ...overrides.blocks },
    journal: { ...defaults.journal, ...overrides.journal },
    history: {
      ...defaults.history,
      ...overrides.history,
      ranking: { ...defaults.history.ranking, ...overrides.history?.ranking },
    },
    links: { ...defaults.links, ...overrides.links },
    timeouts: { ...defaults.timeouts, ...overrides.timeouts },
    stream: { ...defaults.stream, ...overrides.stream },
    rendering: { ...defaults.rendering, ...overrides.rendering },
    assistant: { ...defaults.assistant, ...overrides.assistant },
    diagnosis: { ...defaults.diagnosis, ...overrides.diagnosis },
  };
  const problems = validateTerminalPolicy(policy);
  if (problems.length > 0) throw new RangeError(`Invalid TerminalPolicy: ${problems.join('; ')}`);
  return deepFreeze(policy);
}

/** What is wrong with a policy; nothing when it is valid. */
export function validateTerminalPolicy(policy: TerminalPolicy): string[] {
  const { adapterVersion } = TERMINAL_POLICY_DEFAULTS.diagnosis;
  const problems: string[] = [];
  if (policy.version !== TERMINAL_POLICY_DEFAULTS.version) problems.push('version must be 1');
  if (policy.diagnosis.adapterVersion !== adapterVersion) {
    problems.push(`diagnosis.adapterVersion must be ${adapterVersion}`);
  }
  for (const [path, { min, max, integer }] of Object.entries(TERMINAL_POLICY_BOUNDS)) {
    const value = valueAt(policy, path);
    const isKnown = integer ? Number.isSafeInteger(value) : Number.isFinite(value);
    if (isKnown && (value as number) >= min && (value as number) <= max) continue;
    problems.push(`${path} must be ${integer ? 'an integer ' : ''}between ${min} and ${max}`);
  }
  for (const [smaller, larger, problem] of ORDERED_VALUES) {
    if ((valueAt(policy, smaller) as number) > (valueAt(policy, larger) as number)) problems.push(problem);
  }
  return problems;
}

/** The value at a dotted path such as "journal.textUnits". */
export function valueAt(policy: TerminalPolicy, path: string): unknown {
  return path
    .split('.')
    .reduce<unknown>((value, name) => (value as Readonly<Record<string, unknown>> | undefined)?.[name], policy);
}

function deepFreeze<T extends object>(value: T): T {
  for (const member of Object.values(value)) if (typeof member === 'object') deepFreeze(member as object);
  return Object.freeze(value);
}

/** The policy of this process. Read limits from here; never write a terminal's limit anywhere else. */
export const TERMINAL_POLICY = createTerminalPolicy();
