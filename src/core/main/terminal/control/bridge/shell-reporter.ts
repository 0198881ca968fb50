import { MAX_COMMAND_CHARS, MAX_INPUT_CHARS, MAX_LOCATION_CHARS } from '../limits.ts';
import type { ControlPayloads } from '../protocol.ts';
import type { ControlClient } from './control-client.ts';
import type { ShellRequest } from './shell-fifos.ts';

type Decision = Omit<ControlPayloads['history.decision'], 'commandId'>;

const INTERRUPTED = 130;

const DEBUG_TRAP = /^TRAPDEBUG |\bDEBUG$/m;
/** A line that is about to set one. */
const SETS_DEBUG_TRAP =
  /(?:^|[;&|{(\n])\s*(?:(?:builtin\s+)?trap\s(?!\s*-\s)[^\n]*\sDEBUG\b|(?:function\s+)?TRAPDEBUG\b)/;

const isComment = (line: string): boolean => line.split('\n').every((row) => /^\s*(?:#|$)/.test(row));

/**
 * Turns what a shell's hooks tell into events in the order that the host demands. A hook may not run at all, after
 * Ctrl+C or under the person's own: so whatever is missing before an event is told first.
 */
export class ShellReporter {
  readonly #client: ControlClient;
  readonly #history = new BashHistory();
  #runningId: string | undefined;
  #runsComment = false;
  #isAtPrompt = false;
  #folder: string | undefined;

  constructor(client: ControlClient) {
    this.#client = client;
  }

  /** At a prompt the shell can't make room for another program. */
  get isAtPrompt(): boolean {
    return this.#isAtPrompt;
  }

  async report(request: ShellRequest): Promise<void> {
    const { verb, status, fields } = request;
    const newest = fields.get('H');
    const line = newest === undefined ? fields.get('C') : this.#history.entered(newest);
    const traps = fields.get('T');
    // Hooks that can't be hidden from the trap have to be gone before its first call.
    const isTrapped =
      traps !== undefined && (DEBUG_TRAP.test(traps) || (verb === 'command' && SETS_DEBUG_TRAP.test(line ?? '')));
    if (verb === 'locked' || isTrapped) {
      // The shell gets no answer, and so learns that it is alone.
      await this.#client.leave('shell_settings');
    } else if (verb === 'prompt') {
      await this.#prompt(request);
    } else if (verb === 'command') {
      await this.#start(request, line);
    } else if (this.#runningId !== undefined) {
      await this.#finish(status);
    } else if (
      line !== undefined &&
      line.trim() !== '' &&
      (isComment(line) || (status !== 0 && status !== INTERRUPTED))
    ) {
      // A comment, or a line that the shell could not read: no hook told of its start.
      await this.#start(request, line);
      await this.#finish(status);
    }
  }

  async #prompt({ status, fields }: ShellRequest): Promise<void> {
    await this.#finish(status);
    const folder = fields.get('D');
    if (folder !== this.#folder && folder?.startsWith('/') && folder.length <= MAX_LOCATION_CHARS) {
      this.#folder = folder;
      await this.#client.send('location.changed', { scheme: 'file', authority: '', path: folder });
    }
    await this.#client.send('prompt.started', {});
    await this.#client.send('prompt.ready', {});
    this.#isAtPrompt = true;
  }

  async #start(request: ShellRequest, line: string | undefined): Promise<void> {
    if (!this.#isAtPrompt) await this.#prompt(request);
    const { newest } = this.#history;
    if (line === undefined && newest !== undefined && newest.length <= MAX_INPUT_CHARS) {
      await this.#client.send('input.snapshot', { value: newest, cursor: request.fields.has('O') ? newest.length : 0 });
    }
    const commandId = await this.#client.openCommand();
    // A part of a line must never be run again as if it were the whole.
    const command = line !== undefined && line.length <= MAX_COMMAND_CHARS ? line.replace(/\n+$/, '') : '';
    await this.#client.send('command.accepted', { commandId, command });
    await this.#client.send('history.decision', { commandId, ...decide(line, request.fields.get('X')) });
    await this.#client.send('command.started', { commandId });
    this.#isAtPrompt = false;
    this.#runningId = commandId;
    this.#runsComment = command !== '' && isComment(command) && !request.fields.has('N');
  }

  async #finish(status: number): Promise<void> {
    const commandId = this.#runningId;
    if (commandId === undefined) return;
    this.#runningId = undefined;
    await this.#client.untilOutputFlows();
    // After a comment the status is still that of the command before.
    const code = this.#runsComment ? 0 : status;
    await this.#client.send('command.finished', { commandId, exit: { kind: 'code', code } });
  }
}

function decide(line: string | undefined, wish = ''): Decision {
  if (line === undefined) return { decision: 'skip', reason: 'history-ignored' };
  if (/^[ \t]/.test(line)) return { decision: 'private', reason: 'leading-space' };
  if (wish === 'private') return { decision: 'private', reason: 'private-mode' };
  if (wish === 'ignored') return { decision: 'skip', reason: 'history-ignored' };
  if (line.length > MAX_COMMAND_CHARS) return { decision: 'skip', reason: 'too-long' };
  return { decision: 'persist', reason: 'default' };
}

/** bash tells a line only through its history, and after a line that it left out there the newest is an older one. */
class BashHistory {
  #newest: { readonly number: string; readonly line: string | undefined } | undefined;

  get newest(): string | undefined {
    return this.#newest?.line;
  }

  /** The line of the newest entry, if that has been entered since the last look. */
  entered(listing: string): string | undefined {
    const [, number = '', edited, text] = /^\s*(\d+)([ *]) ([^]*?)\n?$/.exec(listing) ?? [];
    const before = this.#newest;
    // A star marks an entry that the person has changed while browsing.
    const line = edited === '*' ? undefined : text;
    this.#newest = { number, line };
    if (before === undefined) return undefined;
    // The number stays when an older copy of the line was erased for it.
    return number !== before.number || (before.line !== undefined && line !== before.line) ? line : undefined;
  }
}
