/*
 * Gives each refactoring command a function without arguments that starts its work in the
 * background. All but undo need an active code editor and do nothing without one.
 */
import { DEDICATED, type DedicatedRefactoring } from './refactorings.ts';

export interface RefactoringCommandPorts {
  runBackground(label: string, work: () => Promise<unknown>): void;
  /** Runs with the id of the active tab, if that is a code editor. */
  withActiveCodeTab(run: (tabId: string) => void): void;
  showRefactors(tabId: string): Promise<unknown>;
  showSourceActions(tabId: string): Promise<unknown>;
  runRefactoring(tabId: string, command: DedicatedRefactoring): Promise<unknown>;
  undoRefactoring(): Promise<unknown>;
}

export type RefactoringCommand = 'refactor' | 'source-action' | 'undo-refactoring' | DedicatedRefactoring;

/** The commands of the refactoring menu, for the command router. */
export function refactoringCommandRoutes(ports: RefactoringCommandPorts): Record<RefactoringCommand, () => void> {
  // The tab is looked up when the command runs, not when the routes are built, so one table serves
  // whichever tab is active.
  const inEditor = (label: string, work: (tabId: string) => Promise<unknown>) => (): void =>
    ports.withActiveCodeTab((tabId) => ports.runBackground(label, () => work(tabId)));
  // Built from `DEDICATED`, so a refactoring added to `KINDS` gets its route here by itself.
  const dedicated = DEDICATED.map((command) => [
    command,
    inEditor(command, (tabId) => ports.runRefactoring(tabId, command)),
  ]);
  return {
    refactor: inEditor('refactor', (tabId) => ports.showRefactors(tabId)),
    'source-action': inEditor('source action', (tabId) => ports.showSourceActions(tabId)),
    'undo-refactoring': () => ports.runBackground('undo refactoring', () => ports.undoRefactoring()),
    ...(Object.fromEntries(dedicated) as Record<DedicatedRefactoring, () => void>),
  };
}
