/**
 * A folder's contents as one text, since a folder may hold a hundred thousand files: the names of its folders, an empty
 * name, the names of its files. No system allows "/" within a name.
 */
const SEPARATOR = '/';

export interface ListedEntry {
  readonly name: string;
  readonly type: 'directory' | 'file';
}

/** The text for some entries, in pieces of about the given length. */
export function* writeDirectoryListing(
  folders: Iterable<string>,
  files: Iterable<string>,
  pieceLength: number,
): Generator<string, void, void> {
  let piece = '';
  for (const names of [folders, [''], files]) {
    for (const name of names) {
      piece += name + SEPARATOR;
      if (piece.length < pieceLength) continue;
      yield piece;
      piece = '';
    }
  }
  yield piece;
}

export function* readDirectoryListing(text: string): Generator<ListedEntry, void, void> {
  let type: ListedEntry['type'] = 'directory';
  for (let start = 0, end = 0; start < text.length; start = end + 1) {
    end = text.indexOf(SEPARATOR, start);
    if (end === start) type = 'file';
    else yield { name: text.slice(start, end), type };
  }
}
