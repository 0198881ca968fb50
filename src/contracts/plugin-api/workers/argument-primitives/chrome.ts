/** What a running plugin shows in the window's own frame: menus, title bar items and the code viewer. */
import { ACTION_SLOT_CLASSES, isActionSlotClass } from '../../contracts/action-slots.ts';
import {
  PLUGIN_TITLE_BAR_ALIGNMENTS,
  PLUGIN_TITLE_BAR_SIZES,
  PLUGIN_TITLE_BAR_VARIANTS,
} from '../../packages/contributions/bar-items.ts';
import { resolvePluginIcon } from '../../views/icons.ts';
import { PLUGIN_WORKER_EDITOR_LIMITS, PLUGIN_WORKER_MENU_LIMITS } from '../limits.ts';
import { isBoolean, isIdentifier, isLocalizedTextValue, isNumber, isPath } from './primitives.ts';
import { argumentList, distinct, either, having, listOf, oneOf, optional, shape, text, type Tested } from './shapes.ts';

const MAX_ICON_LENGTH = 16_384;
const MAX_MONOGRAM_LENGTH = 8;
const flag = optional(isBoolean);

/** What a click may spend. Whether the plugin may hold each class is judged where the gesture begins. */
export const isDeclaredActionSlots = optional(distinct(listOf(isActionSlotClass, 0, ACTION_SLOT_CLASSES.length)));

/** The text of a bar item, which may be none. */
export const isBarText = either(oneOf(''), isLocalizedTextValue);

const isMenuItem = shape({ id: isIdentifier, label: isLocalizedTextValue, disabled: flag });

export const isMenuItems = having(
  listOf(either(oneOf('sep'), isMenuItem), 1, PLUGIN_WORKER_MENU_LIMITS.items),
  (entries) => {
    const ids = entries.flatMap((entry) => (entry === 'sep' ? [] : [entry.id]));
    return ids.length > 0 && new Set(ids).size === ids.length;
  },
);

const CHANGEABLE_FIELDS = {
  align: optional(oneOf(...PLUGIN_TITLE_BAR_ALIGNMENTS)),
  order: optional(isNumber),
  title: optional(isLocalizedTextValue),
  text: optional(isBarText),
  icon: optional(having(text(0, MAX_ICON_LENGTH), (icon) => resolvePluginIcon(icon) !== null)),
  monogram: optional(text(0, MAX_MONOGRAM_LENGTH)),
  size: optional(oneOf(...PLUGIN_TITLE_BAR_SIZES)),
  variant: optional(oneOf(...PLUGIN_TITLE_BAR_VARIANTS)),
  visible: flag,
  disabled: flag,
  busy: flag,
};
const FIELDS = { ...CHANGEABLE_FIELDS, actionSlots: isDeclaredActionSlots };

export const isTitleBarItem = shape({ id: isIdentifier, ...FIELDS });
export type TitleBarItem = Tested<typeof isTitleBarItem>;

/** No patch has `actionSlots`: a plugin can't widen what a click pays for between one click and the next. */
export const isTitleBarUpdateArgs = argumentList(isIdentifier, shape(CHANGEABLE_FIELDS));

export const isCodeViewerArgs = argumentList(
  shape({
    title: isLocalizedTextValue,
    content: text(0, PLUGIN_WORKER_EDITOR_LIMITS.viewerLength),
    /** Chooses the language. */
    fileName: optional(isPath),
  }),
);
