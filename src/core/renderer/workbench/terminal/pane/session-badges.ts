import type { TerminalHistoryMode } from '#contracts/shared/channels/terminal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import { ControlBadge } from './control-badge.ts';

const HISTORY_WORDS = { session: 'terminal.historySession', off: 'terminal.historyOff' } as const;

/** What is unusual about a session: another machine, commands that are not stored, lost marks. Mostly nothing. */
export class SessionBadges {
  readonly control = new ControlBadge();
  readonly #history = element('span', { class: 'terminal-history-badge v-badge' });
  readonly #authority = element('span', { class: 'terminal-authority-badge v-badge' });
  readonly #guide = element('span', { class: 'terminal-command-guide v-badge' });
  readonly el = element(
    'div',
    { class: 'terminal-badges' },
    this.#guide,
    this.#authority,
    this.#history,
    this.control.el,
  );
  #historyMode: TerminalHistoryMode | undefined;

  /** Nothing for a program that tells no commands. */
  showHistoryMode(mode: TerminalHistoryMode | undefined): void {
    this.#historyMode = mode;
    this.#history.textContent = mode === undefined || mode === 'persist' ? '' : t(HISTORY_WORDS[mode]);
  }

  showAuthority(machine: string): void {
    this.#authority.textContent = machine;
  }

  /** The command whose output the person has scrolled into. */
  showGuide(command: string): void {
    if (this.#guide.textContent !== command) this.#guide.textContent = command;
  }

  refreshLabels(): void {
    this.control.refreshLabels();
    this.showHistoryMode(this.#historyMode);
  }
}
