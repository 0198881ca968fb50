/** The stored pins: for each installation and binding, the program that the person picked. */
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';
import { SharedJournal } from '../../filesystem/durable/shared-journal.ts';
import { TOOL_RELINKS_PER_INSTALLATION } from './limits.ts';

/**
 * The number after `@` must agree with the schema version given to the journal and with the
 * pattern in `storedVersion`.
 */
const FORMAT = 'plugin-tool-relinks@1';
/**
 * One list drives the type, the check of stored pins and the comparison of files. Adding a member
 * makes pins stored without it invalid, and with them the whole document.
 */
export const STAMP_MEMBERS = ['dev', 'ino', 'size', 'mtimeMs'] as const;

export type FileStamp = Readonly<Record<(typeof STAMP_MEMBERS)[number], number>>;

/**
 * `realPath` is the path with links resolved, and `digest` is `sha256:` with 64 lowercase hex
 * digits.
 */
export interface ToolPin {
  readonly binding: string;
  readonly realPath: string;
  readonly digest: string;
  readonly version: string;
  readonly stamp: FileStamp;
  readonly boundAt: string;
}

export type ToolPins = Readonly<Record<string, ToolPin>>;

export interface ToolRelinksDocument {
  readonly format: string;
  readonly installations: Readonly<Record<string, ToolPins>>;
}

/**
 * Takes one entry of a pin table. The key must repeat the pin's own `binding`, so a pin filed
 * under another name is rejected.
 */
function isPin([binding, pin]: [string, unknown]): boolean {
  if (!isRecord(pin) || pin['binding'] !== binding) return false;
  const { realPath, version, boundAt, digest, stamp } = pin;
  return (
    [realPath, version, boundAt].every((member) => typeof member === 'string') &&
    typeof digest === 'string' &&
    /^sha256:[0-9a-f]{64}$/.test(digest) &&
    isRecord(stamp) &&
    STAMP_MEMBERS.every((member) => Number.isFinite(stamp[member]))
  );
}

function arePins(pins: unknown): boolean {
  return (
    isRecord(pins) && Object.keys(pins).length <= TOOL_RELINKS_PER_INSTALLATION && Object.entries(pins).every(isPin)
  );
}

/**
 * One invalid pin makes the whole document null, so damaged pins aren't silently dropped. Text
 * that isn't JSON throws instead.
 */
function parse(text: string): ToolRelinksDocument | null {
  const document: unknown = JSON.parse(text);
  if (!isRecord(document) || document['format'] !== FORMAT) return null;
  const { installations } = document;
  return isRecord(installations) && Object.values(installations).every(arePins)
    ? (document as unknown as ToolRelinksDocument)
    : null;
}

/**
 * Reads the number even from a format that `parse` rejects: `plugin-tool-relinks@2` gives 2, while
 * a foreign format gives null.
 */
function storedVersion(text: string): number | null {
  const document: unknown = JSON.parse(text);
  const format = isRecord(document) && document['format'];
  const version = typeof format === 'string' ? /^plugin-tool-relinks@(\d+)$/.exec(format)?.[1] : undefined;
  return version === undefined ? null : Number(version);
}

export function createToolPinJournal(file: string): SharedJournal<ToolRelinksDocument> {
  return new SharedJournal<ToolRelinksDocument>({
    file,
    mode: 0o600,
    maxBytes: MAX_TEXT_FILE_BYTES,
    empty: { format: FORMAT, installations: {} },
    schema: { version: 1, parse, storedVersion },
  });
}
