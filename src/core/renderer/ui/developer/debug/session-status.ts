/*
 * Turns the state of debug sessions into short texts: the status, the session switcher, the footer
 * and notes on odd values. Nothing is remembered between calls. The render functions replace what
 * their element held, while the others return a result for the caller to show.
 */
import type { DebugVariable } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { BreakpointStore } from '../../../model/developer/debug/breakpoints/breakpoint-store.ts';
import type { DebugSessionSummary } from '../../../model/developer/debug/contract.ts';
import type { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import { stoppedText } from '../../../model/developer/debug/stop/stopped-text.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import { withFocusKey } from './controls.ts';

export interface DebugStatus {
  readonly kind: 'failed' | 'starting' | 'stopped' | 'running' | 'idle';
  readonly text: string;
}

/**
 * The first matching case wins, so the order matters. A failed session comes before all else, an
 * installation or a start hides the state of an existing session, and a session that is both
 * stopped and active reads as stopped.
 */
export function debugSessionStatus(
  controller: Pick<DebugController, 'session' | 'adapterInstall' | 'isStarting' | 'isActive'>,
): DebugStatus {
  const { session, adapterInstall } = controller;
  const name = session?.configurationName ?? '';
  if (session?.status === 'failed')
    return { kind: 'failed', text: t('debug.startFailed', { error: session.error ?? '' }) };
  if (adapterInstall) return { kind: 'starting', text: t('debug.adapterInstalling', { tool: adapterInstall.toolId }) };
  if (controller.isStarting) return { kind: 'starting', text: t('debug.starting') };
  if (session?.status === 'stopped')
    return { kind: 'stopped', text: `${name} · ${stoppedText(session.stoppedReason)}` };
  if (controller.isActive) return { kind: 'running', text: `${name} · ${t('debug.running')}` };
  return { kind: 'idle', text: session?.status === 'terminated' ? t('debug.terminated', { name }) : t('debug.ready') };
}

export function renderSessionSwitcher(select: HTMLSelectElement, sessions: readonly DebugSessionSummary[]): void {
  select.hidden = sessions.length < 2;
  // With fewer than two sessions there is nothing to choose, and the old options are removed along
  // with hiding the list.
  if (select.hidden) return select.replaceChildren();
  select.title = t('debug.sessionSwitcher');
  select.ariaLabel = select.title;
  const options = sessions.map(({ id, configurationName, status, active }) => {
    // Any status other than stopped reads as running here.
    const text = `${configurationName} · ${status === 'stopped' ? stoppedText() : t('debug.running')}`;
    return element('option', { value: id, selected: active }, text);
  });
  select.replaceChildren(...options);
}

export function renderDebugSessionFooter(
  host: HTMLElement,
  { isStopped, activeFrame }: Pick<DebugController, 'isStopped' | 'activeFrame'>,
  breakpoints: BreakpointStore,
  displayPath: (path: string) => string,
  openConsole?: () => void,
): void {
  // Sums entries, not files: two files with 3 and 1 requests give 4.
  const count = breakpoints.files().reduce((sum, filePath) => sum + breakpoints.requestFor(filePath).length, 0);
  // A place needs both a stop and a frame with a file; otherwise the footer shows the breakpoint
  // count.
  const place =
    isStopped && activeFrame?.filePath !== undefined
      ? `${displayPath(activeFrame.filePath)}:${activeFrame.line}`
      : undefined;
  const text = place ?? t('debug.activeBreakpoints', { count });
  // The bdi element keeps the direction of the text apart from that of the span around it.
  host.replaceChildren(
    element('span', { class: place === undefined ? '' : 'debug-path', title: text }, element('bdi', {}, text)),
  );
  if (!openConsole) return;
  const label = t('debug.console');
  const open = kitButton({ label, icon: 'console', showLabel: true, variant: 'ghost', onClick: openConsole });
  host.append(withFocusKey(open, 'open-console'));
}

/** A note on a value that is seldom meant. */
export function debugValueAnomaly(
  variable: Pick<DebugVariable, 'name' | 'value'>,
  enabled: boolean,
): string | undefined {
  if (!enabled) return undefined;
  const { name } = variable;
  const value = variable.value.trim();
  if (value === 'NaN' || value === 'nan') return t('debug.anomalyNotANumber');
  // Only the end of the name counts, in any case: itemCount with -3 gets a note, countdown does
  // not. The value must be a plain decimal, so -1e5 passes without one.
  if (/(quantity|count|length|size|amount|total)$/i.test(name) && /^-\d+(\.\d+)?$/.test(value))
    return t('debug.anomalyNegative');
  // Case matters here, so that userId and user_id match but words such as valid or grid do not.
  const isEmptyId = /^id$|(_id|\.id|Id)$/.test(name) && /^(""|''|null|None|undefined)$/.test(value);
  return isEmptyId ? t('debug.anomalyEmptyId') : undefined;
}
