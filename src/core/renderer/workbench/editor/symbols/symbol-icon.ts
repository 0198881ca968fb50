/*
 * Turns a symbol kind into a glyph and wraps it in a span whose classes carry the tone and the
 * glyph, leaving the colours to the stylesheet.
 */
import './symbol-icon.css';
import { element } from '../../../ui/kit/element.ts';
import { icon, type IconName } from '../../../ui/kit/icon.ts';
import { symbolIcon } from '../../../ui/palette/symbol-icons.ts';

type Tone = 'function' | 'class' | 'event' | 'variable' | 'namespace' | 'value' | 'plain';

/**
 * Kept by glyph, not by kind, so kinds that share a glyph also share a tone. A glyph without an
 * entry falls back to `plain`.
 */
const TONES: { readonly [Glyph in IconName]?: Tone } = {
  'symbol-function': 'function',
  'symbol-class': 'class',
  'symbol-type': 'class',
  zap: 'event',
  'symbol-constant': 'variable',
  'symbol-field': 'variable',
  'symbol-variable': 'variable',
  'symbol-module': 'namespace',
  package: 'namespace',
  outline: 'value',
  key: 'value',
};

/** The coloured icon of a kind of symbol, by its number in the language server protocol. */
export function symbolKindIcon(kind: number, size = 16): HTMLElement {
  const glyph = symbolIcon(kind);
  const classes = `symbol-icon tone-${TONES[glyph] ?? 'plain'} glyph-${glyph}`;
  return element('span', { class: classes, 'aria-hidden': true, '--size': `${size}px` }, icon(glyph));
}
