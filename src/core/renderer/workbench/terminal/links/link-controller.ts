/*
 * Registers a link provider on the terminal that turns matched paths into candidates for the host
 * to resolve. A match first needs the command that printed it; then the host is probed for whether
 * the target exists, and asked again when the link is opened. The resolved target goes to the
 * opener for local or for remote files. The registration also marks the controller as attached,
 * and an answer that comes after disposal opens nothing.
 */
import type { IBufferRange, IDisposable, Terminal } from '@xterm/xterm';
import type {
  ResolvedTerminalLink,
  TerminalLinkCandidate,
  TerminalLinkEffect,
  TerminalLinkParserId,
  TerminalLocationRef,
} from '#contracts/shared/terminal/locations.ts';
import type { TerminalWindow } from '../contract.ts';
import { type PathLinkPorts, TerminalPathLinks } from './path-links.ts';
import type { PathMatch } from './path-matches.ts';

export interface LinkControllerPorts
  extends Pick<TerminalWindow, 'openFile' | 'openRemoteFile'>, Pick<PathLinkPorts, 'gestures'> {
  /** The command that printed these lines, counted from 1. */
  readonly contextForRange: (
    startLine: number,
    endLine: number,
  ) => Pick<TerminalLinkCandidate, 'blockId' | 'location'> | undefined;
  /**
   * A match that this denies gets no link.
   */
  readonly containsMatch: (blockId: number, match: PathMatch) => boolean;
  /** Asks the host; null without a process. */
  readonly resolveLink: (
    candidate: TerminalLinkCandidate,
    effect: TerminalLinkEffect,
  ) => Promise<ResolvedTerminalLink | null>;
  readonly reportOpen?: (parserId: TerminalLinkParserId, kind: ResolvedTerminalLink['kind']) => void;
}

/** Makes printed paths links. The host resolves each against the folder of the command that printed it. */
export class TerminalLinkController {
  readonly #term: Terminal;
  readonly #ports: LinkControllerPorts;
  #registration: IDisposable | undefined;

  constructor(term: Terminal, ports: LinkControllerPorts) {
    this.#term = term;
    this.#ports = ports;
  }

  /** A terminal without a location has no links. */
  attach({ location }: { readonly location: TerminalLocationRef | undefined }): void {
    const { openFile, openRemoteFile, gestures } = this.#ports;
    // Comes first, so attaching again never leaves two providers, and attaching without a location
    // removes the old one.
    this.dispose();
    if (!location || (!openFile && !openRemoteFile)) return;
    this.#registration = this.#term.registerLinkProvider(
      new TerminalPathLinks(this.#term, {
        resolve: (match, range) => this.#candidate(match, range),
        // A probe for whether there is a target at all; the effect tells the host that nothing is
        // being opened.
        exists: async (candidate) => (await this.#ask(candidate, 'probe')) !== null,
        open: (candidate) => void this.#open(candidate),
        gestures,
      }),
    );
  }

  dispose(): void {
    this.#registration?.dispose();
    this.#registration = undefined;
  }

  /**
   * Builds what the host is asked about: the command's block and location, the parsed target, and
   * the cells it covers.
   */
  #candidate(match: PathMatch, { start, end }: IBufferRange): TerminalLinkCandidate | undefined {
    const context = this.#ports.contextForRange(start.y, end.y);
    if (!context || !this.#ports.containsMatch(context.blockId, match)) return undefined;
    // The text and start of the match are left out; the range in the buffer says where it stands.
    const { text: _text, start: _start, ...target } = match;
    const sourceRange = { startLine: start.y, startCell: start.x, endLine: end.y, endCell: end.x };
    return { ...context, ...target, sourceRange };
  }

  #ask(candidate: TerminalLinkCandidate, effect: TerminalLinkEffect): Promise<ResolvedTerminalLink | null> {
    // A failed request counts as no target, so neither probing nor opening rejects.
    return this.#ports.resolveLink(candidate, effect).catch(() => null);
  }

  async #open(candidate: TerminalLinkCandidate): Promise<void> {
    const { openFile, openRemoteFile, reportOpen } = this.#ports;
    const resolved = await this.#ask(candidate, 'open');
    // The controller may have been disposed while the host was answering.
    if (!resolved || !this.#registration) return;
    reportOpen?.(candidate.parserId, resolved.kind);
    // Lines are counted from 1 here and from 0 by the openers: 3 becomes 2, and 0 stays 0 instead
    // of turning negative.
    const line = resolved.line === undefined ? undefined : Math.max(0, resolved.line - 1);
    // A column of 5 becomes 4; a missing column or 0 is passed on as it is.
    if (resolved.kind === 'local-file') openFile?.(resolved.path, line, resolved.column && resolved.column - 1);
    else openRemoteFile?.(resolved, line);
  }
}
