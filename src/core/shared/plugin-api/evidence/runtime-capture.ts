import {
  IDE_RUNTIME_LIMITS,
  MAX_REDACTION_KIND_LENGTH,
  MAX_REDACTION_KINDS,
} from '#contracts/plugin-api/evidence/limits.ts';
import {
  isIdeRuntimeKind,
  isIdeRuntimeOrigin,
  type IdeRuntimeData,
  type IdeRuntimeKind,
  type IdeRuntimeOrigin,
  type IdeRuntimeSource,
} from '#contracts/plugin-api/evidence/runtime-source.ts';
import { isSensitiveFieldName } from '#contracts/shared/boundary/scrub.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { redact } from '../../terminal/redaction.ts';
import { wholeCharacters } from '../../text/whole-characters.ts';

/** The members of a source beside its origin and data, with the longest list of redaction kinds. */
const ENVELOPE_BYTES = 256 + MAX_REDACTION_KINDS * (MAX_REDACTION_KIND_LENGTH + 3);
const NAMED_SECRET = 'named-secret';

const jsonBytes = (value: unknown) => utf8Length(JSON.stringify(value));

/** One copy of a tree. A step answers nothing for what it leaves out. */
class BoundedCopy {
  truncated = false;
  redactions = 0;
  readonly kinds = new Set<string>();
  readonly #ancestors = new Set<object>();
  #items: number = IDE_RUNTIME_LIMITS.items;
  #bytes: number;

  constructor(bytes: number) {
    this.#bytes = bytes;
  }

  of(value: unknown, depth: number): IdeRuntimeData | undefined {
    this.#items -= 1;
    if (this.#items < 0) return this.#cut();
    if (typeof value === 'string') return this.#text(value);
    if (typeof value === 'boolean' || value === null) return this.#leaf(value);
    if (typeof value === 'number') return this.#leaf(Number.isFinite(value) ? value : null);
    if (!Array.isArray(value) && !isPlainRecord(value)) return this.#leaf(this.#cut() ?? null);
    if (depth >= IDE_RUNTIME_LIMITS.depth || this.#ancestors.has(value)) return this.#leaf(this.#cut() ?? null);
    if (!this.#spend('[],'.length)) return this.#cut();
    this.#ancestors.add(value);
    const copy = Array.isArray(value) ? this.#list(value, depth + 1) : this.#record(value, depth + 1);
    this.#ancestors.delete(value);
    return copy;
  }

  #list(list: readonly unknown[], depth: number): IdeRuntimeData[] {
    const copy: IdeRuntimeData[] = [];
    for (const element of list) {
      const kept = copy.length < IDE_RUNTIME_LIMITS.arrayItems ? this.of(element ?? null, depth) : this.#cut();
      if (kept === undefined) break;
      copy.push(kept);
    }
    return copy;
  }

  #record(record: Readonly<Record<string, unknown>>, depth: number): IdeRuntimeData {
    // A debugger's variable has its name beside its value, not as its key.
    const namesSecret = typeof record['name'] === 'string' && isSensitiveFieldName(record['name']);
    const members: [string, IdeRuntimeData][] = [];
    for (const [name, member] of Object.entries(record)) {
      if (member === undefined) continue;
      const key = members.length < IDE_RUNTIME_LIMITS.objectItems ? this.#text(name) : this.#cut();
      if (key === undefined) break;
      const isSecret = isSensitiveFieldName(name) || (namesSecret && name === 'value');
      const kept = this.of(isSecret && typeof member === 'string' && member !== '' ? this.#hidden() : member, depth);
      if (kept === undefined) break;
      members.push([key, kept]);
    }
    return Object.fromEntries(members);
  }

  #hidden(): string {
    this.redactions += 1;
    this.kinds.add(NAMED_SECRET);
    return `[redacted:${NAMED_SECRET}]`;
  }

  /** Redacted whole and cut afterwards: half a secret no longer looks like one. */
  #text(whole: string): string | undefined {
    const { text, count, kinds } = redact(whole, { typed: true });
    this.redactions += count;
    for (const kind of kinds) this.kinds.add(kind);
    let length = Math.min(text.length, IDE_RUNTIME_LIMITS.stringCharacters);
    do {
      const kept = wholeCharacters(text.slice(0, length), text.length);
      if (kept.length < text.length) this.#cut();
      if (this.#spend(jsonBytes(kept) + 1)) return kept;
      length = Math.floor(length / 2);
    } while (length > 0);
    return this.#cut();
  }

  #leaf(value: boolean | number | null): IdeRuntimeData | undefined {
    return this.#spend(jsonBytes(value) + 1) ? value : this.#cut();
  }

  #spend(bytes: number): boolean {
    if (bytes > this.#bytes) return false;
    this.#bytes -= bytes;
    return true;
  }

  #cut(): undefined {
    this.truncated = true;
  }
}

/**
 * A bounded copy of the evidence without the secrets that it seems to hold; null when kind, origin and data form no
 * source. What comes first in the data is kept, so put the long parts last. Each text is redacted by itself: redact
 * a long one before cutting it into pieces.
 */
export function captureIdeRuntimeSource(
  kind: IdeRuntimeKind,
  origin: IdeRuntimeOrigin,
  content: unknown,
): IdeRuntimeSource | null {
  if (!isIdeRuntimeKind(kind) || !isIdeRuntimeOrigin(origin) || content === undefined) return null;
  const copy = new BoundedCopy(IDE_RUNTIME_LIMITS.sourceBytes - ENVELOPE_BYTES - jsonBytes(origin));
  const data = copy.of(content, 0) ?? null;
  return {
    schemaVersion: 1,
    kind,
    origin: { ...origin, documents: origin.documents.map((document) => ({ ...document })) },
    data,
    bytes: jsonBytes(data),
    truncated: copy.truncated,
    redactions: { count: copy.redactions, kinds: [...copy.kinds].slice(0, MAX_REDACTION_KINDS) },
  };
}
