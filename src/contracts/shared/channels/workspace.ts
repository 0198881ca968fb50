import { event, oneWay, request } from './channel.ts';
import { list, nullable, optional, record, text } from './checks.ts';

/** A text in the languages of the interface, or one text for both. */
export type QuestionText = string | { readonly en: string; readonly ru: string };

export interface HostQuestionOption {
  readonly id: string;
  readonly label: QuestionText;
  readonly primary?: boolean;
  readonly danger?: boolean;
}

/** A question of the host that the window shows; message boxes that pages must not answer don't come this way. */
export interface HostQuestion {
  readonly id: string;
  readonly title: QuestionText;
  readonly hint?: QuestionText;
  /** A path, a difference, a document: shown as it is. */
  readonly detail?: string;
  readonly options: readonly HostQuestionOption[];
  /** The answer when the person dismisses the question or its window goes away. */
  readonly dismissId: string;
  readonly dismissLabel?: QuestionText;
}

/** What a window shows when its page starts. */
export interface StartupFolder {
  readonly folder: string | null;
  /** The command line asked for just this folder: those that were open beside it last time stay closed. */
  readonly isAlone: boolean;
}

const folderPath = text({ min: 1, max: 32_768 });
const windowBound = { binding: 'window' } as const;

/** The folders that a window shows, and the host's questions to the person at it. */
export const workspaceChannels = {
  startupFolder: request<() => StartupFolder>('workspace:startup-folder', [], windowBound),
  /** Moves the window's project to a folder, or to none. Answers whether it changed. */
  activateWorkspace: request<(folder: string | null) => boolean>(
    'workspace:activate',
    [nullable(folderPath)],
    windowBound,
  ),
  /** Tells the host all roots that the window shows, primary first. */
  setWorkspaceRoots: request<(roots: string[]) => void>('workspace:roots', [list(folderPath, 64)], windowBound),
  /** Lets the person choose a folder; null when they chose none. */
  chooseFolder: request<() => string | null>('workspace:choose-folder', [], windowBound),
  /** Lets the person choose a file, which the window may use from then on. */
  chooseFile: request<() => string | null>('workspace:choose-file', [], windowBound),
  /** Lets the person choose where to store a document; the window may write there from then on. */
  chooseSavePath: request<(suggestion: { name: string; near?: string }) => string | null>(
    'workspace:choose-save-path',
    [record({ name: text({ max: 1024 }), near: optional(folderPath) })],
    windowBound,
  ),
  onHostQuestion: event<HostQuestion>('dialog:ask'),
  answerHostQuestion: oneWay<(id: string, choice: string) => void>(
    'dialog:answer',
    [text({ max: 64 }), text({ max: 256 })],
    windowBound,
  ),
};
