/** Items of the status bar and the title bar, which the window shows whether or not their plugin runs. */
import type { LocalizedText } from '../../../shared/i18n/localized-text.ts';
import { isContributionId } from '../../contracts/identity.ts';
import { isLocalizedText, isNonBlankText } from '../../contracts/localized-text.ts';
import { unknownMember } from '../../views/closed.ts';
import { pluginIconIssue } from '../../views/icons.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { optional } from '../../workers/argument-primitives/shapes.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestContribution, manifestRows, type PluginManifestRecord } from '../manifest-reading.ts';
import { isDeclaredCommand, isRepeat, optionalListIssue, presentFields } from './rows.ts';

/** Both bars are one line that all plugins share. */
export const MAX_PLUGIN_STATUS_ITEMS = 8;
export const MAX_PLUGIN_TITLE_BAR_ITEMS = 4;
/** In code points. */
export const MAX_PLUGIN_TITLE_BAR_MONOGRAM = 2;

export const PLUGIN_TITLE_BAR_ALIGNMENTS = Object.freeze(['left', 'right'] as const);
export const PLUGIN_TITLE_BAR_SIZES = Object.freeze(['compact', 'action'] as const);
export const PLUGIN_TITLE_BAR_VARIANTS = Object.freeze(['default', 'accent'] as const);
/**
 * Serves twice: the admission refuses an item with any other member, and
 * `pluginDeclaredTitleBarItems` hands this list to `presentFields`. A new field has to be added
 * here and to `PluginTitleBarItem`.
 */
export const PLUGIN_TITLE_BAR_ITEM_FIELDS = Object.freeze([
  'id',
  'title',
  'text',
  'align',
  'size',
  'variant',
  'monogram',
  'icon',
  'command',
] as const);

export interface PluginStatusItem {
  readonly id: string;
  readonly text: LocalizedText;
  /** The tooltip. */
  readonly title?: LocalizedText;
  readonly command?: string;
}

export interface PluginTitleBarItem {
  readonly id: string;
  /** The tooltip and accessible name. */
  readonly title: LocalizedText;
  readonly text?: LocalizedText;
  /** Right unless it says otherwise. */
  readonly align?: (typeof PLUGIN_TITLE_BAR_ALIGNMENTS)[number];
  readonly size?: (typeof PLUGIN_TITLE_BAR_SIZES)[number];
  readonly variant?: (typeof PLUGIN_TITLE_BAR_VARIANTS)[number];
  /** Shown when there is no icon. */
  readonly monogram?: string;
  readonly icon?: string;
  readonly command?: string;
}

const isOptionalText = optional(isLocalizedText);
/**
 * Each row holds the item's field, the key of the issue to report and the values allowed.
 */
const TITLE_BAR_CHOICES = [
  ['align', 'titleBarAlign', PLUGIN_TITLE_BAR_ALIGNMENTS],
  ['size', 'titleBarSize', PLUGIN_TITLE_BAR_SIZES],
  ['variant', 'titleBarVariant', PLUGIN_TITLE_BAR_VARIANTS],
] as const;

/**
 * Reports one fault at a time. Unlike a title bar item, a status item isn't refused for members
 * that are unknown.
 */
export function pluginStatusBarContributionIssue(
  items: unknown,
  commandIds: ReadonlySet<string> = new Set(),
): PluginManifestIssue | null {
  const ids = new Set<string>();
  const max = MAX_PLUGIN_STATUS_ITEMS;
  const rule = { invalid: 'statusBarArray', tooLong: 'statusBarLimit', max, nonEmpty: true } as const;
  return optionalListIssue(items, rule, (item) => {
    // An item that is no record is read as an empty one, so it fails the id test below instead of
    // throwing here.
    const { id, text, title, command } = isRecord(item) ? item : {};
    // Comes first because each later issue names the item by its id.
    if (!isContributionId(id)) return manifestIssue('statusBarId');
    if (isRepeat(ids, id)) return manifestIssue('statusBarDuplicate', { id });
    if (!isLocalizedText(text)) return manifestIssue('statusBarText', { id });
    if (!isOptionalText(title)) return manifestIssue('statusBarTitle', { id });
    if (command === undefined || isDeclaredCommand(command, commandIds)) return null;
    return manifestIssue('statusBarUnknownCommand', { id, command });
  });
}

