/*
 * Runs the one modal dialog that a plugin may have open, from the check of its declaration to the
 * report of its result. `open` mints a view id and a handle, puts up the frame, and mounts the
 * plugin's view in it. Submit, cancel, Escape, the time limit, a failed view and a stopping plugin
 * all lead to `#end`, which takes everything down once. `#current` is the shared state: while it
 * is undefined, nothing is open and ending does nothing.
 */
import {
  CONSENT_REQUIRED_REFUSAL,
  PLUGIN_DIALOG_WAIT_TIMEOUT_MS,
} from '#contracts/plugin-api/contracts/action-slots.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginValueMatches } from '#contracts/plugin-api/contracts/value-matching.ts';
import { pluginDeclaredViews, type PluginDeclaredView } from '#contracts/plugin-api/views/declarations.ts';
import {
  PLUGIN_VIEW_STATE_LIMITS,
  pluginViewStateBytes,
  pluginViewStateIssue,
  type PluginViewParams,
} from '#contracts/plugin-api/views/state.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { CancelTimer } from '#core/shared/lifecycle/clock.ts';
import { isShellOpen, openShell, type DialogShell } from '../../../ui/dialogs/dialog-shell.ts';
import type { ViewHost, ViewHostFacet } from '../host/contract.ts';
import { hasFloatingSurface } from '../surface/floating-surfaces.ts';
import { focusableFields, trapFocus } from './focus-trap.ts';

const TITLE_ID = 'plugin-dialog-title';

interface OpenDialog {
  readonly handle: string;
  readonly viewId: string;
  readonly declared: PluginDeclaredView;
  readonly shell: DialogShell;
  /** By the wall clock, which goes on while the machine sleeps and timers stand still. */
  readonly deadline: number;
  /**
   * Stops the timer that would dismiss the dialog. It must be called at the end, or the timer of
   * an old dialog would dismiss a newer one.
   */
  readonly cancelTimer: CancelTimer;
  readonly releaseTrap: () => void;
}

/** A plugin's modal form. The plugin draws the fields; the frame, the keys, the lifetime and the result are ours. */
export class WorkerViewDialog implements ViewHostFacet {
  readonly #host: ViewHost;
  #current: OpenDialog | undefined;

  constructor(host: ViewHost) {
    this.#host = host;
  }

  get viewId(): string | null {
    return this.#current?.viewId ?? null;
  }

  /** It stays out of the queue of dialogs, so that a question of the workbench can open above it. */
  open(templateId: string, params: PluginViewParams, spendSlot: () => void): PluginRef {
    const host = this.#host;
    const { manifest, refs, clock } = host.ports;
    const declared = pluginDeclaredViews(manifest).find(({ id, surface }) => id === templateId && surface === 'dialog');
    if (host.disposed || !declared) throw new Error(`view_not_declared: the plugin declares no dialog ${templateId}`);
    if (declared.paramsSchema && !pluginValueMatches(params, declared.paramsSchema)) {
      throw new Error('view_params_invalid: params do not match the declared schema');
    }
    // The refusals come before the slot is spent, so a dialog that is turned down here doesn't
    // cost the plugin its slot.
    if (isShellOpen()) throw new Error('dialog_already_open: another dialog is open in this window');
    spendSlot();
    const viewId = host.names.mint(templateId, params);
    const { handle, dto } = refs.mint('DialogRef', (handle, revision) => ({
      dto: { handle, revision },
      payload: null,
    }));
    const shell = openShell({
      title: () => resolveLocalizedText(declared.title),
      pluginName: () => resolveLocalizedText(manifest.name),
    });
    shell.box.classList.add('plugin-dialog');
    // A question above it needs the frame's own id for its title.
    shell.box.querySelector('.app-modal-title')!.id = TITLE_ID;
    shell.box.setAttribute('aria-labelledby', TITLE_ID);
    // Focus moves to the box before the view is drawn. `#rendered` later takes focus on the box
    // itself to mean that no field has the caret yet.
    shell.box.focus();
    const dialog: OpenDialog = {
      handle,
      viewId,
      declared,
      shell,
      deadline: clock.now() + PLUGIN_DIALOG_WAIT_TIMEOUT_MS,
      cancelTimer: clock.after(PLUGIN_DIALOG_WAIT_TIMEOUT_MS, () => this.dismiss()),
      releaseTrap: trapFocus(shell.box, this),
    };
    // Set before the mount, since both `#end` and `failed` work on `#current`, and a mount that
    // throws must be undone through it.
    this.#current = dialog;
    try {
      host.mount(viewId, shell.box, { kind: 'dialog', key: templateId });
    } catch (error) {
      // The plugin gets the thrown error instead of a ref, so no `dialog-closed` is posted for a
      // dialog it never received.
      this.#end('dismissed', null, false);
      throw error;
    }
    // Drawing may finish after this dialog has ended and another has opened. The comparison keeps
    // a late answer from moving focus.
    host.whenDrawn(viewId).then(
      () => this.#current === dialog && this.#rendered(shell.box),
      // It has ended, or `failed` ends it.
      () => undefined,
    );
    return dto;
  }

