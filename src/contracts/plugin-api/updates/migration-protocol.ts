/** What the host and the realm of a migration say to each other. The host trusts nothing that it hears. */
import { isRecord, isWholeNumber } from '../workers/argument-primitives/primitives.ts';
import { PLUGIN_MIGRATION_LIMITS as LIMITS } from './limits.ts';
import {
  isPluginSchemaVersion,
  PLUGIN_SCHEMA_DOMAINS,
  type PluginMigrationPlan,
  type PluginMigrationRefusal,
  type PluginSchemaTarget,
} from './migrations.ts';

/** A domain that needs no migration has one version on both sides. */
export interface PluginMigrationCall {
  readonly from: PluginSchemaTarget;
  readonly to: PluginSchemaTarget;
}

export type PluginMigrationSettings = Readonly<Record<string, unknown>>;

/**
 * The one argument of a package's `migrate`. That answers nothing, `{ settings }` to replace the settings, or
 * "unsupported"; by throwing it fails. Reads see the data as it was; no change holds unless the whole run succeeds.
 */
export interface MigrationCtx extends PluginMigrationCall {
  readonly settings: PluginMigrationSettings;
  readonly storage: {
    read(path: string): Promise<string | null>;
    list(path?: string): Promise<readonly { readonly name: string; readonly kind: 'file' | 'directory' }[]>;
    write(path: string, text: string): Promise<null>;
    remove(path: string): Promise<boolean>;
  };
  /** A migration renames secrets. It never sees one. */
  readonly secrets: {
    exists(key: string): Promise<boolean>;
    rebind(from: string, to: string): Promise<null>;
    delete(key: string): Promise<boolean>;
  };
}

type Check = (value: unknown) => string | null;

/** Part of a file's text, and where the next one begins. */
export interface MigrationPiece {
  readonly text: string;
  readonly next: number | null;
}

/** Each call, with a check for each of its arguments. */
export const PLUGIN_MIGRATION_OPS = Object.freeze({
  /** From a place in the file's bytes. Answers a {@link MigrationPiece}, or null. */
  'storage.read': [pluginMigrationPathIssue, positionIssue],
  'storage.list': [(path) => pluginMigrationPathIssue(path, { allowRoot: true })],
  'storage.write': [pluginMigrationPathIssue, textIssue],
  /** What follows in a file that was just written. */
  'storage.append': [pluginMigrationPathIssue, textIssue],
  'storage.remove': [pluginMigrationPathIssue],
  'secrets.exists': [pluginMigrationSecretKeyIssue],
  'secrets.rebind': [pluginMigrationSecretKeyIssue, pluginMigrationSecretKeyIssue],
  'secrets.delete': [pluginMigrationSecretKeyIssue],
} satisfies Record<string, readonly Check[]>);
export type PluginMigrationOp = keyof typeof PLUGIN_MIGRATION_OPS;

/** Whether a call may join those that the host has not answered yet. It always may when there is none. */
export function fitsMigrationCall(
  unanswered: ReadonlyMap<number, readonly unknown[]>,
  args: readonly unknown[],
): boolean {
  const texts = [...unanswered.values(), args].flat().filter((value) => typeof value === 'string');
  const characters = texts.reduce((sum, { length }) => sum + length, 0);
  return (
    unanswered.size === 0 || (unanswered.size < LIMITS.maxCallsInFlight && characters <= LIMITS.maxCharactersInFlight)
  );
}

export type PluginMigrationHostMessage =
  | ({
      readonly type: 'start';
      readonly source: string;
      readonly settings: PluginMigrationSettings;
    } & PluginMigrationCall)
  | { readonly type: 'answer'; readonly id: number; readonly value: unknown }
  | { readonly type: 'refusal'; readonly id: number; readonly reason: string };

export type PluginMigrationMessage =
  | {
      readonly type: 'op';
      readonly id: number;
      readonly op: PluginMigrationOp;
      readonly args: readonly (string | number)[];
    }
  | { readonly type: 'done'; readonly settings: PluginMigrationSettings | null }
  | { readonly type: 'failed' | 'unsupported' };

const CONTROL_CHARACTER = /[\u0000-\u001f]/;

