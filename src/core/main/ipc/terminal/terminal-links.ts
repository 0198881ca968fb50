import { stat } from 'node:fs/promises';
import { parse } from 'node:path';
import type { Page } from '#contracts/shared/shell/index.ts';
import {
  LOCAL_SCHEME,
  type ResolvedTerminalLink,
  type TerminalLinkCandidate,
  type TerminalLinkEffect,
} from '#contracts/shared/terminal/locations.ts';
import { pathOfFileUri } from '#core/shared/files/file-uri.ts';
import type { TerminalLocationBroker } from '../../terminal/locations/location-broker.ts';
import type { TerminalRemoteTextReader } from '../../terminal/locations/remote-text.ts';

export interface TerminalLinkPorts {
  readonly broker: TerminalLocationBroker;
  readonly remoteText: TerminalRemoteTextReader;
  /** Whether the window's editor may read that file. */
  readonly mayRead: (file: string) => boolean;
}

/** The file that a path printed in a terminal names. A local one is only found here; the editor reads it as any other. */
export async function resolveTerminalLink(
  { broker, remoteText, mayRead }: TerminalLinkPorts,
  page: Page,
  terminal: { readonly id: string; readonly pluginId: string | undefined },
  { location, path, line, column }: TerminalLinkCandidate,
  effect: TerminalLinkEffect,
): Promise<ResolvedTerminalLink | null> {
  // As Node and Deno write the places of modules.
  const isUri = /^file:/i.test(path);
  const system = location.scheme === LOCAL_SCHEME ? process.platform : 'linux';
  const named = isUri ? pathOfFileUri(path, system) : path;
  if (named === null) return null;
  const resolved = broker.resolvePath(location, page.id, terminal.id, named, 'link');
  if (!resolved.ok) return null;
  if (resolved.kind === 'provider') {
    return await remoteText.readRemoteText(page, resolved, terminal.pluginId, effect, line, column);
  }
  const file = resolved.canonicalPath;
  // Windows would offer the person's login to whichever machine such a path names, already on a hover.
  const leadsElsewhere =
    parse(file).root.startsWith('\\\\') && parse(file).root !== parse(resolved.ref.displayPath).root;
  if (leadsElsewhere || !mayRead(file) || !(await stat(file).catch(() => null))?.isFile()) return null;
  return {
    kind: 'local-file',
    path: file,
    ...(line !== undefined && { line }),
    ...(column !== undefined && { column }),
  };
}
