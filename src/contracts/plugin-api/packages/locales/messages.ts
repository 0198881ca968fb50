/** The strict reading of a plugin's message. The formatter shows bad syntax as text; here it is refused. */
import { MAX_MESSAGE_DEPTH, messageSelectors } from '../../../shared/i18n/message-format.ts';
import { PLUGIN_LOCALE_LIMITS } from './limits.ts';

/** All but tab and line feed. */
const CONTROL_CHARACTERS = /[^\P{Cc}\t\n]/u;
const PLACEHOLDER_NAME = /^[A-Za-z0-9_.-]{1,64}$/;

export type PluginMessageFault =
  | 'type'
  | 'length'
  | 'control'
  | 'unbalanced'
  | 'selector'
  | 'placeholderName'
  | 'placeholders';

export interface PluginMessageRefusal {
  readonly ok: false;
  readonly reason: PluginMessageFault;
  /** Counted within the literal stretch or branch body that has the fault. */
  readonly at: number;
}

export type PluginMessageNode =
  | { readonly kind: 'literal'; readonly text: string }
  | { readonly kind: 'placeholder'; readonly name: string };

export interface PluginMessageVariables {
  readonly ok: true;
  readonly placeholders: readonly string[];
}

export interface ParsedPluginMessage extends PluginMessageVariables {
  readonly nodes: readonly PluginMessageNode[];
}

/** Literal text and placeholders only. A message that may hold selectors goes through `pluginMessageVariables`. */
export function parsePluginMessage(pattern: unknown): ParsedPluginMessage | PluginMessageRefusal {
  if (typeof pattern !== 'string') return refuse('type', 0);
  if (pattern.length > PLUGIN_LOCALE_LIMITS.maxMessageLength) return refuse('length', pattern.length);
  const control = pattern.search(CONTROL_CHARACTERS);
  if (control >= 0) return refuse('control', control);

  const nodes: PluginMessageNode[] = [];
  const names: string[] = [];
  let literalStart = 0;
  const flushLiteral = (end: number): void => {
    if (end > literalStart) nodes.push(Object.freeze({ kind: 'literal', text: pattern.slice(literalStart, end) }));
  };
  for (let at = 0; at < pattern.length; at = Math.max(at + 1, literalStart)) {
    if (pattern[at] === '}') return refuse('unbalanced', at);
    if (pattern[at] !== '{') continue;
    const closer = pattern[at + 1] === '{' ? '}}' : '}';
    const end = pattern.indexOf(closer, at + closer.length);
    if (end < 0) return refuse('unbalanced', at);
    const name = pattern.slice(at + closer.length, end).trim();
    if (name.includes(',')) return refuse('selector', at);
    if (!PLACEHOLDER_NAME.test(name)) return refuse('placeholderName', at);
    if (names.push(name) > PLUGIN_LOCALE_LIMITS.maxPlaceholders) return refuse('placeholders', at);
    flushLiteral(at);
    nodes.push(Object.freeze({ kind: 'placeholder', name }));
    literalStart = end + closer.length;
  }
  flushLiteral(pattern.length);
  return Object.freeze({ ok: true, nodes: Object.freeze(nodes), placeholders: Object.freeze([...new Set(names)]) });
}

/** Every placeholder and selector name of a message and of all its branches, sorted. */
export function pluginMessageVariables(pattern: unknown, depth = 0): PluginMessageVariables | PluginMessageRefusal {
  if (typeof pattern !== 'string') return refuse('type', 0);
  if (pattern.length > PLUGIN_LOCALE_LIMITS.maxMessageLength) return refuse('length', pattern.length);
  const { texts, selectors } =
    depth < MAX_MESSAGE_DEPTH ? messageSelectors(pattern) : { texts: [pattern], selectors: [] };

  const names: string[] = [];
  for (const [index, text] of texts.entries()) {
    const parsed = parsePluginMessage(text);
    if (!parsed.ok) return parsed;
    // The formatter reads a selector without branches, and shows nothing for it.
    if (selectors[index]?.branches.length === 0) return refuse('selector', text.length);
    names.push(...parsed.placeholders);
  }
  for (const { name, branches } of selectors) {
    names.push(name);
    for (const branch of branches) {
      const variables = pluginMessageVariables(branch, depth + 1);
      if (!variables.ok) return variables;
      names.push(...variables.placeholders);
    }
  }
  return Object.freeze({ ok: true, placeholders: Object.freeze([...new Set(names)].sort()) });
}

function refuse(reason: PluginMessageFault, at: number): PluginMessageRefusal {
  return Object.freeze({ ok: false, reason, at });
}
