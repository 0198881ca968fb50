import { event, oneWay, request } from './channel.ts';
import { bytes, oneOf, optional, record, text, wholeNumber } from './checks.ts';
import { filePath } from './file-arguments.ts';

/** UTF-16 units of one write. The window cuts longer input, never inside a surrogate pair. */
export const MAX_PTY_WRITE_CHARS = 65_536;

/** UTF-16 units of one data event: what an emulator parses well within a frame. */
export const PTY_FLUSH_MAX_CHARS = 32_768;

/**
 * Output that is sent to a window ahead of its acknowledgements: enough to keep the way to it full, and so little that
 * the echo of a key press soon gets through.
 */
export const PTY_HIGH_WATER_CHARS = 131_072;

/** With so much output waiting to be sent, the program is held back. */
export const PTY_LOW_WATER_CHARS = 32_768;

/** A window that acknowledged nothing for so long has lost count; its terminal must not hang for that. */
export const PTY_ACK_TIMEOUT_MS = 10_000;

/** UTF-16 units that one message may acknowledge. */
export const MAX_PTY_ACK_CHARS = 1_048_576;

/** Far more than any screen shows, and what every pseudo-terminal can still count. */
export const MAX_PTY_CELLS = 10_000;

/** How much of a terminal's commands is remembered: for good, while its window lives, or nothing. */
export type TerminalHistoryMode = 'persist' | 'session' | 'off';

export interface PtyCreateOptions {
  /** Where the shell starts; without it in the window's folder, or at home when it has none. */
  readonly cwd?: string;
  readonly cols: number;
  readonly rows: number;
  /** A terminal profile of the settings; without it the default profile. */
  readonly profileId?: string;
  /** What the window wants at most. The settings may allow less. */
  readonly historyMode?: TerminalHistoryMode;
  /** A launch that the host has prepared: the window knows its one-use token, not its command. */
  readonly launch?: { readonly runToken: string };
}

/** What the emulator must know of the Windows pseudo-terminal behind it. */
export interface WindowsPty {
  readonly backend: 'conpty';
  readonly buildNumber: number;
}

export interface CreatedPty {
  readonly id: string;
  /** The program runs without a terminal of its own, since the system gave none. */
  readonly fallback: boolean;
  /** The name of the program, without its folder. */
  readonly shell: string;
  readonly shellIntegration: boolean;
  readonly windowsPty?: WindowsPty;
  readonly historyMode: TerminalHistoryMode;
}

export interface PtyData {
  readonly id: string;
  readonly data: string;
}

export interface PtyExit {
  readonly id: string;
  /** -1 when the program could not be brought to an end, or its code is not known. */
  readonly exitCode: number;
}

const sessionId = text({ min: 1, max: 64 });
const cells = wholeNumber({ min: 1, max: MAX_PTY_CELLS });
const windowBound = { binding: 'window' } as const;

/**
 * The window's terminals. One life of a terminal, in this order:
 *
 * 1. `ptyCreate` answers once its program runs.
 * 2. `ptyAttach` lets its events flow. Before that none is sent, the end of the program included, so
 *    subscribe first and nothing is ever missed or has to be kept.
 * 3. Every unit of `onPtyData` is acknowledged with `ptyAck` as soon as the emulator has parsed it, or
 *    as it is thrown away. Without that the program is held back.
 * 4. `onPtyExit` is the last event, after all output. It comes for `ptyKill` too.
 *
 * Calls for a terminal that has ended, or is not this window's, do nothing. A terminal never outlives
 * the document that created it.
 */
export const terminalChannels = {
  ptyCreate: request<(options: PtyCreateOptions) => CreatedPty>(
    'pty:create',
    [
      record({
        cwd: optional(filePath),
        cols: cells,
        rows: cells,
        profileId: optional(text({ min: 1, max: 100 })),
        historyMode: optional(oneOf('persist', 'session', 'off')),
        launch: optional(record({ runToken: text({ min: 1, max: 64 }) })),
      }),
    ],
    windowBound,
  ),
  ptyAttach: oneWay<(id: string) => void>('pty:attach', [sessionId], windowBound),
  /** Input in the order written. It reaches the program in small pieces, about 100 KB in a second. */
  ptyWrite: oneWay<(id: string, data: string) => void>(
    'pty:write',
    [sessionId, text({ max: MAX_PTY_WRITE_CHARS })],
    windowBound,
  ),
  /** Input that is no text: the mouse reports of older programs. */
  ptyWriteBytes: oneWay<(id: string, data: Uint8Array) => void>(
    'pty:write-bytes',
    [sessionId, bytes(MAX_PTY_WRITE_CHARS)],
    windowBound,
  ),
  ptyResize: oneWay<(id: string, cols: number, rows: number) => void>(
    'pty:resize',
    [sessionId, cells, cells],
    windowBound,
  ),
  ptyAck: oneWay<(id: string, chars: number) => void>(
    'pty:ack',
    [sessionId, wholeNumber({ min: 1, max: MAX_PTY_ACK_CHARS })],
    windowBound,
  ),
  /** Whether something runs in the terminal besides its shell. True where the system can't tell. */
  ptyIsBusy: request<(id: string) => boolean>('pty:is-busy', [sessionId], windowBound),
  /** Ends the program and all it started. Its further output is dropped. */
  ptyKill: oneWay<(id: string) => void>('pty:kill', [sessionId], windowBound),
  onPtyData: event<PtyData>('pty:data'),
  onPtyExit: event<PtyExit>('pty:exit'),
  /** Input could not be written whole. The terminal takes no more, so that nothing joins the broken line. */
  onPtyInputFailed: event<{ readonly id: string }>('pty:input-failed'),
};
