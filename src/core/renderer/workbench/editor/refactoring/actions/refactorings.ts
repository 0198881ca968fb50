import type { CodeAction } from './contract.ts';

/** The refactorings with a command of their own, and the kind of code action that is asked for first. */
export const KINDS = {
  'extract-method': 'refactor.extract.function',
  'extract-variable': 'refactor.extract.variable',
  'extract-constant': 'refactor.extract.constant',
  inline: 'refactor.inline',
  'change-signature': 'refactor.rewrite.signature',
  'move-to-file': 'refactor.move.file',
  'move-to-new-file': 'refactor.move.newFile',
} as const;

export type DedicatedRefactoring = keyof typeof KINDS;

export const DEDICATED = Object.keys(KINDS) as readonly DedicatedRefactoring[];

/** Many servers tell only a general kind; then the title says which refactoring it is. */
const BY_TITLE: Readonly<Partial<Record<DedicatedRefactoring, readonly [kind: string, title: RegExp]>>> = {
  'extract-method': ['refactor.extract', /function|method/i],
  'extract-variable': ['refactor.extract', /variable|constant/i],
  'extract-constant': ['refactor.extract', /constant/i],
  'move-to-new-file': ['refactor.move', /new file/i],
  'move-to-file': ['refactor.move', /^(?!.*new file).*file/is],
  'change-signature': ['refactor.', /signature/i],
};

/** The submenus of the refactorings, in their order. */
export const GROUPS = ['extract', 'inline', 'move', 'rewrite', 'other'] as const;

export function matchesRefactoring({ kind = '', title }: CodeAction, command: DedicatedRefactoring): boolean {
  if (isOfKind(kind, KINDS[command])) return true;
  const rule = BY_TITLE[command];
  return rule !== undefined && kind.startsWith(rule[0]) && rule[1].test(title);
}

export function refactoringGroup({ kind = '' }: CodeAction): (typeof GROUPS)[number] {
  return GROUPS.find((group) => isOfKind(kind, `refactor.${group}`)) ?? 'other';
}

/** Whether a kind is another one, or lies below it. */
export function isOfKind(kind: string, general: string): boolean {
  return kind === general || kind.startsWith(`${general}.`);
}
