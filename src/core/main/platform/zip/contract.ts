export interface ArchiveLimits {
  readonly maxCompressedBytes: number;
  readonly maxEntries: number;
  /** For all files of the archive together. */
  readonly maxUncompressedBytes: number;
}

/**
 * The texts of all refusals; the thrown error's message is one of them. `headerMismatch` gets
 * "archive" for a fault of the archive as a whole.
 */
export interface ArchiveTexts {
  readonly tooLarge: () => string;
  readonly tooManyEntries: () => string;
  readonly changed: () => string;
  readonly unsafePath: (name: string) => string;
  readonly pathCollision: (name: string) => string;
  readonly encryptedEntry: (name: string) => string;
  readonly linkEntry: (name: string) => string;
  readonly headerMismatch: (name: string) => string;
  readonly overlappingEntry: (name: string) => string;
}

/** Offsets in the archive: of the first byte, and of the one after the last. */
export interface ByteRange {
  readonly start: number;
  readonly end: number;
}

/** One entry as the archive's own records describe it. */
export interface LayoutEntry {
  readonly name: string;
  readonly directory: boolean;
  readonly size: number;
  readonly compressedSize: number;
  readonly crc: number;
  /** 0 for stored data, otherwise deflated. */
  readonly method: number;
  readonly dataStart: number;
  /** The whole local record: header, data and what follows them. */
  readonly range: ByteRange;
}

/** The bytes of each file by its relative path, in the archive's order. */
export type ExtractedFiles = ReadonlyMap<string, Uint8Array>;
