/*
 * Builds the colour dialog and asks its ports how a chosen colour can be written. Each input on
 * the colour or opacity control makes a new `LspColor` and hands it to `show`, which paints the
 * preview at once and fills the list of formats when the answer comes. A press on a format goes to
 * `choose`, and Escape goes to `close`. The picker itself edits no document.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspColorPresentation } from '#contracts/shared/lsp/presentation.ts';
import type { LspColor } from '#contracts/shared/lsp/protocol.ts';
import { element } from '../../../../ui/kit/element.ts';
import { reconcileChildren } from '../../../../ui/kit/reconcile-children.ts';

export interface ColorPickerPorts {
  /** The ways to write a colour in the document. */
  presentations(color: LspColor): Promise<readonly LspColorPresentation[]>;
  choose(presentation: LspColorPresentation): void;
  close(): void;
}

/**
 * Shares of 0 to 1 become whole channels of 0 to 255, so 0.5 gives 127.5 and rounds to 128.
 */
function channels({ red, green, blue }: LspColor): number[] {
  return [red, green, blue].map((share) => Math.round(share * 255));
}

export function cssColor(color: LspColor): string {
  return `rgb(${channels(color).join(' ')} / ${color.alpha})`;
}

/** A colour, its opacity, and the ways to write them. The document changes only when one of those is chosen. */
export function colorPicker(initial: LspColor, ports: ColorPickerPorts): HTMLElement {
  const preview = element('span', { class: 'cm-lsp-color-swatch-fill' });
  const formats = element('div', { class: 'cm-lsp-color-formats' });
  // The value needs two hex digits for each channel, so 0 is padded to `00`. The first `show` uses
  // `initial` itself, so rounding affects the colour only once a control is moved.
  const hue = element('input', {
    type: 'color',
    'aria-label': t('lspPresentation.pickColor'),
    value: `#${channels(initial)
      .map((channel) => channel.toString(16).padStart(2, '0'))
      .join('')}`,
    oninput: () => void show(picked()),
  });
  const opacity = element('input', {
    type: 'range',
    min: 0,
    max: 1,
    step: 0.01,
    value: initial.alpha,
    title: t('lspPresentation.opacity'),
    'aria-label': t('lspPresentation.opacity'),
    oninput: () => void show(picked()),
  });
  const picked = (): LspColor => {
    // `at` is a position in `#rrggbb`: for `#ff8000`, `share(3)` reads `80`, which is 128 / 255.
    const share = (at: number): number => Number.parseInt(hue.value.slice(at, at + 2), 16) / 255;
    return { red: share(1), green: share(3), blue: share(5), alpha: Number(opacity.value) };
  };

  // They stay when another colour changes them: a press and its release must meet the same one.
  const buttons: HTMLElement[] = [];
  let offered: readonly LspColorPresentation[] = [];
  const note = element('div', { class: 'cm-lsp-color-formats-empty' }, t('lspPresentation.noColorFormats'));

  let shown = initial;
  async function show(color: LspColor): Promise<void> {
    shown = color;
    preview.style.background = cssColor(color);
    const presentations = await ports.presentations(color);
    // Each `picked()` makes a new object, so this comparison by identity drops an answer that was
    // overtaken by a later input.
    if (shown !== color) return;
    offered = presentations;
    for (const [index, { label }] of offered.entries()) {
      // The entry is looked up at the press, not when the button is made. A button kept from an
      // earlier colour thus chooses the format that its present label names.
      const onclick = (): void => ports.choose(offered[index]!);
      buttons[index] ??= element('button', { type: 'button', class: 'cm-lsp-color-format', onclick });
      buttons[index].textContent = label;
    }
    // Buttons beyond the number offered leave the list but stay in `buttons` for a later, longer
    // answer.
    reconcileChildren(formats, offered.length > 0 ? buttons.slice(0, offered.length) : [note]);
  }
  void show(initial);

  return element(
    'div',
    {
      class: 'cm-lsp-color-picker',
      role: 'dialog',
      'aria-label': t('lspPresentation.pickColor'),
      onkeydown(event) {
        if (event.key !== 'Escape') return;
        event.preventDefault();
        ports.close();
      },
    },
    element(
      'div',
      { class: 'cm-lsp-color-picker-head' },
      element('span', { class: 'cm-lsp-color-preview' }, preview),
      hue,
      opacity,
    ),
    formats,
  );
}