/** Null when there is nothing to run. */
export function pluginMigrationCall(
  plan: PluginMigrationPlan | PluginMigrationRefusal,
  target: PluginSchemaTarget,
): PluginMigrationCall | null {
  if (!plan.ok || plan.steps.length === 0) return null;
  const versionsAt = (end: 'from' | 'to'): PluginSchemaTarget => {
    const stepped = plan.steps.map((step) => [step.domain, step[end]]);
    return Object.freeze({ ...target, ...Object.fromEntries(stepped) });
  };
  const [from, to] = [versionsAt('from'), versionsAt('to')];
  const isValid = PLUGIN_SCHEMA_DOMAINS.every((domain) =>
    [from[domain], to[domain]].every((version) => isPluginSchemaVersion(version)),
  );
  return isValid ? Object.freeze({ from, to }) : null;
}

export function pluginMigrationPathIssue(path: unknown, options: { readonly allowRoot?: boolean } = {}): string | null {
  if (typeof path !== 'string') return 'a path is a string';
  if (path === '' || path === '.') return options.allowRoot ? null : 'the namespace root is not a file';
  if (path.length > LIMITS.maxPathLength) return 'a path is too long';
  if (/[\\:]/.test(path) || path.includes('\0')) return 'a path uses forward slashes only';
  if (path.startsWith('/')) return 'a path is relative to the namespace';
  for (const segment of path.split('/')) {
    if (['', '.', '..'].includes(segment)) return 'a path has no empty or dot segments';
    if (CONTROL_CHARACTER.test(segment) || /[<>|?*"]/.test(segment)) {
      return 'a path segment carries a character no platform keeps';
    }
  }
  return null;
}

export function pluginMigrationSecretKeyIssue(key: unknown): string | null {
  if (typeof key !== 'string' || key === '') return 'a secret key is a non-empty string';
  if (key.length > LIMITS.maxSecretKeyLength) return 'a secret key is too long';
  return CONTROL_CHARACTER.test(key) ? 'a secret key carries a control character' : null;
}

export function pluginMigrationSettingsIssue(settings: unknown): string | null {
  if (!isRecord(settings)) return 'settings are an object';
  if (Object.keys(settings).length > LIMITS.maxSettingsKeys) return 'too many settings';
  try {
    const text = JSON.stringify(settings, faithfully);
    return text.length > LIMITS.maxSettingsBytes ? 'settings are too large' : null;
  } catch {
    return 'settings are JSON data';
  }
}

export function pluginMigrationMessageIssue(message: unknown): string | null {
  if (!isRecord(message)) return 'a message is an object';
  const { type, settings, id, op, args } = message;
  const members = Object.keys(message).sort().join();
  if (type === 'failed') return members === 'type' ? null : 'a failure carries nothing';
  if (type === 'unsupported') return members === 'type' ? null : 'a refusal carries nothing';
  if (type === 'done') {
    if (members !== 'type' && members !== 'settings,type') return 'a completion carries only settings';
    return settings === null ? null : pluginMigrationSettingsIssue(settings);
  }
  if (type !== 'op') return 'unknown message';
  if (members !== 'args,id,op,type') return 'a call carries id, op and args';
  if (!isWholeNumber(id, 1)) return 'a call id is a positive integer';
  if (typeof op !== 'string' || !Object.hasOwn(PLUGIN_MIGRATION_OPS, op)) return 'unknown call';
  const checks: readonly Check[] = PLUGIN_MIGRATION_OPS[op as PluginMigrationOp];
  if (!Array.isArray(args) || args.length !== checks.length) return 'wrong number of arguments';
  return checks.map((check, index) => check(args[index])).find(Boolean) ?? null;
}

function textIssue(text: unknown): string | null {
  if (typeof text !== 'string') return 'a file is written as text';
  return text.length > LIMITS.pieceCharacters ? 'a file is too large' : null;
}

function positionIssue(position: unknown): string | null {
  return isWholeNumber(position, 0, LIMITS.maxFileBytes) ? null : 'a place in a file is a whole number';
}

/** Throws for a value that JSON would store as another. An absent member is simply left out. */
function faithfully(this: Record<string, unknown>, key: string): unknown {
  const value = this[key];
  const isPlain = value === null || typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value);
  if (isPlain || Array.isArray(value) || isRecord(value) || (value === undefined && !Array.isArray(this))) return value;
  throw new TypeError('no JSON value');
}
