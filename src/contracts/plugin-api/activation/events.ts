/** What starts a plugin: "onCommand:notes.open", or a kind that stands alone. */
import { canonicalPluginServiceName, isPluginServiceName } from '../contracts/service-names.ts';
import { isString } from '../workers/argument-primitives/primitives.ts';
import { oneOf } from '../workers/argument-primitives/shapes.ts';
import { isPluginActivationGlob } from './glob.ts';

export const PLUGIN_ACTIVATION_EVENT_KINDS = Object.freeze([
  'onStartup',
  'onCommand',
  'onView',
  'onService',
  'onSchedule',
  'onMarkdown',
  'onMarkdownDocument',
  'onAgent',
  'onFileType',
  'onLanguage',
  'onWorkspaceContains',
  'onTerminalAdvisor',
] as const);
export type PluginActivationEventKind = (typeof PLUGIN_ACTIVATION_EVENT_KINDS)[number];

type Kinds = readonly PluginActivationEventKind[];
/**
 * An event of these kinds is the bare kind. Text after it, even a lone colon, makes it invalid.
 */
export const PLUGIN_ACTIVATION_TARGETLESS_KINDS: Kinds = Object.freeze(['onStartup', 'onMarkdownDocument']);
/** These start a plugin with the window. */
export const PLUGIN_ACTIVATION_EAGER_KINDS: Kinds = Object.freeze(['onStartup']);

export interface PluginActivationEvent {
  readonly kind: PluginActivationEventKind;
  /** In its canonical spelling; empty for a kind that has none. */
  readonly target: string;
}

const MAX_EVENT_LENGTH = 256;
/**
 * One to 128 characters, the first a letter or digit. The colon is allowed inside, so a command
 * may be called "a:b".
 */
const ACTIVATION_EVENT_TARGET_RE = /^[A-Za-z0-9][A-Za-z0-9._:+#-]{0,127}$/;
const ACTIVATION_FILE_TYPE_RE = /^[a-z0-9][a-z0-9._+-]{0,63}$/;

const isKind = oneOf(...PLUGIN_ACTIVATION_EVENT_KINDS);

/**
 * Gives null for whatever is no valid event, so callers can pass manifest entries untested. The
 * result is frozen.
 */
export function parsePluginActivationEvent(value: unknown): PluginActivationEvent | null {
  if (!isString(value, MAX_EVENT_LENGTH)) return null;
  // Only the first colon separates: "onCommand:a:b" has the kind "onCommand" and the target "a:b".
  // Without a colon the whole value is the kind.
  const [kind] = value.split(':', 1);
  if (!isKind(kind)) return null;
  if (PLUGIN_ACTIVATION_TARGETLESS_KINDS.includes(kind))
    return value === kind ? Object.freeze({ kind, target: '' }) : null;
  // For a bare "onCommand" the slice starts past the end and gives an empty string, which the
  // target pattern refuses.
  const target = activationEventTarget(kind, value.slice(kind.length + 1));
  return target === null ? null : Object.freeze({ kind, target });
}

/**
 * File types and service names are brought to one spelling, so "Tar.GZ" becomes "tar.gz". Globs
 * and the remaining targets keep their case, and two that differ only in case stay two events.
 */
export function activationEventTarget(kind: PluginActivationEventKind, raw: string): string | null {
  if (kind === 'onFileType') return ACTIVATION_FILE_TYPE_RE.test(raw.toLowerCase()) ? raw.toLowerCase() : null;
  if (kind === 'onService') return isPluginServiceName(raw) ? canonicalPluginServiceName(raw) : null;
  if (kind === 'onWorkspaceContains') return isPluginActivationGlob(raw) ? raw : null;
  return ACTIVATION_EVENT_TARGET_RE.test(raw) ? raw : null;
}

/** Two events with this text in common are one. */
export function canonicalActivationEvent({ kind, target }: PluginActivationEvent): string {
  // A kind without a target keeps its colon here, as in "onStartup:". The text is a key for
  // comparing events and doesn't parse as one again.
  return `${kind}:${target}`;
}
