/** The first message of every worker: who it is, what it declared, what the host serves, and the window at start. */
import { isPluginLocaleCatalogue } from '../packages/locales/catalogues.ts';
import { PLUGIN_LOCALE_LIMITS } from '../packages/locales/limits.ts';
import { isPluginFeatureUrls } from '../features/addresses.ts';
import {
  hasOnlyKeys,
  isBoolean,
  isIdentifier,
  isNonEmptyString,
  isNumber,
  isPluginViewPath,
  isRecord,
  LANGUAGE_CODE_RE,
} from './argument-primitives/primitives.ts';
import {
  distinct,
  having,
  listOf,
  optional,
  shape,
  text,
  textLike,
  type AnyTest,
  type Flat,
  type Tested,
} from './argument-primitives/shapes.ts';
import { WIRE_FORBIDDEN_KEYS } from './limits.ts';
import { message } from './messages/row.ts';
import { isFolderList } from './subscriptions.ts';
import { isPluginWorkerRpcRecord, isPluginWorkerRpcValue } from './values.ts';

/** What a window announces as "hostVersion". It counts releases of the plugin API, not of the application. */
export const PLUGIN_HOST_VERSION = '2.3.0';

const MAX_VERSION_LENGTH = 128;
const MAX_SOURCE_LENGTH = 5 * 1024 * 1024;
const MAX_DECLARED_IDS = 256;
const MAX_SERVED_NAMES = 2048;
const MAX_PIXEL_RATIO = 8;

export interface PluginLocaleCatalogueRecord {
  readonly tag: string;
  readonly entries: Readonly<Record<string, string>>;
}

/** The plugin's messages for one locale, and the catalogues to ask, in order, for a key that it lacks. */
export interface PluginLocalePayload extends PluginLocaleCatalogueRecord {
  readonly fallbacks?: readonly PluginLocaleCatalogueRecord[];
}

function isFallback(value: unknown): value is PluginLocaleCatalogueRecord {
  return isRecord(value) && hasOnlyKeys(value, ['tag', 'entries']) && isPluginLocaleCatalogue(value);
}

const isFallbacks = optional(listOf(isFallback, 1, PLUGIN_LOCALE_LIMITS.maxChain - 1));

/** A plugin may have no catalogue, so an absent payload passes. */
export function isPluginLocalePayload(value: unknown): value is PluginLocalePayload | undefined {
  if (value === undefined) return true;
  if (!isRecord(value) || !hasOnlyKeys(value, ['tag', 'entries', 'fallbacks'])) return false;
  const { fallbacks } = value;
  if (!isPluginLocaleCatalogue(value) || !isFallbacks(fallbacks)) return false;
  const tags = [value, ...(fallbacks ?? [])].map(({ tag }) => tag.toLowerCase());
  return new Set(tags).size === tags.length;
}

export const isPluginWorkerLanguage = textLike(LANGUAGE_CODE_RE, 32);

const isPublicName = having(textLike(/^[A-Za-z_$][A-Za-z0-9_$]*(?:\.[A-Za-z_$][A-Za-z0-9_$]*)*$/u, 256), (name) =>
  name.split('.').every((segment) => !WIRE_FORBIDDEN_KEYS.has(segment)),
);
const isServedList = distinct(listOf(isPublicName, 0, MAX_SERVED_NAMES));

/** A host announces its version and what it serves together, or neither. */
export function isPluginHostDiscovery(version: unknown, served: unknown): boolean {
  if (version === undefined && served === undefined) return true;
  return isNonEmptyString(version, MAX_VERSION_LENGTH) && isServedList(served);
}

const isDeclaredIds = distinct(listOf(isIdentifier, 0, MAX_DECLARED_IDS));

const hasInitializationForm = message({
  plugin: shape({ id: isIdentifier, version: text(0, MAX_VERSION_LENGTH) }),
  /** Empty from the window, like `features` absent: the container's loader fills both in. */
  source: text(0, MAX_SOURCE_LENGTH),
  features: optional(isPluginFeatureUrls),
  commands: isDeclaredIds,
  agentContributions: optional(isDeclaredIds),
  backgroundTasks: optional(isDeclaredIds),
  language: optional(isPluginWorkerLanguage),
  locale: optional(isRecord),
  platform: optional(textLike(/^[a-z0-9]+$/, 16)),
  settings: optional(isPluginWorkerRpcRecord),
  folders: optional(isFolderList),
  homeDir: optional(isPluginViewPath),
  userDataDir: optional(isPluginViewPath),
  hidden: optional(isBoolean),
  devicePixelRatio: optional(having(isNumber, (ratio) => ratio > 0 && ratio <= MAX_PIXEL_RATIO)),
  theme: optional(isPluginWorkerRpcValue),
  hostVersion: optional(text(1, MAX_VERSION_LENGTH)),
  served: optional(isServedList),
});

export type PluginWorkerInitialization = Flat<
  Omit<Tested<typeof hasInitializationForm>, 'locale'> & { readonly locale?: PluginLocalePayload }
>;

/** The message as the window sends it. The worker gets it with `sessionId`, `generation` and `lanes` added. */
export function isPluginWorkerInitialization(
  value: unknown,
  isLocale: AnyTest = isPluginLocalePayload,
): value is PluginWorkerInitialization {
  return (
    hasInitializationForm(value) && isLocale(value.locale) && isPluginHostDiscovery(value.hostVersion, value.served)
  );
}
