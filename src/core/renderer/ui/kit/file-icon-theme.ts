/*
 * Finds an icon for a file name and gives its image as a data address that needs no request.
 * `fileIconName` looks in two tables, whole names first and then extensions, and falls back to the
 * plain file icon. `fileIconUrl` takes the name found, draws the icon in the shade for a dark or
 * light ground, and remembers the address. A new icon needs an entry in `ICONS` before the tables
 * can refer to it.
 */
import * as lucide from 'lucide-static';

export type IconThemeKind = 'dark' | 'light';

/**
 * Each colour has a lighter shade for the dark ground and a darker one for the light ground.
 */
const COLORS = {
  blue: { dark: '#56a8f5', light: '#1d6fc4' },
  soft: { dark: '#7ca6f7', light: '#3c6fd0' },
  cyan: { dark: '#62b8ad', light: '#0f7a7f' },
  green: { dark: '#5fad65', light: '#2a7a36' },
  yellow: { dark: '#d9a343', light: '#9a6500' },
  orange: { dark: '#d3a06b', light: '#9c5a22' },
  red: { dark: '#d3806b', light: '#b5452c' },
  purple: { dark: '#c77dbb', light: '#8a3a9e' },
  grey: { dark: '#a9adb5', light: '#6b7079' },
} as const;

/** Either a drawing or the letters by which a language is known. */
interface FileIcon {
  readonly color: keyof typeof COLORS;
  /**
   * When present, this is drawn and `letters` isn't looked at, so an entry needs just one of the
   * two.
   */
  readonly markup?: string;
  readonly letters?: string;
}

/**
 * `satisfies` checks each entry against `FileIcon` without widening the type, so the keys remain
 * literal and `FileIconName` is exactly their union. A misspelt icon in the tables below is
 * therefore a type error.
 */
const ICONS = {
  archive: { color: 'orange', markup: lucide.FileArchive },
  audio: { color: 'purple', markup: lucide.FileMusic },
  c: { color: 'blue', letters: 'C' },
  config: { color: 'grey', markup: lucide.Settings2 },
  cpp: { color: 'blue', letters: 'C+' },
  csharp: { color: 'green', letters: 'C#' },
  css: { color: 'soft', markup: lucide.Hash },
  data: { color: 'yellow', markup: lucide.Braces },
  database: { color: 'cyan', markup: lucide.Database },
  docker: { color: 'blue', markup: lucide.Container },
  file: { color: 'grey', markup: lucide.File },
  font: { color: 'grey', markup: lucide.Type },
  git: { color: 'red', markup: lucide.GitBranch },
  go: { color: 'cyan', letters: 'GO' },
  header: { color: 'purple', letters: 'H' },
  html: { color: 'red', markup: lucide.CodeXml },
  image: { color: 'green', markup: lucide.Image },
  java: { color: 'orange', letters: 'JV' },
  javascript: { color: 'yellow', letters: 'JS' },
  key: { color: 'grey', markup: lucide.KeyRound },
  kotlin: { color: 'purple', letters: 'KT' },
  license: { color: 'grey', markup: lucide.Scale },
  lock: { color: 'grey', markup: lucide.Lock },
  lua: { color: 'soft', letters: 'LU' },
  package: { color: 'orange', markup: lucide.Package },
  pdf: { color: 'red', markup: lucide.FileText },
  php: { color: 'soft', letters: 'PH' },
  python: { color: 'yellow', letters: 'PY' },
  ruby: { color: 'red', letters: 'RB' },
  rust: { color: 'orange', letters: 'RS' },
  shell: { color: 'green', markup: lucide.SquareTerminal },
  swift: { color: 'red', letters: 'SW' },
  table: { color: 'green', markup: lucide.Table },
  test: { color: 'green', markup: lucide.FlaskConical },
  text: { color: 'soft', markup: lucide.FileText },
  typescript: { color: 'blue', letters: 'TS' },
  video: { color: 'purple', markup: lucide.FilePlay },
} as const satisfies Readonly<Record<string, FileIcon>>;

export type FileIconName = keyof typeof ICONS;

export const DEFAULT_FILE_ICON: FileIconName = 'file';

/** Exact file names, in lower case. */
const NAMES = table({
  config: ['.editorconfig', '.npmrc', '.nvmrc', 'makefile', 'cmakelists.txt', 'jenkinsfile'],
  docker: ['dockerfile', '.dockerignore', 'docker-compose.yml', 'docker-compose.yaml', 'compose.yaml', 'compose.yml'],
  git: ['.gitignore', '.gitattributes', '.gitmodules', '.gitkeep', '.mailmap'],
  key: ['.env'],
  license: ['license', 'license.md', 'license.txt', 'licence', 'copying', 'notice'],
  lock: ['package-lock.json', 'yarn.lock', 'pnpm-lock.yaml', 'cargo.lock', 'poetry.lock', 'uv.lock', 'go.sum'],
  package: [
    'package.json',
    'cargo.toml',
    'go.mod',
    'pyproject.toml',
    'pom.xml',
    'build.gradle',
    'gemfile',
    'composer.json',
  ],
});