  /** After a refusal the dialog stays up, unless its time had run out. */
  close(ref: unknown, outcome: 'submit' | 'cancel', result: unknown): void {
    const { refs, actions } = this.#host.ports;
    const dialog = this.#current;
    if (!dialog) throw new Error('invalid_dialog_ref: no dialog of this plugin is open');
    // `resolve` turns the plugin's ref into a handle, which must be that of the dialog open now; a
    // ref to an earlier one is refused.
    if (refs.resolve('DialogRef', ref).handle !== dialog.handle) {
      throw new Error('invalid_dialog_ref: that handle names another dialog');
    }
    // The timer may be late, so the deadline is checked again here. The check also takes the
    // dialog down, which is why the error speaks of it as dismissed.
    if (this.expired()) throw new Error('invalid_dialog_ref: the dialog outlived its lifetime and was dismissed');
    if (outcome === 'submit' && !actions.acting()) {
      throw new Error(`${CONSENT_REQUIRED_REFUSAL}: a dialog is submitted from a person’s action`);
    }
    // Only null passes with a cancel; undefined is refused like any other value.
    const cancelIssue = result === null ? null : 'a cancel carries no result';
    const issue = outcome === 'submit' ? resultIssue(result, dialog.declared) : cancelIssue;
    if (issue !== null) throw new Error(`invalid_dialog_result: ${issue}`);
    this.#end(outcome, result);
  }

  /** Dismisses a dialog that has outlived its lifetime. */
  expired(): boolean {
    // The deadline itself already counts as expired: with a deadline of 5000, a clock at 4999
    // gives false and one at 5000 dismisses. With no dialog open the answer is false.
    if (!this.#current || this.#host.ports.clock.now() < this.#current.deadline) return false;
    this.dismiss();
    return true;
  }

  dismiss(): void {
    this.#end('dismissed', null);
  }

  failed(viewId: string): void {
    if (viewId !== this.#current?.viewId) return;
    // The failure text is read before the dismissal, which unmounts the view. If there is no such
    // element, an empty text is reported.
    this.#host.ports.reportBlocked(this.#current.shell.box.querySelector('.plugin-view-failure')?.textContent ?? '');
    this.dismiss();
  }

  /** The plugin stops, and hears nothing of it. */
  closing(): void {
    this.#end('dismissed', null, false);
  }

  #rendered(box: HTMLElement): void {
    // A field that the plugin or the person has focused already keeps the caret. Focus also stays
    // put while something floats above the dialog.
    const hasCaret = document.activeElement !== box && box.contains(document.activeElement);
    if (!hasCaret && !hasFloatingSurface(document, box)) focusableFields(box)[0]?.focus();
  }

  #end(outcome: 'submit' | 'cancel' | 'dismissed', result: unknown, tell = true): void {
    const dialog = this.#current;
    if (!dialog) return;
    const { ports } = this.#host;
    // Cleared before anything is taken down, so a call that comes back in during the steps below
    // finds no dialog and returns.
    this.#current = undefined;
    dialog.cancelTimer();
    dialog.releaseTrap();
    ports.refs.close('DialogRef', dialog.handle);
    this.#host.unmount(dialog.viewId);
    dialog.shell.close();
    // Posted last, when the ref is closed and the frame is gone, so the message follows a finished
    // teardown.
    if (tell) ports.post({ type: 'dialog-closed', outcome, result });
  }
}

/**
 * Gives the first reason to refuse a result, or null if it may pass. The general form is checked
 * before the size, and the declared schema last.
 */
function resultIssue(result: unknown, { resultSchema }: PluginDeclaredView): string | null {
  const { payloadBytes } = PLUGIN_VIEW_STATE_LIMITS;
  const issue = pluginViewStateIssue(result);
  if (issue !== null) return issue;
  // A result of exactly `payloadBytes` still passes.
  if (pluginViewStateBytes(result) > payloadBytes) return `a result is at most ${payloadBytes} bytes`;
  // A view that declares no schema accepts any result that passed the checks above.
  const matches = !resultSchema || pluginValueMatches(result, resultSchema);
  return matches ? null : 'the result does not match the declared resultSchema';
}
