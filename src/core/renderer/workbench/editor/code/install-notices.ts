import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspInstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import { installProgressPercent } from '../../../model/symbols/server-installs.ts';

export interface InstallNotice {
  readonly message: string;
  readonly isError: boolean;
}

export function lspInstallNotice(progress: LspInstallProgress): InstallNotice | null {
  const { serverId: server, state, detail } = progress;
  const plain = (message: string): InstallNotice => ({ message, isError: false });
  switch (state) {
    case 'checking':
    case 'installing':
      return plain(t(`lspInstall.${state}`, { server }));
    case 'downloading': {
      const percent = installProgressPercent(progress);
      if (percent === null) return plain(t('lspInstall.downloading', { server }));
      return plain(t('lspInstall.downloadingPercent', { server, percent }));
    }
    case 'ready':
      if (detail === 'cached') return plain(t('lspInstall.readyCached', { server }));
      return plain(detail ? t('lspInstall.readyDetail', { server, detail }) : t('lspInstall.ready', { server }));
    case 'error':
    case 'degraded':
      return {
        message: t(`lspInstall.${state}`, { server, detail: detail ?? t('lspInstall.unknownError') }),
        isError: true,
      };
    case 'withheld':
      return { message: t('lspInstall.withheld', { server }), isError: true };
    default:
      return null;
  }
}

/** Most projects have no ESLint configuration, and nothing is wrong with them. */
const NO_ESLINT_CONFIGURATION = 'VORN_LSP_ESLINT_CONFIG_MISSING';

/** Tells a person of real installs and of trouble; an ordinary start of a server says nothing. */
export class InstallNotices {
  readonly #notify: (message: string, isError: boolean) => void;
  readonly #tellProjectCode: (message: string) => void;
  readonly #installing = new Set<string>();
  /** By server. Every further document fails in the same way, and once is enough. */
  readonly #said = new Map<string, string>();
  /** Those that did not start. Once one has, its next failure is news. */
  readonly #failed = new Set<string>();

  constructor(notify: (message: string, isError: boolean) => void, tellProjectCode: (message: string) => void) {
    this.#notify = notify;
    this.#tellProjectCode = tellProjectCode;
  }

  /** Answers true when the record ends a real install well. */
  accept(progress: LspInstallProgress): boolean {
    const { serverId, state, detail, admissionId } = progress;
    if (admissionId !== undefined || state === 'checking' || detail?.includes(NO_ESLINT_CONFIGURATION)) return false;
    const wasInstalling = this.#installing.delete(serverId);
    if (state === 'downloading' || state === 'installing') this.#installing.add(serverId);
    if (state === 'ready' && this.#failed.delete(serverId)) this.#said.delete(serverId);
    if (state === 'error') this.#failed.add(serverId);
    if (state === 'ready' && !wasInstalling) return false;
    const notice = lspInstallNotice(progress);
    if (notice && notice.message !== this.#said.get(serverId)) {
      this.#said.set(serverId, notice.message);
      if (state === 'withheld') this.#tellProjectCode(notice.message);
      else this.#notify(notice.message, notice.isError);
    }
    return state === 'ready';
  }

  /** The servers start anew, and so does what is said of them. */
  reset(): void {
    this.#said.clear();
  }
}
