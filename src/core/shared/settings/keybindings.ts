import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { KeybindingOverrides } from '#contracts/shared/settings/snapshot.ts';
import {
  DEFAULT_KEYBINDINGS,
  isMenuActionId,
  menuActionCommandId,
  menuActionFromCommandId,
  type MenuAction,
} from './commands.ts';
import { MAX_KEYBINDING_ACCELERATOR_LENGTH, MAX_KEYBINDING_KEY_LENGTH, MAX_KEYBINDING_OVERRIDES } from './limits.ts';

/**
 * The keys of a command under a person's choices. Overrides are stored by command id; those that
 * older builds stored by the bare action id still count, and win.
 */
export function keybindingFor(settings: { readonly keybindings: KeybindingOverrides }, action: MenuAction): string {
  return (
    overrideAt(settings.keybindings, action) ??
    overrideAt(settings.keybindings, menuActionCommandId(action)) ??
    DEFAULT_KEYBINDINGS[action]
  );
}

function overrideAt(overrides: KeybindingOverrides, key: string): string | undefined {
  const value = Object.hasOwn(overrides, key) ? overrides[key] : undefined;
  return typeof value === 'string' ? value : undefined;
}

/** Whether a text can name a command in the overrides; commands of plugins are welcome too. */
export function isKeybindingOverrideKey(key: string): boolean {
  return key.length <= MAX_KEYBINDING_KEY_LENGTH && /^[\w$][\w$.:/@-]*$/.test(key);
}

function isStoredAccelerator(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_KEYBINDING_ACCELERATOR_LENGTH && !value.includes('\0');
}

/** What can be used of any stored value; entries that can't are left out. */
export function sanitizeKeybindingOverrides(raw: unknown): KeybindingOverrides {
  if (!isPlainRecord(raw)) return {};
  const kept: [string, string][] = [];
  for (const [key, value] of Object.entries(raw)) {
    if (kept.length === MAX_KEYBINDING_OVERRIDES) break;
    if (isKeybindingOverrideKey(key) && isStoredAccelerator(value)) kept.push([key, value]);
  }
  return Object.fromEntries(kept);
}

/** Whether a value is a map of overrides as it stands. */
export function isKeybindingOverrides(value: unknown): value is KeybindingOverrides {
  if (!isPlainRecord(value)) return false;
  const entries = Object.entries(value);
  return (
    entries.length <= MAX_KEYBINDING_OVERRIDES &&
    entries.every(([key, accelerator]) => isKeybindingOverrideKey(key) && isStoredAccelerator(accelerator))
  );
}

export interface KeybindingMigration {
  readonly keybindings: KeybindingOverrides;
  readonly changed: boolean;
  /** How many overrides moved from a bare action id to its command id. */
  readonly migrated: number;
  /** How many entries could not be used. */
  readonly dropped: number;
}

/** Rewrites overrides to command ids. Every command keeps the keys it had. */
export function migrateKeybindingOverrides(raw: unknown): KeybindingMigration {
  const clean = sanitizeKeybindingOverrides(raw);
  const entries = Object.entries(clean);
  const rawCount = isPlainRecord(raw) ? Object.keys(raw).length : 0;
  const dropped = Math.max(0, rawCount - entries.length);
  const result = new Map(entries.filter(([key]) => isBuiltinCommandId(key)));
  let migrated = 0;
  for (const [key, accelerator] of entries) {
    if (isMenuActionId(key)) {
      result.set(menuActionCommandId(key), accelerator);
      migrated += 1;
    } else if (!result.has(key)) {
      result.set(key, accelerator);
    }
  }
  const keybindings = Object.fromEntries(result);
  const changed = migrated > 0 || dropped > 0 || JSON.stringify(keybindings) !== JSON.stringify(clean);
  return { keybindings, changed, migrated, dropped };
}

function isBuiltinCommandId(key: string): boolean {
  return menuActionFromCommandId(key) !== null;
}
