/*
 * Turns the marks of a pane's shell into command blocks and spreads each change among the parts
 * around the emulator. Marks come through the shell session to the block tracker, and its change
 * then goes to the process's state machine, the output journal, the block chrome, the history, the
 * hints, the badges and the search for servers. Nothing is tracked before a process is watched,
 * because marks and buffer changes are dropped while there is no tracker. Output arrives
 * separately, once the emulator has taken it. The history mode is worked out anew at each use, so
 * a changed setting counts at once.
 */
import type { Terminal } from '@xterm/xterm';
import type { CreatedPty, TerminalHistoryMode } from '#contracts/shared/channels/terminal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TerminalConsumerPolicy } from '#contracts/shared/terminal/control-messages.ts';
import { BlockChrome } from '../blocks/block-chrome.ts';
import { OutputJournal } from '../blocks/output-journal.ts';
import { type BlockChange, type TerminalBlock, TerminalBlocks } from '../blocks/terminal-blocks.ts';
import type { TerminalMenuItem, TerminalWindow } from '../contract.ts';
import { TerminalLinkController } from '../links/link-controller.ts';
import type { TerminalMark } from '../marks.ts';
import type { TerminalProcessController } from '../process/process-controller.ts';
import { type ControlMode, ShellSessionController } from '../process/shell-session.ts';
import { terminalLinks } from './links.ts';
import { PaneHints } from './pane-hints.ts';
import { SessionBadges } from './session-badges.ts';
import { ShellInput } from './shell-input.ts';

export interface PaneCommandPorts {
  readonly term: Terminal;
  readonly window: TerminalWindow;
  readonly pane: HTMLElement;
  readonly stage: HTMLElement;
  readonly box: HTMLElement;
  /** Another one after a restart. */
  readonly process: () => TerminalProcessController;
}

/**
 * Sets the policy of a command whose mark brings none: under 'session' it becomes 'session-only',
 * which keeps the command out of the stored history even if the setting is 'persist' by the time
 * it finishes.
 */
const POLICY_BY_MODE: Readonly<Record<TerminalHistoryMode, TerminalConsumerPolicy>> = {
  persist: 'persist',
  session: 'session-only',
  off: 'display-only',
};

/** All that a pane makes of its shell's commands: their marks, output, history, hints and links. */
export class PaneCommands {
  readonly badges = new SessionBadges();
  readonly outputJournal = new OutputJournal();
  readonly input: ShellInput;
  readonly hints: PaneHints;
  /**
   * Field initialisers run before the constructor's body, so the ports are not there yet. The
   * callbacks read them only when they are called.
   */
  readonly shellSession = new ShellSessionController({
    controlMode: (mode) => this.#controlChanged(mode),
    applyTerminalMark: (mark) => this.#applyTerminalMark(mark),
    journal: (run) => this.outputJournal.accept(run),
  });
  readonly #ports: PaneCommandPorts;
  readonly #chrome: BlockChrome;
  readonly #linkController: TerminalLinkController;
  #blocks: TerminalBlocks | undefined;
  #created: CreatedPty | undefined;
  #commandGuideFrame: number | undefined;
  /** Under which name the output is searched for servers now. */
  #offerSource: string | undefined;

