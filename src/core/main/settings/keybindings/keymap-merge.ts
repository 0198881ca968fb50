import { acceleratorsEqual, canonicalAccelerator, type Platform } from '#contracts/shared/settings/accelerators.ts';
import type { KeybindingOverrides } from '#contracts/shared/settings/snapshot.ts';
import {
  CONFIGURABLE_COMMANDS,
  DEFAULT_KEYBINDINGS,
  type MenuAction,
  menuActionCommandId,
} from '#core/shared/settings/commands.ts';
import { keybindingFor } from '#core/shared/settings/keybindings.ts';
import type { KeymapCandidates, KeymapTally } from './keymap-reading.ts';

/**
 * Takes imported keys over, but never so that one keystroke means two commands: then the imported
 * binding is left out, and every command keeps the keys it had.
 */
export function mergeCandidates(
  candidates: KeymapCandidates,
  current: KeybindingOverrides,
  commands: ReadonlySet<string>,
  platform: Platform,
  tally: KeymapTally,
): KeybindingOverrides {
  const known = new Map([...candidates].filter(([action]) => commands.has(action)));
  tally.skippedUnknown += candidates.size - known.size;
  const accepted = acceptedWithoutConflict(known, current, commands, platform);
  const overrides = new Map(Object.entries(current));
  for (const [action, keys] of known) {
    if (!accepted.has(action)) {
      tally.skippedConflict += 1;
      continue;
    }
    tally.imported += 1;
    overrides.delete(action);
    if (acceleratorsEqual(keys, DEFAULT_KEYBINDINGS[action], platform)) overrides.delete(menuActionCommandId(action));
    else overrides.set(menuActionCommandId(action), keys);
  }
  return Object.fromEntries(overrides);
}

/** A command that is refused goes back to its old keys, which can collide in turn: so it takes rounds. */
function acceptedWithoutConflict(
  candidates: KeymapCandidates,
  current: KeybindingOverrides,
  commands: ReadonlySet<string>,
  platform: Platform,
): ReadonlySet<MenuAction> {
  const accepted = new Set(candidates.keys());
  for (;;) {
    const effective = (action: MenuAction): string =>
      (accepted.has(action) ? candidates.get(action) : undefined) ?? keybindingFor({ keybindings: current }, action);
    const owners = new Map<string, MenuAction[]>();
    for (const action of CONFIGURABLE_COMMANDS.filter((each) => commands.has(each))) {
      const keys = canonicalAccelerator(effective(action), platform);
      if (keys) owners.set(keys, [...(owners.get(keys) ?? []), action]);
    }
    const refused = [...owners.values()]
      .filter((actions) => actions.length > 1)
      .flatMap((actions) => actions.filter((action) => accepted.has(action)));
    if (refused.length === 0) return accepted;
    for (const action of refused) accepted.delete(action);
  }
}
