/*
 * Shows the pending edit of a window's review, with its header, notices, plan, tree and diff, or
 * an empty state when there is none. `connect` ties the view to a review, and from then on
 * `#render` draws whatever the review reports as current. Buttons and keys only call the review;
 * its change event then leads back to `#render`. The view keeps little state of its own: the
 * connection, the version that the diff was drawn from, and whether a review was on show.
 */
import { formatAccelerator } from '#contracts/shared/settings/accelerators.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { chooseDialog } from '../../../../ui/dialogs/choose-dialog.ts';
import { element } from '../../../../ui/kit/element.ts';
import { EmptyState } from '../../../../ui/views/empty-state.ts';
import type { ReviewQuestion } from '../contract.ts';
import type { ReviewCounts, ReviewView } from '../pending-review.ts';
import type { WorkspaceEditReview } from '../workspace-edit-review.ts';
import { ChangeTree } from './change-tree.ts';
import { PlanBlock } from './plan-block.ts';
import './refactoring.css';
import { renderDiff } from './review-diff.ts';

export interface RefactorPreviewPorts {
  readonly displayPath: (path: string) => string;
  readonly isMac: boolean;
}

/** Brings the view into sight for a review, and lets it go afterwards. */
export interface PreviewPlace {
  show(): void;
  finished(): void;
}

/**
 * These names are also the ends of the translation keys in `#renderHeader`, so a new button needs
 * a text under the same name.
 */
type ButtonName = 'apply' | 'applyUnverified' | 'stop' | 'discard' | 'recompute' | 'moveOnly';

/**
 * What belongs to one connected review, kept together so that `disconnect` can let go of it as a
 * whole.
 */
interface Connection {
  readonly review: WorkspaceEditReview;
  readonly tree: ChangeTree;
  readonly place: PreviewPlace;
  readonly unsubscribe: () => void;
}

