/*
 * Lists the versions of the active file below the refactorings of the window, and carries out
 * compare and restore. Each `load` takes a new generation and remembers the path it lists; answers
 * that arrive later are checked against these before they touch the list or the file. Text
 * versions are read and put back through the ports, checkpoints go through `restoreImage`. Since
 * every step that waits may end in another tab, a newer listing or a disposed view, the checks are
 * repeated after each wait.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { confirmDialog } from '../../dialogs/confirm-dialog.ts';
import { element } from '../../kit/element.ts';
import { kitButton, setKitButtonContent } from '../../kit/kit-button.ts';
import { PressGuard } from '../../kit/press-guard.ts';
import type { WorkbenchView } from '../../panels/contract.ts';
import { formatTime } from '../format.ts';
import '../views.css';
import type { HistoryEntry, RefactoringReview, TimelinePorts } from './contract.ts';
import { restoreImage } from './restore-image.ts';
import { refactoringSection, versionRow } from './timeline-rows.ts';

/** The versions that the local history keeps of the active file, to compare with and to go back to. */
export class TimelineView implements WorkbenchView {
  readonly el: HTMLElement;
  readonly #ports: TimelinePorts;
  readonly #title = element('span', { class: 'timeline-title' });
  readonly #refreshButton: HTMLButtonElement;
  readonly #list = element('div', { class: 'timeline-list' });
  readonly #lifetime = new AbortController();
  /**
   * Uses `#list` and `#lifetime`, so it has to be declared after both: fields are initialised in
   * order.
   */
  readonly #press = new PressGuard(this.#list, this.#lifetime.signal);
  /**
   * The file that the list was made for. It can differ from the active tab until the next `load`,
   * which is why `#isActive` compares both.
   */
  #currentPath: string | undefined;
  #review: RefactoringReview | undefined;
  #unsubscribe: (() => void) | undefined;
  /** Grows with every listing: late answers of earlier ones are dropped. */
  #generation = 0;