export function pluginTitleBarContributionIssue(
  items: unknown,
  commandIds: ReadonlySet<string> = new Set(),
): PluginManifestIssue | null {
  // Shared by all items of this call, which is how a repeated id is found.
  const ids = new Set<string>();
  const max = MAX_PLUGIN_TITLE_BAR_ITEMS;
  const rule = { invalid: 'titleBarArray', tooLong: 'titleBarLimit', max, nonEmpty: true } as const;
  return optionalListIssue(items, rule, (item) => {
    if (!isRecord(item) || !isContributionId(item['id'])) return manifestIssue('titleBarId');
    const { id, title, text, command } = item;
    // Looks for unknown members before it tests the known ones, so a misspelt "titel" is reported
    // by that name and not as a missing title.
    const field = unknownMember(item, PLUGIN_TITLE_BAR_ITEM_FIELDS);
    if (field !== undefined) return manifestIssue('titleBarField', { id, field });
    if (isRepeat(ids, id)) return manifestIssue('titleBarDuplicate', { id });
    if (!isLocalizedText(title)) return manifestIssue('titleBarTitle', { id });
    if (!isOptionalText(text)) return manifestIssue('titleBarText', { id });
    const issue = titleBarLookIssue(item);
    // A fault in the look goes before one in the command. When the look is fine, `issue` is null,
    // and that is what an item with no command or a declared one returns.
    if (issue || command === undefined || isDeclaredCommand(command, commandIds)) return issue;
    return manifestIssue('titleBarUnknownCommand', { id, command });
  });
}

function titleBarLookIssue(item: PluginManifestRecord): PluginManifestIssue | null {
  const { id, monogram, icon } = item;
  for (const [field, key, known] of TITLE_BAR_CHOICES) {
    // An absent field passes. With size "large", the issue is `titleBarSize` and its `known` reads
    // "compact, action".
    if (item[field] === undefined || known.some((choice) => choice === item[field])) continue;
    return manifestIssue(key, { id, known: known.join(', ') });
  }
  const max = MAX_PLUGIN_TITLE_BAR_MONOGRAM;
  // `Array.from` splits by code points, where `length` counts UTF-16 units: a rocket emoji and "A"
  // make 2 and pass, though their `length` is 3.
  if (monogram !== undefined && (!isNonBlankText(monogram) || Array.from(monogram).length > max)) {
    return manifestIssue('titleBarMonogram', { id, max });
  }
  if (icon === undefined) return null;
  // Whether it is text at all is settled first; what the text says is left to `pluginIconIssue`.
  return isNonBlankText(icon) ? pluginIconIssue(icon) : manifestIssue('titleBarIcon', { id });
}

/**
 * Leaves out items that are invalid and keeps the rest, so one bad item doesn't empty the bar. Of
 * each item only these four fields are asked for.
 */
export function pluginDeclaredStatusItems(manifest: unknown): PluginStatusItem[] {
  return itemsValidAlone(manifest, 'statusBar', pluginStatusBarContributionIssue).map((item) =>
    presentFields<PluginStatusItem>(item, ['id', 'text', 'title', 'command']),
  );
}

/**
 * Uses the same test as the admission, so a rule added there also decides which items are shown.
 */
export function pluginDeclaredTitleBarItems(manifest: unknown): PluginTitleBarItem[] {
  return itemsValidAlone(manifest, 'titleBar', pluginTitleBarContributionIssue).map((item) =>
    presentFields<PluginTitleBarItem>(item, PLUGIN_TITLE_BAR_ITEM_FIELDS),
  );
}

/** Counts, repeats and whether a command is declared were the admission's to check. */
function itemsValidAlone(
  manifest: unknown,
  kind: string,
  test: (items: unknown, commandIds: ReadonlySet<string>) => PluginManifestIssue | null,
): PluginManifestRecord[] {
  // Each item is tested in a list of its own, so neither the limit nor another item's id can count
  // against it: two items with the same id both stay.
  return manifestRows(manifestContribution(manifest, kind)).filter((item) => {
    const { command } = item;
    // The item's own command is given as the set of declared ones, which lets it pass the test for
    // undeclared commands.
    return test([item], new Set(typeof command === 'string' ? [command] : [])) === null;
  });
}
