import type { ArchiveLimits, ArchiveTexts } from '../../../platform/zip/contract.ts';
import { inspectArchive, type InspectedArchive } from '../../../platform/zip/inspect-archive.ts';

export type InspectJar = (file: string, limits: ArchiveLimits) => Promise<InspectedArchive>;

/** A jar is read whole, and may carry all of its libraries; only two entries are unpacked. */
const JAR_LIMITS: ArchiveLimits = {
  maxCompressedBytes: 256 * 1024 * 1024,
  maxEntries: 65_534,
  maxUncompressedBytes: 2 * 1024 * 1024 * 1024,
};
const MAX_CLASS_BYTES = 1024 * 1024;
const MANIFEST_LIMITS = { bytes: 64 * 1024, lineChars: 1024, attributes: 128, classNameChars: 512 };
const CLASS_MAGIC = 0xcafebabe;
const CLASS_NAME = /^[A-Za-z_$][\w$]*(?:\.[A-Za-z_$][\w$]*)*$/;

/** Nobody is told why a jar is refused. */
const refusal = (): string => 'The jar is not in order';
const JAR_TEXTS: ArchiveTexts = {
  tooLarge: refusal,
  tooManyEntries: refusal,
  changed: refusal,
  unsafePath: refusal,
  pathCollision: refusal,
  encryptedEntry: refusal,
  linkEntry: refusal,
  headerMismatch: refusal,
  overlappingEntry: refusal,
};

export function inspectJar(file: string, limits: ArchiveLimits): Promise<InspectedArchive> {
  return inspectArchive(file, limits, JAR_TEXTS);
}

/** Whether the jar names a main class, and holds it. */
export async function runnableJar(file: string, inspect: InspectJar | undefined): Promise<boolean> {
  if (!inspect) return false;
  try {
    const jar = await inspect(file, JAR_LIMITS);
    const manifest = await jar.read('META-INF/MANIFEST.MF', MANIFEST_LIMITS.bytes);
    const mainClass = manifest && manifestMainClass(new TextDecoder('utf-8', { fatal: true }).decode(manifest));
    const compiled = mainClass ? await jar.read(`${mainClass.replaceAll('.', '/')}.class`, MAX_CLASS_BYTES) : null;
    return compiled !== null && compiled.length >= 8 && Buffer.from(compiled).readUInt32BE() === CLASS_MAGIC;
  } catch {
    return false;
  }
}

/** The attributes of the main section, each on one line again. */
function mainAttributes(text: string): string[] | null {
  if (/\0|\r(?!\n)/.test(text)) return null;
  const unified = text.replaceAll('\r\n', '\n');
  const end = unified.indexOf('\n\n');
  if (end === -1) return null;
  const attributes: string[] = [];
  for (const line of unified.slice(0, end).split('\n')) {
    if (line.length > MANIFEST_LIMITS.lineChars || attributes.length > MANIFEST_LIMITS.attributes) return null;
    if (!line.startsWith(' ')) attributes.push(line);
    else if (attributes.length > 0) attributes[attributes.length - 1] += line.slice(1);
    else return null;
  }
  return attributes;
}

/** Null also for a manifest that Java might read otherwise than we do. */
export function manifestMainClass(text: string): string | null {
  const attributes = mainAttributes(text);
  if (!attributes?.every((attribute) => /^[\w-]+: /.test(attribute))) return null;
  const [name, ...more] = attributes.flatMap((attribute) => /^main-class: (.*)$/is.exec(attribute)?.[1] ?? []);
  if (name === undefined || more.length > 0) return null;
  return name.length <= MANIFEST_LIMITS.classNameChars && CLASS_NAME.test(name) ? name : null;
}