  constructor(ports: TimelinePorts) {
    this.#ports = ports;
    this.#refreshButton = kitButton({
      label: t('timeline.refresh'),
      icon: 'refresh',
      className: 'timeline-refresh',
      onClick: () => this.refresh(),
    });
    const header = element('div', { class: 'timeline-header' }, this.#title, this.#refreshButton);
    this.el = element('div', { class: 'timeline-view' }, header, this.#list);
  }

  refresh(): void {
    this.#press.redraw(() => void this.load());
  }

  refreshLabels(): void {
    setKitButtonContent(this.#refreshButton, { label: t('timeline.refresh'), icon: 'refresh' });
    this.refresh();
  }

  /** Lists what there is for the file that is active now. */
  async load(): Promise<void> {
    if (this.#lifetime.signal.aborted) return;
    // Raised before the first wait, so that a listing still under way is outdated from here on: if
    // 2 is waiting when 3 starts, the answer to 2 is dropped even if it comes last.
    const generation = ++this.#generation;
    const filePath = this.#ports.activeFilePath();
    this.#currentPath = filePath;
    this.#title.textContent = filePath === undefined ? '' : baseName(filePath);
    const refactorings = this.#review && refactoringSection(this.#review);
    // Clears the old rows at once and puts the refactorings first; they show while the versions
    // are awaited, and also when no file is open.
    this.#list.replaceChildren(...(refactorings ? [refactorings] : []));
    if (filePath === undefined) {
      this.#list.append(emptyLine('timeline.noFile'));
      return;
    }
    const isCurrent = (): boolean => !this.#lifetime.signal.aborted && generation === this.#generation;
    let entries: readonly HistoryEntry[];
    try {
      entries = await this.#ports.list(filePath);
    } catch (error) {
      // A failure of an outdated listing isn't told: it concerns a list that is no longer shown.
      if (!isCurrent()) return;
      console.error('[timeline] the versions could not be listed:', error);
      this.#ports.notify(t('timeline.readFailed'), true);
      return;
    }
    if (!isCurrent()) return;
    const actions = {
      compare: (entry: HistoryEntry) => void this.#compare(filePath, entry),
      restore: (entry: HistoryEntry) => void this.#restore(filePath, entry),
    };
    this.#list.append(...entries.map((entry) => versionRow(entry, actions)));
    if (entries.length === 0) this.#list.append(emptyLine('timeline.empty'));
  }

  /** Lists this window's refactorings too. */
  connectRefactoring(review: RefactoringReview): void {
    // Connecting again replaces the earlier review, whose changes would otherwise go on refreshing
    // the view.
    this.#unsubscribe?.();
    this.#review = review;
    this.#unsubscribe = review.onChange((topic) => {
      if (topic === 'history') this.refresh();
    });
    this.refresh();
  }

  dispose(): void {
    this.#lifetime.abort();
    // After a restore `#restoreImage` compares generations alone; this step keeps it from
    // refreshing a disposed view.
    this.#generation += 1;
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
    this.#review = undefined;
    this.el.remove();
  }

  async #compare(filePath: string, entry: HistoryEntry): Promise<void> {
    const text = await this.#read(filePath, entry);
    if (text !== undefined) this.#ports.compare(filePath, formatTime(entry.time), text);
  }

  async #restore(filePath: string, entry: HistoryEntry): Promise<void> {
    // A checkpoint may stand for bytes or for a missing file, so it can't be read and put back as
    // text.
    if (entry.id.startsWith('image-')) {
      await this.#restoreImage(filePath, entry);
      return;
    }
    const text = await this.#read(filePath, entry);
    if (text === undefined) return;
    // Looked at before the question, so nobody is asked to confirm a restore that would change
    // nothing.
    if (text === this.#ports.activeContent()) {
      this.#ports.notify(t('timeline.sameContent'), false);
      return;
    }
    const isAccepted = await confirmDialog(() => t('timeline.restoreConfirm', { time: formatTime(entry.time) }), {
      hint: () => t('timeline.restoreHint'),
      ok: () => t('timeline.restore'),
    });
    // The tab may have changed while the question was open, and the port writes into the active
    // document.
    if (isAccepted && this.#isActive(filePath)) this.#ports.restore(filePath, text);
  }

  async #restoreImage(filePath: string, entry: HistoryEntry): Promise<void> {
    const generation = this.#generation;
    const content = this.#ports.activeContent();
    // Text typed during the question also ends the restore, because the content must equal what it
    // was at the press.
    const isCurrent = (): boolean =>
      generation === this.#generation && this.#isActive(filePath) && this.#ports.activeContent() === content;
    const isRestored = await restoreImage(this.#ports, filePath, entry, isCurrent);
    // Restoring adds the replaced version to the history, so the list is out of date. A listing
    // begun meanwhile makes this one needless.
    if (isRestored && generation === this.#generation) this.refresh();
  }

  /** Undefined when there is no text to go on with; a failure was told. */
  async #read(filePath: string, { id }: HistoryEntry): Promise<string | undefined> {
    // Stays null when the read throws, so a failure and a version that can't be read end in the
    // same notice.
    let text: string | null = null;
    try {
      text = await this.#ports.read(filePath, id);
    } catch (error) {
      console.error('[timeline] a version could not be read:', error);
    }
    // Comes before the notice: whoever has moved to another file isn't told about this one.
    if (!this.#isActive(filePath)) return undefined;
    if (text === null) this.#ports.notify(t('timeline.readFailed'), true);
    // `??` lets an empty version through as text, where `||` would turn it into "nothing to go on
    // with".
    return text ?? undefined;
  }

  #isActive(filePath: string): boolean {
    return (
      !this.#lifetime.signal.aborted && this.#currentPath === filePath && this.#ports.activeFilePath() === filePath
    );
  }
}

function emptyLine(key: MessageKey): HTMLElement {
  return element('div', { class: 'timeline-empty' }, t(key));
}
