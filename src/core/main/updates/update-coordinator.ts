import type { UpdateState } from '#contracts/shared/channels/updates.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { Release, Updater } from './contract.ts';

export interface UpdatePorts {
  /** Null in a build that is not packaged or has no feed. */
  readonly load: () => Promise<Updater | null>;
  readonly canInstallAutomatically: boolean;
  readonly onState: (state: UpdateState) => void;
  /** Whether plugins and person let the application change to this version. */
  readonly passesReleaseGate: (version: string) => Promise<boolean>;
  /** The usual quit, with its questions. */
  readonly quit: () => void;
  /** Gives the installer to the system. */
  readonly handOver: (file: string) => Promise<void>;
}

interface Found {
  readonly updater: Updater;
  readonly release: Release;
}

/** Leads from a check over the download to the installer's start, one step at a time. A failure becomes a state. */
export class UpdateCoordinator {
  readonly #ports: UpdatePorts;
  readonly #ending = new AbortController();
  #state: UpdateState;
  #running: Promise<void> | undefined;
  #found: Found | undefined;
  #file: string | undefined;
  #installsAtEnd = false;

  constructor(ports: UpdatePorts) {
    this.#ports = ports;
    this.#state = { phase: 'idle', canInstall: ports.canInstallAutomatically };
  }

  get current(): UpdateState {
    return this.#state;
  }

  async check(): Promise<UpdateState> {
    if (this.#state.phase === 'downloading' || this.#state.phase === 'ready') return this.#state;
    await this.#step(async () => {
      this.#found = undefined;
      const updater = await this.#ports.load();
      if (!updater) return this.#enter('unavailable');
      this.#enter('checking');
      const release = await updater.check(this.#ending.signal);
      if (release) this.#found = { updater, release };
      this.#enter(release ? 'available' : 'current');
    });
    return this.#state;
  }

  async download(): Promise<UpdateState> {
    await this.#running;
    const found = this.#found;
    if (!found || this.#state.phase !== 'available' || !this.#state.canInstall) return this.#state;
    const { updater, release } = found;
    const onProgress = (bytes: number): void => {
      const percent = Math.floor((100 * bytes) / release.size);
      if (percent !== this.#state.percent) this.#enter('downloading', { percent });
    };
    await this.#step(async () => {
      onProgress(0);
      this.#file = await updater.download(release, onProgress, this.#ending.signal);
      this.#enter('ready');
    });
    return this.#state;
  }

  /** Answers whether the quit was asked for. The installer starts only when that comes to its end. */
  async install(): Promise<boolean> {
    const [found, file] = [this.#found, this.#file];
    if (!found || file === undefined || this.#state.phase !== 'ready' || this.#running) return false;
    let isAdmitted = false;
    await this.#step(async () => {
      await found.updater.verify(found.release, file);
      isAdmitted = await this.#ports.passesReleaseGate(found.release.version);
    });
    this.#installsAtEnd = isAdmitted;
    if (isAdmitted) this.#ports.quit();
    return isAdmitted;
  }

  /** The person stayed: a later quit is only a quit. */
  onQuitCancelled(): void {
    this.#installsAtEnd = false;
  }

  /** The windows are closed. Their questions may have stood open for long, so the file is checked once more. */
  async finish(): Promise<void> {
    this.#ending.abort();
    if (this.#state.phase === 'downloading') await this.#running;
    const [found, file] = [this.#found, this.#file];
    if (!this.#installsAtEnd || !found || file === undefined) return;
    await found.updater.verify(found.release, file);
    await this.#ports.handOver(file);
  }

  /** Whoever comes while a step runs waits for that one. */
  #step(work: () => Promise<void>): Promise<void> {
    this.#running ??= work()
      .catch((error: unknown) => this.#enter('error', { message: t('update.failed', { reason: reasonOf(error) }) }))
      .finally(() => (this.#running = undefined));
    return this.#running;
  }

  #enter(phase: UpdateState['phase'], details: Pick<UpdateState, 'percent' | 'message'> = {}): void {
    const release = this.#found?.release;
    const named = release && { version: release.version, downloadUrl: release.url };
    this.#state = { phase, canInstall: this.#ports.canInstallAutomatically, ...named, ...details };
    this.#ports.onState(this.#state);
  }
}

/** A failed fetch tells only in its cause what happened. */
function reasonOf(error: unknown): string {
  const reason = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  return failureText(reason);
}
