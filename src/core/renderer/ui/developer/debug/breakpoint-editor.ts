/*
 * Asks in a dialog for the condition, hit count and log message of one breakpoint, and writes them
 * to the store on saving. The capabilities of the debug session decide which inputs can be used,
 * and a disabled one shows why. The store is changed only after the dialog has closed, so
 * cancelling leaves it untouched.
 */
import { MAX_BREAKPOINT_TEXT_CHARS } from '#contracts/shared/debug/limits.ts';
import type { DebugSessionState } from '#contracts/shared/debug/records.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import {
  BREAKPOINT_TEXTS,
  type BreakpointPatch,
  type BreakpointStore,
  type BreakpointText,
} from '../../../model/developer/debug/breakpoints/breakpoint-store.ts';
import { openDialog } from '../../dialogs/open-dialog.ts';
import { element } from '../../kit/element.ts';
import './debug.css';

/**
 * For each text: the label, the capability that it needs, and the message shown where that
 * capability is missing.
 */
const FIELDS = {
  condition: ['debug.breakpointCondition', 'supportsConditionalBreakpoints', 'debug.breakpointConditionUnsupported'],
  hitCondition: ['debug.breakpointHit', 'supportsHitConditionalBreakpoints', 'debug.breakpointHitUnsupported'],
  logMessage: ['debug.breakpointLog', 'supportsLogPoints', 'debug.breakpointLogUnsupported'],
} as const;

/**
 * The reason exists only on a closed gate, so test `enabled` before reading it.
 */
export type FieldGate = { readonly enabled: true } | { readonly enabled: false; readonly reason: MessageKey };

/** Without a session every field may be used: nobody knows the adapter yet. */
export function breakpointFieldGates(session: DebugSessionState | undefined): Record<BreakpointText, FieldGate> {
  const gate = (name: BreakpointText): FieldGate => {
    const [, capability, reason] = FIELDS[name];
    // With a session, a capability that is absent counts as unsupported, just like one that is
    // false.
    return !session || session.capabilities[capability] === true ? { enabled: true } : { enabled: false, reason };
  };
  return { condition: gate('condition'), hitCondition: gate('hitCondition'), logMessage: gate('logMessage') };
}

/** Asks for the texts of a line's breakpoint. A line without one gets it only when the person saves. */
export async function editBreakpoint(
  store: BreakpointStore,
  filePath: string,
  line: number,
  session: DebugSessionState | undefined,
): Promise<void> {
  const gates = breakpointFieldGates(session);
  const title = (): string => t('debug.breakpointAt', { place: `${baseName(filePath)}:${line}` });
  const patch = await openDialog<BreakpointPatch | null>({ title, cancelled: null }, (dialog) => {
    const fields = BREAKPOINT_TEXTS.map((name) => {
      const gate = gates[name];
      const label = element('span', { class: 'v-label' });
      const reason = element('span', { class: 'v-hint', hidden: gate.enabled });
      const input = element('input', {
        class: 'v-input',
        value: store.at(filePath, line)?.[name] ?? '',
        maxlength: MAX_BREAKPOINT_TEXT_CHARS,
        spellcheck: false,
        disabled: !gate.enabled,
        onkeydown(event) {
          // Enter that confirms an input method's composition must not save the dialog.
          if (event.key !== 'Enter' || event.isComposing) return;
          event.preventDefault();
          save();
        },
      });
      // Label and reason receive their text nowhere else.
      dialog.onLanguageChange(() => {
        label.textContent = t(FIELDS[name][0]);
        reason.textContent = gate.enabled ? '' : t(gate.reason);
      });
      dialog.box.append(element('label', { class: 'v-field debug-breakpoint-field' }, label, input, reason));
      return { name, input };
    });
    // Disabled fields stay out of the patch, so it carries no key for them. Blank input is sent as
    // an empty string.
    const usable = fields.filter(({ input }) => !input.disabled);
    const save = (): void =>
      dialog.answer(Object.fromEntries(usable.map(({ name, input }) => [name, input.value.trim()])));
    const cancel = dialog.button(
      () => t('dialogs.cancel'),
      () => dialog.answer(null),
    );
    dialog.addActions(
      cancel,
      dialog.button(() => t('dialogs.save'), save, 'app-primary'),
    );
    // With every field disabled, the focus goes to Cancel.
    (usable[0]?.input ?? cancel).focus();
  });
  // Only cancelling gives null. Saving with no usable field gives an empty object, which still
  // goes on and creates a breakpoint.
  if (!patch) return;
  // Looked up after the dialog, as the line may have gained or lost its breakpoint meanwhile.
  // Toggling an existing one would not be an addition, hence the check.
  if (!store.at(filePath, line)) store.toggle(filePath, line);
  store.update(filePath, line, patch);
}
