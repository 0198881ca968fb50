/*
 * Turns icon names into SVG elements. `icon` looks a name up in the catalogue, has `drawIcon`
 * parse its markup the first time, keeps that drawing in a map for the whole module and hands out
 * deep clones of it. `drawIcon` also takes markup from elsewhere, but keeps nothing. The type
 * check on the catalogue makes a plugin icon id without a drawing a compile error.
 */
import * as lucide from 'lucide-static';
import type { PluginIconId } from '#contracts/plugin-api/views/icons.ts';

/** The view icon catalogue: what buttons, tabs and panels may show, by meaning. Each is SVG markup. */
export const VIEW_ICONS = {
  account: lucide.CircleUserRound,
  add: lucide.Plus,
  archive: lucide.Archive,
  attach: lucide.Paperclip,
  back: lucide.ArrowLeft,
  bell: lucide.Bell,
  blocks: lucide.Blocks,
  book: lucide.BookOpen,
  bookmark: lucide.Bookmark,
  branch: lucide.GitBranch,
  bug: lucide.Bug,
  'bug-play': lucide.BugPlay,
  camera: lucide.Camera,
  chart: lucide.ChartColumn,
  chat: lucide.MessageSquare,
  check: lucide.Check,
  'chevron-down': lucide.ChevronDown,
  'chevron-left': lucide.ChevronLeft,
  'chevron-right': lucide.ChevronRight,
  'chevron-up': lucide.ChevronUp,
  clear: lucide.Eraser,
  clock: lucide.Clock,
  close: lucide.X,
  cloud: lucide.Cloud,
  code: lucide.Code,
  'collapse-all': lucide.ChevronsDownUp,
  commit: lucide.GitCommitHorizontal,
  compare: lucide.GitCompare,
  console: lucide.SquareTerminal,
  copy: lucide.Copy,
  database: lucide.Database,
  diff: lucide.Diff,
  down: lucide.ArrowDown,
  download: lucide.Download,
  edit: lucide.Pencil,
  error: lucide.CircleX,
  'expand-all': lucide.ChevronsUpDown,
  external: lucide.ExternalLink,
  file: lucide.File,
  'file-add': lucide.FilePlus,
  files: lucide.Files,
  filter: lucide.ListFilter,
  flask: lucide.FlaskConical,
  folder: lucide.Folder,
  'folder-add': lucide.FolderPlus,
  'folder-open': lucide.FolderOpen,
  forward: lucide.ArrowRight,
  globe: lucide.Globe,
  go: lucide.ArrowRight,
  help: lucide.CircleQuestionMark,
  history: lucide.History,
  home: lucide.House,
  image: lucide.Image,
  info: lucide.Info,
  key: lucide.KeyRound,
  keyboard: lucide.Keyboard,
  layers: lucide.Layers,
  lightbulb: lucide.Lightbulb,
  link: lucide.Link,
  list: lucide.List,
  lock: lucide.Lock,
  mail: lucide.Mail,
  menu: lucide.Menu,
  merge: lucide.GitMerge,
  minus: lucide.Minus,
  more: lucide.Ellipsis,
  outline: lucide.ListTree,
  package: lucide.Package,
  palette: lucide.Palette,
  panel: lucide.PanelBottom,
  pause: lucide.Pause,
  pin: lucide.Pin,
  play: lucide.Play,
  plug: lucide.Plug,
  'pull-request': lucide.GitPullRequest,
  redo: lucide.Redo2,
  refresh: lucide.RefreshCw,
  replace: lucide.Replace,
  restart: lucide.RotateCcw,
  save: lucide.Save,
  search: lucide.Search,
  send: lucide.Send,
  server: lucide.Server,
  settings: lucide.Settings,
  shield: lucide.Shield,
  sliders: lucide.SlidersHorizontal,
  sparkle: lucide.Sparkle,
  sparkles: lucide.Sparkles,
  split: lucide.Columns2,
  'split-down': lucide.Rows2,
  star: lucide.Star,
  'step-into': lucide.ArrowDownToDot,
  'step-out': lucide.ArrowUpFromDot,
  'step-over': lucide.RedoDot,
  stop: lucide.Square,
  'symbol-class': lucide.Box,
  'symbol-constant': lucide.Diamond,
  'symbol-field': lucide.Tag,
  'symbol-function': lucide.SquareFunction,
  'symbol-module': lucide.Braces,
  'symbol-type': lucide.Shapes,
  'symbol-variable': lucide.Variable,
  table: lucide.Table,
  tag: lucide.Tag,
  target: lucide.Crosshair,
  'text-search': lucide.TextSearch,
  trash: lucide.Trash2,
  undo: lucide.Undo2,
  up: lucide.ArrowUp,
  upload: lucide.Upload,
  warning: lucide.TriangleAlert,
  wrap: lucide.WrapText,
  wrench: lucide.Wrench,
  zap: lucide.Zap,
} as const satisfies Readonly<Record<PluginIconId, string>>;

/**
 * Derived from the catalogue's keys, so a name that type checks has markup.
 */
export type IconName = keyof typeof VIEW_ICONS;

/**
 * Parsed drawings by name, filled on first use and never emptied. They must stay unchanged and out
 * of the page, since later clones are made from them.
 */
const drawn = new Map<IconName, SVGElement>();

/**
 * Narrows any string to a catalogue name, which makes it fit for `icon`. The spelling must match
 * exactly: 'bug-play' passes, 'bugPlay' does not.
 */
export function isIconName(name: string): name is IconName {
  // Own keys only: with `in`, an inherited name such as 'constructor' would pass, and `icon` would
  // hand a function to `drawIcon` as markup.
  return Object.hasOwn(VIEW_ICONS, name);
}

/** A new icon in the text's colour, 16 px unless its surroundings say otherwise. It says nothing to a screen reader. */
export function icon(name: IconName): SVGElement {
  let original = drawn.get(name);
  if (!original) {
    original = drawIcon(VIEW_ICONS[name]);
    drawn.set(name, original);
  }
  // A node has one place in the document, so handing out the original twice would move it away
  // from its first place.
  return original.cloneNode(true) as SVGElement;
}

/** For a picture of the workbench's own that the catalogue lacks. Parsing is slow: keep the answer and clone it. */
export function drawIcon(markup: string): SVGElement {
  // In XML the blanks between tags would become text nodes, so '<g> <path/> </g>' is parsed as
  // '<g><path/></g>'. Malformed markup throws nothing here: the parser answers with an error
  // document.
  const drawing = new DOMParser().parseFromString(
    markup.replace(/>\s+</g, '><').trim(),
    'image/svg+xml',
  ).documentElement;
  drawing.setAttribute('class', 'icon');
  drawing.setAttribute('aria-hidden', 'true');
  // Without a size of its own the drawing follows the style sheet; its viewBox stays, so it still
  // scales.
  for (const name of ['width', 'height']) drawing.removeAttribute(name);
  // The drawing belongs to the parser's document; this makes a deep copy that the page owns.
  return document.importNode(drawing, true) as unknown as SVGElement;
}