  constructor(ports: PaneCommandPorts) {
    this.#ports = ports;
    const { term, window, pane, stage, box, process } = ports;
    const { host, settings, history, assistance, openFile, openRemoteFile } = window;
    const input = (this.input = new ShellInput(term, process));
    this.#chrome = new BlockChrome(term, {
      copy: (text) => this.#copy(text),
      // Output that the journal had to cut is copied with a line in front that says so.
      copyOutput: ({ id }) => {
        const { text, isCut } = this.outputJournal.outputOf(id);
        this.#copy(isCut ? `${t('terminal.outputTruncated')}\n${text}` : text);
      },
      // What stands for a secret is not the secret.
      canRerun: ({ command, commandRedactions }) => !commandRedactions && input.canApplyProposal(command),
      // Enter goes along only if the shell's line is empty; behind typed text the command is
      // merely inserted.
      rerun(command) {
        input.run(command);
        term.focus();
      },
      menu: (items, x, y) => window.showMenu(x, y, items),
    });
    this.#linkController = new TerminalLinkController(term, {
      openFile,
      openRemoteFile,
      reportOpen: (parserId, kind) => host.analyticsTrack('terminal_link_opened', { parserId, kind }),
      gestures: (open) => terminalLinks(box, host.platform === 'darwin', open),
      resolveLink: (candidate, effect) => process().resolveLink(candidate, effect),
      contextForRange: (startLine, endLine) => {
        const block = this.#chrome.blockAt(startLine - 1, endLine - 1)?.block;
        return block?.location && { blockId: block.id, location: block.location };
      },
      // Cut output cannot prove that a match is absent, so there every match counts as contained.
      containsMatch: (blockId, match) => {
        const { text, isCut } = this.outputJournal.outputOf(blockId);
        return isCut || text.includes(match.text);
      },
    });
    this.hints = new PaneHints({
      term,
      pane,
      stage,
      input,
      assistance,
      settings,
      trusted: () => process().machine.snapshot().protocol.phase === 'active',
      outputText: (blockId) => this.outputJournal.outputOf(blockId).text,
      platform: () => host.platform,
      reportDiagnosis: (adapterId, hintKey, hasProposal) =>
        host.analyticsTrack('terminal_diagnosis', { adapterId, hintKey, hasProposal }),
      shell: () => this.#created?.shell ?? '',
      cwd: () => this.#cwd,
      knownCommands: (cwd) => history?.().known(cwd) ?? [],
    });
    // Back in the normal buffer, the keys so far belonged to the full-screen program. If they were
    // kept, the next prompt would count as having text on its line.
    term.buffer.onBufferChange(({ type }) => {
      if (type === 'normal') input.forgetKeys();
      if (this.#blocks) this.#applyChange(this.#blocks.setAlternateScreen(type === 'alternate'));
    });
    term.onScroll(() => this.#scheduleCommandGuide());
  }

  /** Begins to follow a process that the host has created. */
  watchShell(created: CreatedPty, cwd = ''): void {
    const { shellIntegration, controlLocation: location } = created;
    // Block ids go on from the earlier process's tracker, so after a restart a new block does not
    // take the id of an old one in the journal.
    this.#blocks = new TerminalBlocks(shellIntegration, location?.displayPath ?? cwd, location, this.#blocks?.nextId);
    this.#created = created;
    // With shell integration each command is searched for servers by itself, from its start to its
    // end. Without it there are no commands to tell apart, so the whole process is one source.
    this.#offerServersOf(shellIntegration ? undefined : created.id);
    this.input.forgetKeys();
    // Comes after the new tracker is set, since a mark that arrived before would be dropped or
    // reach the tracker of the previous process.
    this.shellSession.attach(created);
    this.badges.showAuthority(location?.displayAuthority ?? '');
    this.#linkController.attach({ location: this.shellSession.location });
    this.applySettings();
    // Asking starts its load, so that it is there for the first failure.
    if (shellIntegration && this.#effectiveHistoryMode !== 'off') this.#ports.window.history?.();
  }

  /** The emulator has taken this output. */
  rendered(data: string): void {
    this.outputJournal.observe(data);
    if (this.#offerSource) this.#ports.window.serverOffers?.output(this.#offerSource, data);
  }

  /** No more marks will come. A command that still runs ends with this code. */
  end(exitCode: number | null): void {
    // Ending the last block can leave it waiting in the hints for a next prompt. That is why the
    // hints are withdrawn last: no prompt follows.
    if (this.#blocks) this.#applyChange(this.#blocks.end(exitCode, Date.now()));
    this.#offerServersOf(undefined);
    this.hints.withdraw();
  }

  menuItems(): TerminalMenuItem[] {
    const { term, window, process } = this.#ports;
    const { history, pickCommand, settings } = window;
    if (!history || !pickCommand) return [];
    // The prompt may be gone by the time a command is picked. The insertion checks for that itself
    // and then does nothing. Focus returns to the terminal even when nothing was picked.
    const pick = async (): Promise<void> => {
      const command = await pickCommand(this.#cwd);
      if (command !== undefined) this.input.insert(command);
      term.focus();
    };
    const isReady = process().machine.snapshot().inputOwner === 'shell' && settings().terminalHistoryMode !== 'off';
    return [{ label: t('terminal.history'), action: () => void pick(), disabled: !isReady }];
  }

  applySettings(): void {
    this.badges.showHistoryMode(this.#created?.shellIntegration ? this.#effectiveHistoryMode : undefined);
  }

  refreshLabels(): void {
    this.badges.refreshLabels();
    this.#chrome.refreshLabels();
    this.hints.card.refreshLabels();
  }

  dispose(): void {
    // Without a tracker, marks and buffer changes that still arrive during the disposal have no
    // effect.
    this.#blocks = undefined;
    this.#offerServersOf(undefined);
    if (this.#commandGuideFrame !== undefined) cancelAnimationFrame(this.#commandGuideFrame);
    this.badges.control.dispose();
    this.hints.dispose();
    this.outputJournal.dispose();
    this.#linkController.dispose();
    this.#chrome.dispose();
  }

  get #cwd(): string {
    return this.#blocks?.currentCwd ?? '';
  }

  /** What the host allowed at the start, or less when the person has asked for less since. */
  get #effectiveHistoryMode(): TerminalHistoryMode {
    // The stricter of the two wins: 'session' granted and 'persist' wanted gives 'session', as
    // does the reverse, and 'off' on either side gives 'off'.
    const granted = this.#created?.historyMode ?? 'off';
    const wanted = this.#ports.window.settings().terminalHistoryMode;
    if (granted === 'off' || wanted === 'off') return 'off';
    return wanted === 'persist' ? granted : 'session';
  }

  #copy(text: string): void {
    const { host, reportClipboard } = this.#ports.window;
    if (text !== '') host.clipboardWriteText(text).catch(reportClipboard);
  }

  #controlChanged(mode: ControlMode): void {
    this.badges.control.show(mode);
    // A channel that merely closes goes with its process, whose exit code is still to come.
    if (mode.mode !== 'failed') return;
    // With the marks lost, single commands can no longer be told apart, so the search for servers
    // falls back to the whole process. This has to follow the end, which clears the source.
    this.end(null);
    this.#offerServersOf(this.#created?.id);
  }

  /**
   * The old source is closed before the new one starts, so at most one is open. Undefined only
   * closes.
   */
  #offerServersOf(source: string | undefined): void {
    const { serverOffers } = this.#ports.window;
    if (this.#offerSource) serverOffers?.exit(this.#offerSource);
    this.#offerSource = source;
    if (source) serverOffers?.start(source);
  }

  #applyTerminalMark(mark: TerminalMark): void {
    const commandConsumerPolicy = POLICY_BY_MODE[this.#effectiveHistoryMode];
    // The mark is spread last, so a policy of its own wins over the one derived from the settings.
    const completed = mark.kind === 'command' ? { commandConsumerPolicy, ...mark } : mark;
    if (this.#blocks) this.#applyChange(this.#blocks.apply(completed, Date.now()));
  }

  /**
   * One change can carry an end, a start and a prompt, and they are handled in that order. A
   * finished block waits in the hints until the prompt; a start in the same change withdraws it
   * again, so an abandoned command gets no hint.
   */
  #applyChange({ state, started, finished, promptReady }: BlockChange): void {
    this.#ports.process().machine.dispatch({ type: 'block.changed', mode: state });
    // An abandoned block ends where the next begins.
    if (finished) {
      this.outputJournal.finish(finished.id);
      this.#offerServersOf(undefined);
      this.#chrome.finish(finished);
      this.#remember(finished);
      this.hints.finished(finished);
    }
    if (started) {
      this.outputJournal.start(started.id);
      // The process id keeps sources of different panes apart: block 4 of pty-1 becomes "pty-1:4".
      this.#offerServersOf(`${this.#created?.id}:${started.id}`);
      this.#chrome.start(started);
      this.hints.withdraw();
    }
    if (promptReady) {
      this.badges.control.promptReady();
      // Settles whether the line is empty before the hints respond, because their card can ask for
      // that.
      this.input.promptReady();
      this.hints.promptReady();
    }
    if (started ?? finished) this.#scheduleCommandGuide();
  }

  #remember({ command, cwd, exitCode, commandConsumerPolicy }: TerminalBlock): void {
    const mode = this.#effectiveHistoryMode;
    // The mode of now and the policy from the command's mark both have to agree. A 'session-only'
    // command under 'persist' is recorded but not stored, and one without a policy follows the
    // mode alone.
    if (command === '' || mode === 'off' || commandConsumerPolicy === 'display-only') return;
    const persist = mode === 'persist' && commandConsumerPolicy !== 'session-only';
    this.#ports.window.history?.().record({ command, cwd, exitCode }, { persist });
  }

  #scheduleCommandGuide(): void {
    // Scrolling can call this many times in a frame; while one request is pending, further calls
    // add none. The callback clears the field first, so that the next scroll can ask again.
    this.#commandGuideFrame ??= requestAnimationFrame(() => {
      this.#commandGuideFrame = undefined;
      const { viewportY, baseY } = this.#ports.term.buffer.active;
      // At the bottom viewportY equals baseY and the guide stays empty. Scrolled up, it names the
      // command only if its block begins above the visible rows.
      const top = viewportY < baseY ? this.#chrome.blockAt(viewportY) : undefined;
      this.badges.showGuide(top?.beginsAbove ? top.block.command : '');
    });
  }
}
