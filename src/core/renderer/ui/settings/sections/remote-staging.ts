/*
 * Lists uploads that were interrupted and offers to clean up, check or leave each one. The shared
 * recovery list loads the rows and repaints them. Each of the three actions goes through `run`,
 * which marks the row as busy, calls the port, turns the answer into a notice and reloads. Leaving
 * an upload asks for confirmation before it gets that far.
 */
import type {
  RemoteStagingLeaving,
  RemoteStagingReconciliation,
  RemoteStagingRetry,
  RemoteStagingRow,
} from '#contracts/plugin-api/sidecars/transfer-jobs.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { confirmDialog } from '../../dialogs/confirm-dialog.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import { RECOVERY_ROW, renderRecoveryList } from './recovery-list.ts';

/** Uploads that were cut off, and may have left parts on a storage service. */
export interface RemoteStagingPorts {
  /**
   * The list and the three actions are passed on as bare functions and called without their
   * object, so an implementation must not rely on `this`.
   */
  readonly list: () => Promise<readonly RemoteStagingRow[]>;
  readonly retry: (transfer: string) => Promise<RemoteStagingRetry>;
  readonly reconcile: (transfer: string) => Promise<RemoteStagingReconciliation>;
  readonly leave: (transfer: string) => Promise<RemoteStagingLeaving>;
}

type Notify = (message: string, isError: boolean) => void;
type Answer = RemoteStagingRetry | RemoteStagingReconciliation | RemoteStagingLeaving;

/**
 * The record is keyed by the row's state type, so a state added to the contract fails to compile
 * until it has a text here.
 */
const STATES: Readonly<Record<RemoteStagingRow['state'], MessageKey>> = {
  'cleanup-pending': 'settings.remoteStagingCleanupPending',
  'commit-pending': 'settings.remoteStagingCommitPending',
  'cleanup-unresolved': 'settings.remoteStagingUnresolved',
};

/**
 * One table serves the answers of all three actions, and the type demands an entry for each of
 * them. `unknown` and `not-abortable` differ in the contract but give the person the same message.
 */
const ANSWERS: Readonly<Record<Answer, readonly [message: MessageKey, isError: boolean]>> = {
  aborted: ['settings.remoteStagingAborted', false],
  committed: ['settings.remoteStagingCommitted', false],
  staged: ['settings.remoteStagingStaged', false],
  left: ['settings.remoteStagingLeft', false],
  busy: ['settings.remoteStagingBusy', true],
  unknown: ['settings.remoteStagingNotKnown', true],
  'not-abortable': ['settings.remoteStagingNotKnown', true],
  unavailable: ['settings.remoteStagingUnavailable', true],
  exhausted: ['settings.remoteStagingExhausted', true],
};

/**
 * Takes a plain string because it judges both the retry status and the reconcile status, which are
 * separate fields. Any status other than these two disables the button, so a new one is off until
 * it is added here.
 */
const isPossible = (status: string): boolean => status === 'available' || status === 'recovery-launch';

/** `rowsChanged` is told of every repaint. */
export function renderRemoteStagingSettings(
  parent: HTMLElement,
  onNotify: Notify,
  staging: RemoteStagingPorts,
  rowsChanged: () => void = () => {},
): void {
  renderRecoveryList(parent, {
    title: 'settings.remoteStaging',
    hint: 'settings.remoteStagingHint',
    unknown: 'settings.remoteStagingUnknown',
    list: staging.list,
    renderRow: (row, reload) => renderRow(row, onNotify, staging, reload),
    rowsChanged,
  });
}

function renderRow(
  { transfer, displayTarget, createdAt, state, retryStatus, reconcileStatus }: RemoteStagingRow,
  onNotify: Notify,
  staging: RemoteStagingPorts,
  reload: () => Promise<void>,
): HTMLElement {
  const format = new Intl.DateTimeFormat(currentLanguage(), { dateStyle: 'medium', timeStyle: 'short' });
  const label = t('settings.remoteStagingRow', { target: displayTarget, time: format.format(createdAt) });
  // The busy mark lives on the row element and is shared by its three buttons, so a second action
  // can't start while one is running. It is not cleared here: the reload replaces the row with a
  // fresh one that has no mark. `row` is declared further down, which works because this runs on a
  // click, after the row exists.
  const run = async (action: (transfer: string) => Promise<Answer>): Promise<void> => {
    if (row.ariaBusy === 'true') return;
    row.ariaBusy = 'true';
    // A rejection becomes `unknown`, which has its own entry in `ANSWERS`, so a failed call still
    // ends in an error notice and a reload.
    const answer = await action(transfer).catch((error: unknown) => {
      console.error('[settings] an unfinished upload could not be settled:', error);
      return 'unknown' as const;
    });
    const [message, isError] = ANSWERS[answer];
    onNotify(t(message), isError);
    await reload();
  };
  // The question comes before `run`, so the row isn't marked as busy while the dialog is open and
  // cancelling leaves nothing to undo.
  const leave = async (): Promise<void> => {
    const isSure = await confirmDialog(() => t('settings.remoteStagingLeaveConfirm'), {
      hint: () => `${label}. ${t('settings.remoteStagingLeaveWarning')}`,
      ok: () => t('settings.remoteStagingLeave'),
      danger: true,
    });
    if (isSure) await run(staging.leave);
  };
  // The name is part of the message keys: `Check` gives `settings.remoteStagingCheck` for the
  // label and `settings.remoteStagingCheckHint` for the title. A disabled button has the text for
  // an unavailable action as its title instead.
  const button = (name: 'Retry' | 'Check', isEnabled: boolean, action: (transfer: string) => Promise<Answer>) =>
    kitButton({
      label: t(`settings.remoteStaging${name}`),
      title: t(isEnabled ? `settings.remoteStaging${name}Hint` : 'settings.remoteStagingUnavailable'),
      disabled: !isEnabled,
      onClick: () => void run(action),
    });
  // Leaving has no status to check, so that button stays enabled even when the other two are off.
  const row = element(
    'div',
    { class: RECOVERY_ROW, role: 'group', 'aria-label': label },
    element('span', { class: 'settings-label' }, `${label} — ${t(STATES[state])}`),
    button('Retry', isPossible(retryStatus), staging.retry),
    button('Check', isPossible(reconcileStatus), staging.reconcile),
    kitButton({
      label: t('settings.remoteStagingLeave'),
      title: t('settings.remoteStagingLeaveHint'),
      variant: 'danger',
      onClick: () => void leave(),
    }),
  );
  return row;
}
