import { t } from '#contracts/shared/i18n/translation.ts';
import { encodingName, FILE_ENCODINGS, type FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import type { Tabs } from '../application/tabs/compose-tabs.ts';
import type { DocumentStatus } from '../application/documents/contract.ts';
import { showQuickPick } from '../ui/quick-pick/quick-pick.ts';
import {
  editorStatusItems,
  noticesItem,
  problemCountItems,
  type ProblemCounts,
} from '../ui/statusbar/editor-status.ts';
import { type NoticeAction, StatusNotices } from '../ui/statusbar/notices.ts';
import { StatusBar, type StatusBarSection } from '../ui/statusbar/status-bar.ts';
import type { Skeleton } from '../ui/skeleton.ts';

export interface StatusPorts {
  readonly slots: Skeleton['statusBar']['slots'];
  readonly settings: () => SettingsSnapshot;
  /** Undefined until the workbench stands. */
  readonly tabs: () => Tabs | undefined;
  readonly problemCounts: () => ProblemCounts;
  readonly showProblems: () => void;
  /** What came into the journal and nobody has seen. */
  readonly unseenNotices: () => number;
  readonly showNotices: () => void;
  /** Adds an error to the journal. Answers how to take it back. */
  readonly putAside: (text: string) => () => void;
  readonly goToLine: () => void;
  /** Asked again by every `update()`. */
  readonly statusSections?: () => readonly StatusBarSection[];
  /** The bar is being drawn anew. */
  readonly onRefresh?: () => void;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
}

export interface Status {
  readonly bar: StatusBar;
  /** Answers how to take the message back, once it no longer holds. */
  notify(message: string, isError?: boolean, action?: NoticeAction): () => void;
  /** Something that the status bar shows has changed. Cheap: the bar is drawn at once, then at most ten times a second. */
  update(): void;
  dispose(): void;
}

const INDENT_SIZES = [2, 4, 8];
/** Somebody who types moves the cursor with every key. */
const DRAW_PAUSE_MS = 100;

/** The status bar: what it says of the active document, and what a click on it changes. */
export function composeStatus(ports: StatusPorts): Status {
  const bar = new StatusBar(ports.slots);
  const passing = new StatusNotices(ports.slots.notify, {
    clock: systemClock,
    duration: () => ports.settings().notificationDurationMs,
    putAside: ports.putAside,
  });
  let timer: ReturnType<typeof setTimeout> | undefined;
  let frame = 0;
  let drawnAt = -Infinity;

  const chooseIndent = async (tabId: string, { useTabs, size: present }: DocumentStatus['indent']): Promise<void> => {
    const sizes = [...new Set([...INDENT_SIZES, present])].sort((one, other) => one - other);
    const options = sizes.flatMap((size) => [
      { id: `spaces-${size}`, label: t('statusbar.spaces', { size }), useTabs: false, size },
      { id: `tabs-${size}`, label: t('statusbar.tabs', { size }), useTabs: true, size },
    ]);
    const picked = await showQuickPick({
      placeholder: t('statusbar.indent'),
      items: options,
      selected: `${useTabs ? 'tabs' : 'spaces'}-${present}`,
    });
    if (picked)
      ports.tabs()?.sessions.getEditor(tabId)?.setDetectedIndent({ useTabs: picked.useTabs, size: picked.size });
    update();
  };

  const chooseEncoding = async (tabId: string, current: FileEncoding): Promise<void> => {
    const tabs = ports.tabs();
    const tab = tabs?.groups.findTab(tabId)?.tab;
    if (!tabs || !tab || (tab.filePath === undefined && keepsForm(tabId))) return;
    const action = await showQuickPick({
      placeholder: t('statusbar.encoding'),
      items: [
        ...(tab.filePath === undefined ? [] : [{ id: 'reopen', label: t('statusbar.reopenWithEncoding') }]),
        ...(keepsForm(tabId) ? [] : [{ id: 'save', label: t('statusbar.saveWithEncoding') }]),
      ],
    });
    if (!action) return;
    const items = FILE_ENCODINGS.map((encoding) => ({
      id: encoding,
      label: encodingName(encoding),
      description: encoding === current ? t('statusbar.currentEncoding') : undefined,
    }));
    const picked = await showQuickPick({ placeholder: action.label, items, selected: current });
    if (!picked) return;
    if (action.id === 'save') {
      tabs.editorTabs.setForm(tabId, { encoding: picked.id });
      await tabs.saveTab(tab);
    } else await tabs.editorTabs.reopenWithEncoding(tabId, picked.id);
    update();
  };

  /** Of a file that is no text in its encoding, and of a guarded one, which its owner writes. */
  const keepsForm = (tabId: string): boolean =>
    ports.tabs()?.groups.findTab(tabId)?.tab.kind === 'protected' ||
    ports.tabs()?.sessions.getEditor(tabId)?.view.state.readOnly === true;

  const chooseEol = async (tabId: string, current: DocumentStatus['eol']): Promise<void> => {
    if (keepsForm(tabId)) return;
    const tabs = ports.tabs();
    const items = [
      { id: 'lf', label: 'LF', description: 'Linux, macOS' },
      { id: 'crlf', label: 'CRLF', description: 'Windows' },
    ] as const;
    const picked = await showQuickPick({ placeholder: t('statusbar.eol'), items, selected: current });
    if (picked) tabs?.editorTabs.setForm(tabId, { eol: picked.id });
  };

  const draw = (): void => {
    bar.set('left', problemCountItems(ports.problemCounts(), ports.showProblems));
    const tabs = ports.tabs();
    const status = tabs?.editorTabs.statusOf(tabs.groups.activeTab);
    const notices = noticesItem(ports.unseenNotices(), ports.showNotices);
    const sections = (ports.statusSections?.() ?? []).map(({ id, text, title, action }) => ({
      id: `section:${id}`,
      text,
      title,
      run: action,
    }));
    if (!status) {
      bar.set('right', [...sections, notices]);
      return;
    }
    const { tabId, cursor, language, indent, encoding, eol } = status;
    const { line, column, selected } = cursor ?? { line: 1, column: 1, selected: 0 };
    const run = (label: string, choose: () => Promise<void>) => () => ports.runBackground(label, choose);
    bar.set('right', [
      ...sections,
      ...editorStatusItems(
        { line, column, selected, indent, encoding, eol, languageName: language },
        {
          goToLine: ports.goToLine,
          chooseIndent: run('choose indentation', () => chooseIndent(tabId, indent)),
          chooseEncoding: run('choose encoding', () => chooseEncoding(tabId, encoding)),
          chooseEol: run('choose line ending', () => chooseEol(tabId, eol)),
        },
      ),
      notices,
    ]);
  };
  const drawInFrame = (): void => {
    frame = requestAnimationFrame((now) => {
      frame = 0;
      drawnAt = now;
      draw();
      ports.onRefresh?.();
    });
  };
  // The key that is due takes the bar along in its own frame: one for the bar alone would cost as much as the key's.
  const update = (): void => {
    clearTimeout(timer);
    if (frame !== 0) return;
    if (performance.now() >= drawnAt + DRAW_PAUSE_MS) drawInFrame();
    else timer = setTimeout(drawInFrame, DRAW_PAUSE_MS);
  };

  return {
    bar,
    notify: (...notice) => passing.notify(...notice),
    update,
    dispose() {
      clearTimeout(timer);
      cancelAnimationFrame(frame);
      passing.dispose();
    },
  };
}
