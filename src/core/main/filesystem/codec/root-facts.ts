/** A plugin's text on its way to and from the disk, where tokens stand for the paths of its roots. */
import { setImmediate as nextTurn } from 'node:timers/promises';

import {
  expandPluginRootFacts,
  foldPluginRootFacts,
  pluginRootFactToken,
  type PluginRootSpellings,
} from '#contracts/plugin-api/resources/root-facts.ts';
import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';

import { fileError, tooLargeError } from '../file-errors.ts';
import { type ReadControl, checkControl } from '../reads/read-control.ts';

/** Eight patterns run over one piece in about a millisecond. */
const PIECE_LENGTH = 256 * 1024;

/** Fails with "root_fact_unknown" for a token that no root is bound to. */
export function expandedText(text: string, spellings: PluginRootSpellings, control: ReadControl): Promise<string> {
  return transformed(text, spellings, control, (piece, length) => {
    // Counted first: a text of tokens alone can grow hundreds of times.
    let expandedLength = piece.length;
    for (const [name, spelling] of spellings) {
      const token = pluginRootFactToken(name);
      expandedLength += (piece.split(token).length - 1) * (spelling.length - token.length);
    }
    if (length + expandedLength > MAX_TEXT_FILE_BYTES) throw tooLargeError(MAX_TEXT_FILE_BYTES);
    return expandPluginRootFacts(piece, spellings);
  });
}

export function foldedText(
  text: string,
  spellings: PluginRootSpellings,
  control: ReadControl,
  platform: NodeJS.Platform = process.platform,
): Promise<string> {
  return transformed(text, spellings, control, (piece, length) => {
    const folded = foldPluginRootFacts(piece, spellings, { caseInsensitive: platform === 'win32' });
    if (length + folded.length <= MAX_TEXT_FILE_BYTES) return folded;
    throw fileError('EFBIG', 'File text projection exceeds the supported size');
  });
}

/** In pieces that end with a line, which no token crosses, with other work in between. */
async function transformed(
  text: string,
  spellings: PluginRootSpellings,
  control: ReadControl,
  transform: (piece: string, lengthSoFar: number) => string,
): Promise<string> {
  if (spellings.values().some((spelling) => spelling.includes('\n'))) return transform(text, 0);
  let result = '';
  for (let from = 0; from < text.length;) {
    if (from > 0) await nextTurn();
    checkControl(control);
    const to = text.indexOf('\n', from + PIECE_LENGTH) + 1 || text.length;
    result += transform(text.slice(from, to), result.length);
    from = to;
  }
  return result;
}