/** Extensions, in lower case. One with dots of its own is tried first. */
const EXTENSIONS = table({
  archive: ['zip', 'gz', 'tgz', 'tar', 'bz2', 'xz', 'zst', '7z', 'rar', 'jar'],
  audio: ['mp3', 'ogg', 'wav', 'flac', 'm4a'],
  c: ['c'],
  config: ['yaml', 'yml', 'toml', 'ini', 'cfg', 'conf', 'properties', 'editorconfig'],
  cpp: ['cpp', 'cc', 'cxx', 'c++'],
  csharp: ['cs'],
  css: ['css', 'scss', 'sass', 'less'],
  data: ['json', 'jsonc', 'json5', 'jsonl'],
  database: ['sql', 'db', 'sqlite', 'sqlite3'],
  docker: ['dockerfile'],
  font: ['ttf', 'otf', 'woff', 'woff2'],
  go: ['go'],
  header: ['h', 'hpp', 'hh', 'hxx'],
  html: ['html', 'htm', 'xhtml', 'xml', 'xsl', 'vue', 'svelte', 'astro'],
  image: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'bmp', 'ico', 'svg'],
  java: ['java'],
  javascript: ['js', 'mjs', 'cjs', 'jsx'],
  key: ['env', 'env.local', 'pem', 'key', 'crt', 'pub'],
  kotlin: ['kt', 'kts'],
  lock: ['lock'],
  lua: ['lua'],
  pdf: ['pdf'],
  php: ['php'],
  python: ['py', 'pyi', 'pyw', 'ipynb'],
  ruby: ['rb', 'erb'],
  rust: ['rs'],
  shell: ['sh', 'bash', 'zsh', 'fish', 'ps1', 'bat', 'cmd'],
  swift: ['swift'],
  table: ['csv', 'tsv', 'xlsx', 'ods'],
  test: ['test.ts', 'test.tsx', 'test.js', 'test.jsx', 'test.mjs', 'spec.ts', 'spec.tsx', 'spec.js', 'spec.jsx'],
  text: ['md', 'markdown', 'mdx', 'txt', 'rst', 'adoc', 'log'],
  typescript: ['ts', 'tsx', 'mts', 'cts', 'd.ts'],
  video: ['mp4', 'webm', 'mov', 'mkv'],
});

/** An exact name counts before any extension, and a longer extension before a shorter one. */
export function fileIconName(fileName: string): FileIconName {
  // Both tables hold lower case only, so `Dockerfile` and `README.MD` are found as well.
  const name = fileName.toLowerCase();
  // Comes first so that `package.json` gets the package icon and not the one for `json`.
  const byName = NAMES.get(name);
  if (byName) return byName;
  // Goes from the first dot to the last, which tries the longest extension first. `app.test.ts` is
  // found as `test.ts` before `ts` has its turn; `a.tar.gz` misses with `tar.gz` and is found as
  // `gz`. For `.env.local` the dot at index 0 counts too, giving `env.local`. A name without a dot
  // skips the loop.
  for (let dot = name.indexOf('.'); dot >= 0; dot = name.indexOf('.', dot + 1)) {
    const byExtension = EXTENSIONS.get(name.slice(dot + 1));
    if (byExtension) return byExtension;
  }
  return DEFAULT_FILE_ICON;
}

/**
 * Filled on demand, and bounded: it holds at most one address for each pair of icon and kind.
 */
const addresses = new Map<string, string>();

/** The address of an icon's image, in the colours for a dark or a light ground. */
export function fileIconUrl(name: FileIconName, kind: IconThemeKind): string {
  // Neither part contains a space, so two different pairs can't share a key.
  const key = `${name} ${kind}`;
  let address = addresses.get(key);
  if (!address) {
    // The encoding is needed: the `#` of a colour would otherwise begin the address's fragment and
    // cut the drawing off.
    address = `data:image/svg+xml,${encodeURIComponent(drawing(ICONS[name], kind))}`;
    addresses.set(key, address);
  }
  return address;
}

function drawing(icon: FileIcon, kind: IconThemeKind): string {
  const color = COLORS[icon.color][kind];
  // A string pattern replaces only the first match, so a drawing must name `currentColor` once,
  // where its shapes inherit it. Runs of white space become single spaces, which shortens the
  // address.
  if (icon.markup) return icon.markup.replace('currentColor', color).replace(/\s+/g, ' ').trim();
  // The view is 24 wide with the text centred at 12: two letters reach from 1 to 23, a single one
  // from 6.5 to 17.5. `textLength` fits the glyphs to this width, whichever of the fonts is there.
  const width = icon.letters?.length === 1 ? 11 : 22;
  // The letters go into the markup unescaped. That holds for signs such as `+` and `#`, but `<` or
  // `&` would break the SVG.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24"><text x="12" y="17.5" fill="${color}" font-family="Inter,Segoe UI,Helvetica,Arial,sans-serif" font-size="15" font-weight="700" text-anchor="middle" textLength="${width}" lengthAdjust="spacingAndGlyphs">${icon.letters}</text></svg>`;
}

/**
 * Turns the lists around, from icon to keys into key to icon, so that a lookup is a single `get`.
 * If a key is listed twice, the later icon wins.
 */
function table(names: { readonly [Name in FileIconName]?: readonly string[] }): ReadonlyMap<string, FileIconName> {
  // `Object.entries` types the keys as plain strings; the cast restores the names that the
  // parameter's type has already checked.
  const entries = Object.entries(names) as [FileIconName, readonly string[]][];
  return new Map(entries.flatMap(([icon, keys]) => keys.map((key): [string, FileIconName] => [key, icon])));
}
