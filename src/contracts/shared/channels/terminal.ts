import type { TerminalControlMessage } from '../terminal/control-messages.ts';
import {
  type RemoteTerminalLocation,
  remoteTerminalLocation,
  type ResolvedTerminalLink,
  type TerminalLinkCandidate,
  terminalLinkCandidate,
  type TerminalLinkEffect,
  type TerminalLocationRef,
} from '../terminal/locations.ts';
import type { TerminalRun } from '../terminal/runs.ts';
import { event, oneWay, request } from './channel.ts';
import { bytes, either, list, oneOf, optional, record, recordOf, text, textLike, wholeNumber } from './checks.ts';
import { filePath } from './file-arguments.ts';
import { type PluginPrincipal, pluginPrincipal } from './principal.ts';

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

/** A launch that the host has prepared: the window knows its one-use token, not its command. */
export interface PreparedPtyLaunch {
  readonly runToken: string;
}

/** A program that a plugin names itself. Refused without a principal. */
export interface PluginPtyLaunch {
  readonly command: string;
  readonly args: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
}

/** Names one of a plugin's secrets. */
export interface TerminalSecretRef {
  readonly key: string;
  readonly scope?: 'project' | 'machine';
}

export interface PtyCreateOptions {
  /** Where the shell starts; without it in the window's folder, or at home when it has none. */
  readonly cwd?: string;
  readonly cols: number;
  readonly rows: number;
  /** A terminal profile of the settings; without it the default profile. */
  readonly profileId?: string;
  /** What the window wants at most. The settings may allow less. */
  readonly historyMode?: TerminalHistoryMode;
  /** What runs in place of the person's shell. */
  readonly launch?: PreparedPtyLaunch | PluginPtyLaunch;
  /** The plugin whose terminal it is. Every later call for that terminal names the same. */
  readonly principal?: PluginPrincipal;
  /** Where a plugin's terminal works, under a scheme that this plugin has declared. */
  readonly remote?: RemoteTerminalLocation;
  /** Variables that the host fills with secrets of the plugin. */
  readonly envSecrets?: Readonly<Record<string, TerminalSecretRef>>;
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
  /** There when control messages will come: the shell reports its commands, or the host tells why it does not. */
  readonly controlGeneration?: string;
  /** The folder in which the program starts. */
  readonly controlLocation?: TerminalLocationRef;
}

export interface PtyData {
  readonly id: string;
  readonly data: string;
}

export interface PtyExit {
  readonly id: string;
  /** -1 when the program could not be brought to an end, or its code is not known. */
  readonly exitCode: number;
  /** The shell's command that this end has cut short. */
  readonly journal?: TerminalRun;
}

/** The host wants a terminal for a need of its own. */
export interface HostTerminalLaunchNotice {
  readonly runToken: string;
  readonly title: string;
}

const sessionId = text({ min: 1, max: 64 });
const cells = wholeNumber({ min: 1, max: MAX_PTY_CELLS });
const principal = optional(pluginPrincipal);
const variables = { maxKeys: 1024, maxKeyLength: 256 };
/** Linux takes no longer argument or variable. */
const word = textLike(/^[^\0]*$/, 'a text without NUL', 131_072);
const launch = either(
  record({
    command: textLike(/^[^\0]+$/, 'a command', 4096),
    args: list(word, 4096),
    env: optional(recordOf(word, variables)),
  }),
  record({ runToken: text({ min: 1, max: 128 }) }),
);
const secretRef = record({ key: text({ min: 1, max: 1024 }), scope: optional(oneOf('project', 'machine')) });
const windowBound = { binding: 'window' } as const;

/**
 * The window's terminals. One life of a terminal, in this order:
 *
 * 1. `ptyCreate` answers once its program runs.
 * 2. `ptyAttach` lets output, control messages and the end flow, in one order. Before that none is sent, the end of the program included, so
 *    subscribe first and nothing is ever missed or has to be kept.
 * 3. Every unit of `onPtyData` is acknowledged with `ptyAck` as soon as the emulator has parsed it, or
 *    as it is thrown away. Without that the program is held back.
 * 4. `onPtyExit` is the last event, after all output. It comes for `ptyKill` too.
 *
 * Calls for a terminal that has ended, or is not this window's under the same plugin or none, do
 * nothing. A terminal never outlives the document that created it.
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
        launch: optional(launch),
        principal,
        remote: optional(remoteTerminalLocation),
        envSecrets: optional(recordOf(secretRef, variables)),
      }),
    ],
    windowBound,
  ),
  ptyAttach: oneWay<(id: string, principal?: PluginPrincipal) => void>(
    'pty:attach',
    [sessionId, principal],
    windowBound,
  ),
  /** Input in the order written. It reaches the program in small pieces, about 100 KB in a second. */
  ptyWrite: oneWay<(id: string, data: string, principal?: PluginPrincipal) => void>(
    'pty:write',
    [sessionId, text({ max: MAX_PTY_WRITE_CHARS }), principal],
    windowBound,
  ),
  /** Input that is no text: the mouse reports of older programs. */
  ptyWriteBytes: oneWay<(id: string, data: Uint8Array, principal?: PluginPrincipal) => void>(
    'pty:write-bytes',
    [sessionId, bytes(MAX_PTY_WRITE_CHARS), principal],
    windowBound,
  ),
  ptyResize: oneWay<(id: string, cols: number, rows: number, principal?: PluginPrincipal) => void>(
    'pty:resize',
    [sessionId, cells, cells, principal],
    windowBound,
  ),
  ptyAck: oneWay<(id: string, chars: number, principal?: PluginPrincipal) => void>(
    'pty:ack',
    [sessionId, wholeNumber({ min: 1, max: MAX_PTY_ACK_CHARS }), principal],
    windowBound,
  ),
  /** Whether something runs in the terminal besides its shell. True where the system can't tell. */
  ptyIsBusy: request<(id: string, principal?: PluginPrincipal) => boolean>(
    'pty:is-busy',
    [sessionId, principal],
    windowBound,
  ),
  /** Ends the program and all it started. Its further output is dropped. */
  ptyKill: oneWay<(id: string, principal?: PluginPrincipal) => void>('pty:kill', [sessionId, principal], windowBound),
  /** The file that a printed path names, or null. */
  ptyResolveLink: request<
    (
      id: string,
      candidate: TerminalLinkCandidate,
      effect: TerminalLinkEffect,
      principal?: PluginPrincipal,
    ) => ResolvedTerminalLink | null
  >('pty:resolve-link', [sessionId, terminalLinkCandidate, oneOf('probe', 'open'), principal]),
  onHostTerminalLaunch: event<HostTerminalLaunchNotice>('pty:host-launch'),
  onPtyControl: event<TerminalControlMessage>('pty:control'),
  onPtyData: event<PtyData>('pty:data'),
  onPtyExit: event<PtyExit>('pty:exit'),
  /** Input could not be written whole. The terminal takes no more, so that nothing joins the broken line. */
  onPtyInputFailed: event<{ readonly id: string }>('pty:input-failed'),
};
