/** How the person is told where a tunnel leads. A provider chooses among the host's own texts, and writes none. */
import { PLUGIN_LAUNCH_LIMITS } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import { pluginMessageVariables } from '#contracts/plugin-api/packages/locales/messages.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { having, listOf, nullable, recordOf, text } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { isMessageKey, type MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { shownText } from '../permissions/disclosure.ts';
import { TUNNEL_FAILED, TunnelError } from './errors.ts';

const { params, tokenLength, identifierLength } = PLUGIN_LAUNCH_LIMITS;

export interface TunnelRouteDescription {
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly vars: TunnelVariables;
}

export type TunnelVariables = Readonly<Record<string, string>>;

/**
 * Narrows an untrusted value to a key of the host's own catalogue. The length is checked before
 * the lookup, so an overlong string never gets that far.
 */
export function translationKey(value: unknown): value is MessageKey {
  return typeof value === 'string' && value.length <= identifierLength && isMessageKey(value);
}

const isVariableText = having(text(0, tokenLength), (value) => !value.includes('\0'));
/**
 * A variable may be null; `tunnelVariables` turns that into an empty text, which still counts as
 * given.
 */
const areVariables = recordOf(() => true, nullable(isVariableText), params);
const areDetails = listOf(translationKey, 0, params);

/**
 * Refuses the whole set if one value is wrong. Each accepted value goes through `shownText` before
 * it can be put into a text.
 */
export function tunnelVariables(value: unknown): TunnelVariables {
  if (!areVariables(value)) throw new TunnelError(TUNNEL_FAILED);
  // What a server or a saved connection is called must not pass for a sentence of the question.
  return Object.fromEntries(Object.entries(value).map(([name, given]) => [name, shownText(given ?? '')]));
}

/** A text with a gap would not say where the tunnel leads. */
export function tunnelText(key: MessageKey, variables: TunnelVariables): string {
  const wanted = pluginMessageVariables(t(key));
  // Own properties only: a placeholder named like an inherited member, such as `toString`, would
  // otherwise seem to have a value. Variables that the text does not use do no harm.
  const isWhole = wanted.ok && wanted.placeholders.every((name) => Object.hasOwn(variables, name));
  if (!isWhole) throw new TunnelError(TUNNEL_FAILED);
  return t(key, variables);
}

export function describeTunnelRoute({ description }: { readonly description: unknown }): TunnelRouteDescription {
  // A description that is no record becomes an empty one, whose missing title then fails the check
  // below.
  const { title, message, detail, vars: given, substitutions } = isRecord(description) ? description : {};
  if (!translationKey(title) || !translationKey(message) || !areDetails(detail)) throw new TunnelError(TUNNEL_FAILED);
  // A copy that can be written to, as substitutions replace values in it before any text is made.
  const vars = { ...tunnelVariables(given) };
  if (isRecord(substitutions)) {
    for (const [name, replacement] of Object.entries(substitutions)) {
      const { key, vars: own } = isRecord(replacement) ? replacement : {};
      // A substitution can only replace a variable that was given, never add one. An unknown name
      // or key fails the whole description.
      if (!Object.hasOwn(vars, name) || !translationKey(key)) throw new TunnelError(TUNNEL_FAILED);
      // The variable now holds one of the host's texts instead of the provider's value. The
      // variables of that text pass the same check as the outer ones.
      vars[name] = t(key, tunnelVariables(own));
    }
  }
  // Runs after the substitutions, so details and message show the replaced values. One detail with
  // a gap is enough to refuse them all.
  const texts = detail.map((key) => tunnelText(key, vars));
  return { title: t(title), message: tunnelText(message, vars), detail: texts.join(' '), vars };
}
