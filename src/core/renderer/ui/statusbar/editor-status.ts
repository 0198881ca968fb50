import { t } from '#contracts/shared/i18n/translation.ts';
import { encodingName, type FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { ProblemCounts } from '../panels/problems/contract.ts';
import { describeCounts, SEVERITY_GLYPHS } from '../panels/problems/severity.ts';
import type { StatusItem } from './status-bar.ts';

export type { ProblemCounts };

/** What the status bar says of the active editor. */
export interface EditorStatus {
  readonly line: number;
  readonly column: number;
  /** Selected characters. */
  readonly selected: number;
  readonly indent: { readonly useTabs: boolean; readonly size: number };
  readonly encoding: FileEncoding;
  readonly eol: 'lf' | 'crlf';
  readonly languageName: string;
}

/** What a click on each item does; an item without it only informs. */
export interface EditorStatusPorts {
  readonly goToLine?: (() => void) | undefined;
  readonly chooseIndent?: (() => void) | undefined;
  readonly chooseEncoding?: (() => void) | undefined;
  readonly chooseEol?: (() => void) | undefined;
}

/** The items at the right end of the status bar while an editor is active. */
export function editorStatusItems(status: EditorStatus, ports: EditorStatusPorts): readonly StatusItem[] {
  const { line, column, selected, indent } = status;
  const position = t('problems.position', { line, column });
  return [
    {
      id: 'position',
      text: selected > 0 ? `${position} ${t('statusbar.selected', { count: selected })}` : position,
      title: t('statusbar.goToLine'),
      run: ports.goToLine,
    },
    {
      id: 'indent',
      text: t(indent.useTabs ? 'statusbar.tabs' : 'statusbar.spaces', { size: indent.size }),
      title: t('statusbar.indent'),
      run: ports.chooseIndent,
    },
    {
      id: 'encoding',
      text: encodingName(status.encoding),
      title: t('statusbar.encoding'),
      run: ports.chooseEncoding,
    },
    { id: 'eol', text: status.eol.toUpperCase(), title: t('statusbar.eol'), run: ports.chooseEol },
    { id: 'language', text: status.languageName, title: t('statusbar.language') },
  ];
}

/** The counter of problems at the left end; none while there is nothing to count. */
export function problemCountItems(counts: ProblemCounts, showProblems: () => void): readonly StatusItem[] {
  if (counts.errors + counts.warnings === 0) return [];
  return [
    {
      id: 'problems',
      text: [
        { text: SEVERITY_GLYPHS.error, severity: 'error' },
        { text: String(counts.errors) },
        { text: SEVERITY_GLYPHS.warning, severity: 'warning' },
        { text: String(counts.warnings) },
      ],
      title: describeCounts(counts),
      run: showProblems,
    },
  ];
}

/** The bell at the right end: it opens what is wrong around the window, and is accented while something new is there. */
export function noticesItem(unseen: number, show: () => void): StatusItem {
  return { id: 'notices', icon: 'bell', title: t('statusbar.notices'), isAccented: unseen > 0, run: show };
}
