import { PREFERENCE_LIMITS } from '#core/shared/settings/limits.ts';
import { element } from '../kit/element.ts';

export interface Choice<Value extends string> {
  readonly value: Value;
  readonly label: string;
}

/** A selection field. A value that is none of the choices counts as the first. */
export function select<Value extends string>(
  choices: readonly Choice<Value>[],
  value: Value,
  change: (value: Value) => void,
): HTMLSelectElement {
  const options = choices.map((choice) => element('option', { value: choice.value }, choice.label));
  const field = element('select', { class: 'v-select', onchange: () => change(field.value as Value) }, ...options);
  field.selectedIndex = Math.max(
    0,
    choices.findIndex((choice) => choice.value === value),
  );
  return field;
}

export function checkBox(checked: boolean, change: (checked: boolean) => void): HTMLInputElement {
  const box: HTMLInputElement = element('input', { type: 'checkbox', checked, onchange: () => change(box.checked) });
  return box;
}

export interface NumberBounds {
  /** Undefined does not limit. */
  readonly min: number | undefined;
  readonly max: number | undefined;
  /** Without it only whole numbers are taken. */
  readonly step?: number | 'any';
  /** 0 counts beside the range, for "never" or "none". */
  readonly allowZero?: boolean;
}

/** A number field. An entry out of bounds gives way to the last one that was accepted. */
export function numberInput(
  value: number | string,
  bounds: NumberBounds,
  change: (value: number) => void,
): HTMLInputElement {
  const { min, max, step, allowZero = false } = bounds;
  let accepted = value;
  const field = element('input', {
    type: 'number',
    class: 'v-input',
    min: allowZero ? 0 : min,
    max,
    step,
    value,
    // The wheel scrolls the page; it must not change a number on its way.
    onwheel: () => field.blur(),
    onchange() {
      const next = field.value.trim() === '' ? Number.NaN : Number(field.value);
      const isInRange =
        (allowZero && next === 0) || (Number.isFinite(next) && next >= (min ?? next) && next <= (max ?? next));
      if (isInRange && (step !== undefined || Number.isInteger(next))) {
        accepted = next;
        change(next);
      } else field.value = String(accepted);
    },
  });
  return field;
}

export interface TextFieldOptions {
  readonly placeholder?: string | undefined;
  readonly maxLength?: number | undefined;
}

/** A text field. `change` answers how the entry is shown from now on; null refuses it and brings the last one back. */
export function textInput(
  value: string,
  change: (text: string) => string | null,
  { placeholder, maxLength }: TextFieldOptions = {},
): HTMLInputElement {
  let accepted = value;
  const field = element('input', {
    type: 'text',
    class: 'v-input',
    spellcheck: false,
    autocomplete: 'off',
    placeholder,
    maxlength: maxLength,
    value,
    onchange() {
      const text = field.value.trim();
      if (text !== accepted) accepted = change(text) ?? accepted;
      field.value = accepted;
    },
  });
  return field;
}

/** The columns of rulers that a person listed, in order and each once; null when they can't be used. */
export function parseRulers(items: readonly string[]): readonly number[] | null {
  const { maxCount, maxColumn } = PREFERENCE_LIMITS.rulers;
  const columns = items.map(Number);
  const isColumn = (column: number): boolean => Number.isInteger(column) && column >= 1 && column <= maxColumn;
  if (columns.length > maxCount || !columns.every(isColumn)) return null;
  return [...new Set(columns)].toSorted((one, other) => one - other);
}
