import { t } from '#contracts/shared/i18n/translation.ts';
import type { CodeWorkbenchPorts } from './contract.ts';

type Ports = Pick<CodeWorkbenchPorts, 'host' | 'settings' | 'workspaceFolders' | 'runBackground' | 'offer'>;

/** Notices that something would run code of the project, each with the offer to allow that. */
export class ProjectCodeOffers {
  readonly #ports: Ports;
  readonly #restartServers: () => void;
  readonly #withdrawals = new Set<() => void>();

  constructor(ports: Ports, restartServers: () => void) {
    this.#ports = ports;
    this.#restartServers = restartServers;
  }

  readonly tell = (message: string): void => {
    const { workspaceFolders, offer } = this.#ports;
    const action = { label: t('lspInstall.allowProjectCode'), run: () => this.#allow() };
    // A file alone has no project that could be allowed anything.
    this.#withdrawals.add(offer(message, workspaceFolders().length > 0 ? action : undefined));
  };

  /** It was allowed, or the project is another one. */
  withdraw(): void {
    for (const withdraw of this.#withdrawals) withdraw();
    this.#withdrawals.clear();
  }

  #allow(): void {
    const { host, settings, runBackground } = this.#ports;
    // The servers follow the setting, which stays as it is where only an added folder lacked the permission.
    const isOfAddedFolder = settings().allowProjectCode;
    runBackground('allow-project-code', async () => {
      await host.allowProjectCode();
      if (isOfAddedFolder) this.#restartServers();
    });
  }
}