/** Shows an edit before it is written: what it changes in which files, and what the person wants to keep of it. */
export class RefactorPreviewView {
  readonly el: HTMLElement;
  readonly #ports: RefactorPreviewPorts;
  readonly #empty = new EmptyState({
    messageKey: 'workbenchViews.refactorPreviewEmpty',
    detailKey: 'workbenchViews.refactorPreviewEmptyDetail',
  });
  readonly #label = element('h3', { class: 'review-label' });
  readonly #counts = element('p', { class: 'review-counts', role: 'status' });
  readonly #hint = element('p', { class: 'review-hint' });
  readonly #notices = element('div', { class: 'review-notices' });
  /**
   * The callbacks look the review up when they run. The block and the buttons are thus built once
   * and serve each review that is connected later; without one they do nothing.
   */
  readonly #plan = new PlanBlock({
    check: (id, isChecked) => void this.#review?.setPlanStepChecked(id, isChecked),
    fix: (id) => void this.#review?.fixPlanStep(id),
  });
  readonly #diff = element('div', { class: 'review-diff', tabindex: 0 });
  readonly #body = element('div', { class: 'review-body' });
  readonly #buttons: Readonly<Record<ButtonName, HTMLButtonElement>> = {
    apply: button('v-primary', () => this.#review?.apply()),
    applyUnverified: button('v-danger', () => this.#review?.applyWithoutVerification()),
    stop: button('', () => this.#review?.stop()),
    discard: button('', () => this.#review?.discard()),
    recompute: button('v-ghost', () => this.#review?.recompute()),
    moveOnly: button('v-ghost', () => this.#review?.moveOnly()),
  };
  readonly #content: HTMLElement;
  #connection: Connection | null = null;
  /** The version of the review whose texts and checks are drawn. */
  #drawn = -1;
  /**
   * Whether the last render had a review. The next render needs it to notice that the review has
   * ended.
   */
  #isReviewing = false;

  constructor(ports: RefactorPreviewPorts) {
    this.#ports = ports;
    const actions = element('div', { class: 'review-actions' }, ...Object.values(this.#buttons));
    const header = element('header', { class: 'review-header' }, this.#label, this.#counts, actions, this.#hint);
    this.#content = element('div', { class: 'review-content' }, header, this.#notices, this.#plan.el, this.#body);
    // The tabindex of -1 lets code focus the view without making it a stop for the Tab key.
    this.el = element(
      'div',
      { class: 'review-view', tabindex: -1, onkeydown: (event) => this.#onKey(event) },
      this.#empty.el,
      this.#content,
    );
    this.#render();
  }

  /** Becomes the place where the person sees this window's reviews and answers their questions. */
  connect(review: WorkspaceEditReview, place: PreviewPlace): void {
    this.disconnect();
    const tree = new ChangeTree(review, (path) => this.#ports.displayPath(path));
    this.#body.replaceChildren(tree.el, this.#diff);
    review.attach({
      reveal: () => {
        // The order matters: a hidden element cannot take the focus, so the place is shown and the
        // content drawn before `focus` is called.
        place.show();
        this.#render();
        this.el.focus();
      },
      choose: askPerson,
    });
    const unsubscribe = review.onChange((topic) => {
      if (topic === 'review') this.#render();
    });
    // `#render` reaches the review through the connection, so this has to be set before the call
    // below.
    this.#connection = { review, tree, place, unsubscribe };
    this.#render();
  }

  disconnect(): void {
    // The connection is cleared first, so a callback that arrives during the teardown finds no
    // review to draw.
    const connection = this.#connection;
    this.#connection = null;
    connection?.unsubscribe();
    connection?.review.attach(null);
    connection?.tree.dispose();
  }

  refresh(): void {
    this.#empty.refresh();
    // Resetting the version makes `#render` draw the diff again, even if the review is still at
    // the same one.
    this.#drawn = -1;
    this.#render();
  }

  refreshLabels(): void {
    this.#empty.refreshLabels();
    this.#drawn = -1;
    this.#render();
    // The plan and the tree skip updates with unchanged input, and a new language does not change
    // their input. They have to be told to redraw.
    this.#plan.redraw();
    if (this.#isReviewing) this.#connection?.tree.redraw();
  }

  dispose(): void {
    this.disconnect();
    this.#empty.dispose();
    this.el.remove();
  }

  get #review(): WorkspaceEditReview | undefined {
    return this.#connection?.review;
  }

  /**
   * Keys that end or apply the review work from anywhere inside the view and are kept from outer
   * handlers. Enter without Ctrl or Cmd is not one of them.
   */
  #onKey(event: KeyboardEvent): void {
    if (!this.#review?.current()) return;
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) void this.#review.apply();
    else if (event.key === 'Escape') this.#review.discard();
    else {
      // A review that just came into sight is driven at once, without a way to its list.
      if (event.target === this.el) this.#driveTree(event);
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  }

  /**
   * The tree takes the focus only if it used the key. Later keys then start at the tree and reach
   * this view with another target, so they are not handled twice.
   */
  #driveTree(event: KeyboardEvent): void {
    const { tree } = this.#connection!;
    tree.onKey(event);
    if (event.defaultPrevented) tree.el.focus();
  }

  #render(): void {
    const view = this.#review?.current() ?? null;
    const counts = this.#review?.counts() ?? null;
    // This and `hadFocus` are read before anything is changed, since the lines below overwrite the
    // one and may cost the view the other.
    const wasReviewing = this.#isReviewing;
    const hadFocus = this.el.contains(document.activeElement);
    this.#isReviewing = view !== null;
    this.#empty.el.classList.toggle('hidden', view !== null);
    this.#content.classList.toggle('hidden', view === null);
    // A step that is disabled during computing loses the focus, and the end of this method gives
    // it to the view. If the view still has it when the result arrives, the step may take it back;
    // if the person has moved on, it may not.
    this.#plan.update(view?.idePlan, view?.busy ?? false, document.activeElement === this.el);
    if (!view || !counts) {
      this.#drawn = -1;
      this.#connection?.tree.clear();
      this.#diff.replaceChildren();
      // Called once at the end of a review, not at each render that finds none.
      if (wasReviewing) this.#connection?.place.finished();
      return;
    }
    this.#renderHeader(view, counts);
    this.#connection!.tree.update(view, counts.changes);
    // The diff is rebuilt only for another version, so other renders leave its scroll position
    // alone.
    if (this.#drawn !== view.version) {
      this.#drawn = view.version;
      const file = view.files[view.selection.file];
      this.#diff.replaceChildren(
        ...renderDiff(file ? this.#ports.displayPath(file.filePath) : '', this.#review!.diff()),
      );
      // Brings the first marked part into sight, moving no further than needed.
      this.#diff.querySelector('mark')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    }
    // A button that is switched off loses the focus: the keys of the review must go on working.
    if (hadFocus && !this.el.contains(document.activeElement)) this.el.focus();
  }

  #renderHeader(view: ReviewView, { files, changes, checkedChanges }: ReviewCounts): void {
    const { busy, canApply, canMoveOnly, canRecompute, progress, resourceOperations, verification } = view;
    this.#label.textContent = view.label;
    // While writing, the counts give way to a percentage. It is rounded down: 0.999 shows 99, and
    // 100 appears only when the progress is complete.
    this.#counts.textContent =
      progress === null
        ? t('refactorPreview.counts', { files, changes, checked: checkedChanges })
        : t('refactorPreview.writing', { percent: Math.floor(progress * 100) });
    const keys = formatAccelerator('CmdOrCtrl+Enter', this.#ports.isMac);
    this.#hint.textContent = t('refactorPreview.keyboardHint', { apply: keys });
    // An edit that comes without any verification does not count as unverified, so it shows
    // neither the warning nor the second button.
    const isUnverified = verification !== null && verification.status !== 'passed';
    const isWriting = progress !== null;
    const nothingChecked = checkedChanges === 0;
    // Buttons that do not apply are hidden, not removed. Unless a call says otherwise, a button is
    // off while the review is busy.
    const show = (name: ButtonName, isShown: boolean, isDisabled = busy): void => {
      const control = this.#buttons[name];
      control.textContent = t(`refactorPreview.${name}`);
      control.classList.toggle('hidden', !isShown);
      control.disabled = isDisabled;
    };
    // With nothing checked, applying still makes sense if the move alone can be done.
    show('apply', true, !canApply || (nothingChecked && !canMoveOnly));
    show('applyUnverified', isUnverified, busy || nothingChecked || view.isOutdated);
    // Stopping has to work while the review is busy, so this button ignores that state.
    show('stop', isWriting, false);
    show('discard', !isWriting);
    show('recompute', canRecompute && !isWriting);
    show('moveOnly', canMoveOnly && verification === null);
    const notices = [
      verification?.summary,
      view.isOutdated && !busy && t('refactorPreview.plan.outdated'),
      resourceOperations > 0 && t('refactorPreview.resourceOperations', { count: resourceOperations }),
    ].filter(Boolean);
    // The summary of the verification stands first in the list, which is why the first banner is
    // the one that becomes a warning.
    this.#notices.replaceChildren(
      ...notices.map((text, index) =>
        element('div', { class: index === 0 && isUnverified ? 'v-banner v-warn' : 'v-banner v-info' }, text),
      ),
    );
  }
}

/**
 * The result of `run` is dropped, as some actions may return a promise that a click handler has no
 * use for. The explicit type keeps the button from submitting a form.
 */
function button(variant: string, run: () => unknown): HTMLButtonElement {
  return element('button', { type: 'button', class: `v-btn v-mini ${variant}`.trim(), onclick: () => void run() });
}

function askPerson({ title, details, options, dismissId, dismissLabel }: ReviewQuestion): Promise<string> {
  return chooseDialog<string>(title, { details, options, dismissId, dismissLabel });
}
