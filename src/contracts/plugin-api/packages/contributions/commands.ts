/** A plugin's commands, and the action slots that a gesture on a command or in a view may lend it. */
import {
  ACTION_SLOT_CAPABILITY,
  ACTION_SLOT_CLASSES,
  actionSlotAuthorized,
  AGENT_TASK_CREATE_AUTHORITY,
  isActionSlotClass,
  MAX_ACTION_CONTEXT_SLOTS,
  type ActionSlotClass,
} from '../../contracts/action-slots.ts';
import { isLocalizedText } from '../../contracts/localized-text.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { textLike } from '../../workers/argument-primitives/shapes.ts';
import type { PluginViewEventName } from '../../workers/events.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestContribution, manifestProperty, manifestRows, manifestValues } from '../manifest-reading.ts';
import { isRepeat, optionalListIssue } from './rows.ts';

export const MAX_PLUGIN_COMMANDS = 128;

/** Each can be the target of an activation event. */
export const isPluginCommandId = textLike(/^[A-Za-z][A-Za-z0-9._:-]*$/, 128);

/** The events behind which a person's own act stands. Scrolling, focus and hovering are none. */
const GESTURE_EVENTS: ReadonlySet<unknown> = new Set<PluginViewEventName>([
  'click',
  'dblclick',
  'contextmenu',
  'change',
  'keydown',
  'drop',
  'paste',
  'visual',
  'suggestion',
  'list-select',
  'tree-select',
]);

export function pluginCommandContributionIssue(
  commands: unknown,
  authorities: readonly string[],
): PluginManifestIssue | null {
  const ids = new Set<string>();
  const rule = { invalid: 'commandsArray', tooLong: 'commandsLimit', max: MAX_PLUGIN_COMMANDS } as const;
  return optionalListIssue(commands, rule, (command) => {
    if (!isRecord(command) || !isPluginCommandId(command['id'])) return manifestIssue('commandId');
    const { id, title, actionSlots } = command;
    if (isRepeat(ids, id)) return manifestIssue('commandDuplicate', { id });
    if (!isLocalizedText(title)) return manifestIssue('commandTitle', { id });
    return (
      unknownFieldIssue(command, ['id', 'title', 'actionSlots'], 'contributes.commands[]') ??
      commandActionSlotsIssue(actionSlots, authorities, id)
    );
  });
}

/** What a manifest holds for its slots. An optional capability is not held: the person may refuse it. */
export function actionSlotAuthorities(manifest: unknown): readonly string[] {
  const capabilities = manifestValues(manifestProperty(manifest, 'capabilities'));
  const operations = manifestValues(manifestProperty(manifestContribution(manifest, 'agentTaskAccess'), 'operations'));
  const authorities = capabilities.filter((capability) => typeof capability === 'string');
  if (operations.includes('create')) authorities.push(AGENT_TASK_CREATE_AUTHORITY);
  return Object.freeze(authorities);
}

export function commandActionSlotsIssue(
  slots: unknown,
  authorities: readonly string[],
  commandId: string,
): PluginManifestIssue | null {
  return slotsIssue('commandActionSlot', slots, authorities, { id: commandId }, () => null);
}

export function viewActionSlotsIssue(
  slots: unknown,
  authorities: readonly string[],
  event: unknown,
): PluginManifestIssue | null {
  return slotsIssue('viewActionSlot', slots, authorities, {}, (slot) =>
    viewEventActionSlots(event).includes(slot) ? null : manifestIssue('viewActionSlotEvent', { slot, event }),
  );
}

function slotsIssue(
  key: 'commandActionSlot' | 'viewActionSlot',
  slots: unknown,
  authorities: readonly string[],
  vars: Readonly<Record<string, string>>,
  furtherIssue: (slot: ActionSlotClass) => PluginManifestIssue | null,
): PluginManifestIssue | null {
  const seen = new Set<string>();
  const rule = { invalid: `${key}s`, tooLong: `${key}sLimit`, max: MAX_ACTION_CONTEXT_SLOTS, vars } as const;
  return optionalListIssue(slots, rule, (slot) => {
    if (!isActionSlotClass(slot)) return manifestIssue(key, { ...vars, slot });
    if (isRepeat(seen, slot)) return manifestIssue(`${key}Duplicate`, { ...vars, slot });
    if (actionSlotAuthorized(slot, authorities)) return furtherIssue(slot);
    return manifestIssue(`${key}Capability`, { ...vars, slot, capability: ACTION_SLOT_CAPABILITY[slot] });
  });
}

/** The classes that a listener of this event may ask for. */
export function viewEventActionSlots(event: unknown): readonly ActionSlotClass[] {
  return GESTURE_EVENTS.has(event) ? ACTION_SLOT_CLASSES : [];
}

/** The declared slots that the plugin has the authority for, each once; the rest are dropped. */
export function viewListenerActionSlots(listener: unknown, authorities: readonly string[]): ActionSlotClass[] {
  const declared = new Set(manifestValues(manifestProperty(listener, 'actionSlots')).filter(isActionSlotClass));
  return [...declared].filter((slot) => actionSlotAuthorized(slot, authorities)).slice(0, MAX_ACTION_CONTEXT_SLOTS);
}

/** The slots that a gesture on this command carries. */
export function pluginCommandActionSlots(manifest: unknown, commandId: string): ActionSlotClass[] {
  const command = manifestRows(manifestContribution(manifest, 'commands')).find(({ id }) => id === commandId);
  return viewListenerActionSlots(command, actionSlotAuthorities(manifest));
}
