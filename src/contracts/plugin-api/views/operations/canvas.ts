/*
 * Decides whether one canvas command, a list of a name and its values, is well formed; it draws
 * nothing. The name is looked up in a table that gives the number of arguments, and the values are
 * then tested by type. A "set" command takes another path: its property is looked up in a second
 * table, whose kind selects a number test, a pattern or a list of words.
 */
import { ownRow } from '../../contracts/own.ts';
import { isNumber, isString } from '../../workers/argument-primitives/primitives.ts';

/**
 * No list has this length, so it cannot be mistaken for a real argument count.
 */
const ANY_NUMBER_OF = -1;
const MAX_VARIABLE_ARGUMENTS = 32;
const MAX_TEXT_LENGTH = 512;

/** The methods of a 2D context, with the number of arguments of each. */
export const PLUGIN_VIEW_CANVAS_COMMANDS: Readonly<Record<string, number>> = Object.freeze({
  save: 0,
  restore: 0,
  translate: 2,
  scale: 2,
  rotate: 1,
  transform: 6,
  setTransform: 6,
  resetTransform: 0,
  clearRect: 4,
  fillRect: 4,
  strokeRect: 4,
  beginPath: 0,
  closePath: 0,
  moveTo: 2,
  lineTo: 2,
  rect: 4,
  roundRect: 5,
  arc: 5,
  arcTo: 5,
  ellipse: 7,
  quadraticCurveTo: 4,
  bezierCurveTo: 6,
  fill: 0,
  stroke: 0,
  clip: 0,
  fillText: 3,
  strokeText: 3,
  setLineDash: ANY_NUMBER_OF,
});

/**
 * The keys double as property kinds: `lineCap` has the kind "cap", which leads to the words under
 * `cap`.
 */
export const CANVAS_ENUMS = Object.freeze({
  align: ['left', 'right', 'center', 'start', 'end'],
  baseline: ['top', 'hanging', 'middle', 'alphabetic', 'ideographic', 'bottom'],
  cap: ['butt', 'round', 'square'],
  join: ['bevel', 'round', 'miter'],
});

type PropertyKind = 'number' | 'colour' | 'font' | keyof typeof CANVAS_ENUMS;

/** What "set" may set. */
export const PLUGIN_VIEW_CANVAS_PROPERTIES: Readonly<Record<string, PropertyKind>> = Object.freeze({
  fillStyle: 'colour',
  strokeStyle: 'colour',
  lineWidth: 'number',
  lineDashOffset: 'number',
  miterLimit: 'number',
  globalAlpha: 'number',
  font: 'font',
  textAlign: 'align',
  textBaseline: 'baseline',
  lineCap: 'cap',
  lineJoin: 'join',
});

/**
 * Brackets may follow only the rgb and hsl names, so `url(x)` is refused.
 */
export const CANVAS_COLOUR_RE = /^(?:#[0-9a-f]{3,8}|[a-z]+|(?:rgba?|hsla?)\([\d\s.,%/+-]+\))$/i;
/**
 * Lets through sizes, quoted families and commas, as in `12px/1.5 "Some Font", serif`, but no
 * brackets, colons or semicolons.
 */
export const CANVAS_FONT_RE = /^[\w\s.,'"%/-]+$/;

export type PluginViewCanvasCommand = readonly [name: string, ...values: (string | number)[]];

export function isPluginViewCanvasCommand(command: unknown): command is PluginViewCanvasCommand {
  // The extra one is the name: 32 dash lengths make a list of 33 and pass, 33 make 34 and fail.
  if (!Array.isArray(command) || command.length > MAX_VARIABLE_ARGUMENTS + 1) return false;
  const [name, ...values]: unknown[] = command;
  if (name === 'set') return values.length === 2 && isSetting(values[0], values[1]);
  const count = ownRow(PLUGIN_VIEW_CANVAS_COMMANDS, name);
  // An unknown name has an undefined count, which equals neither the marker nor a length, so it is
  // refused here too.
  if (count !== ANY_NUMBER_OF && count !== values.length) return false;
  if (name !== 'fillText' && name !== 'strokeText') return values.every(isNumber);
  // Coordinates of a text need only be of type number, so NaN passes here, while `moveTo` refuses
  // it.
  return isString(values[0], MAX_TEXT_LENGTH) && typeof values[1] === 'number' && typeof values[2] === 'number';
}

function isSetting(property: unknown, setting: unknown): boolean {
  const kind = ownRow(PLUGIN_VIEW_CANVAS_PROPERTIES, property);
  if (kind === undefined) return false;
  if (kind === 'number') return isNumber(setting);
  if (kind === 'colour') return isString(setting, 64) && CANVAS_COLOUR_RE.test(setting);
  if (kind === 'font') return isString(setting, 128) && CANVAS_FONT_RE.test(setting);
  // The kinds left over are the keys of CANVAS_ENUMS, so the lookup always finds a list.
  return CANVAS_ENUMS[kind].some((word) => word === setting);
}
