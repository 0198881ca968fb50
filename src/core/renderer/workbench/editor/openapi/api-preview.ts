/*
 * Runs one preview at a time: it sniffs the text, has it parsed, and presents the model in the
 * host. All state of a run hangs on one stage object, and replacing or clearing that stage is what
 * ends the run. After each wait the code asks whether its stage is still the current one.
 */
import { looksLikeApiSpec } from './api-file.ts';
import { type ApiModelLease, apiModelPool, type ApiModelPool } from './api-model-pool.ts';
import { ApiSpecPresentation } from './api-presentation.ts';

interface Stage {
  readonly abort: AbortController;
  readonly host: HTMLElement;
  lease?: ApiModelLease;
  presentation?: ApiSpecPresentation;
}

/** The life of one API's preview: parse, present, clear. */
export class ApiPreview {
  readonly #pool: Pick<ApiModelPool, 'parse'>;
  #stage: Stage | undefined;

  constructor(pool: Pick<ApiModelPool, 'parse'> = apiModelPool) {
    this.#pool = pool;
  }

  /** Answers false for a text that is no API description. `failure` hears of what fails once the drawing stands. */
  async render(
    source: string,
    fileName: string,
    host: HTMLElement,
    current: () => boolean,
    failure: (error: unknown) => void,
    complete: () => void,
  ): Promise<boolean> {
    this.clear();
    if (!looksLikeApiSpec(fileName, source)) return false;
    const stage: Stage = (this.#stage = { abort: new AbortController(), host });
    const isLive = (): boolean => current() && this.#stage === stage;
    host.ariaBusy = 'true';
    // The earlier drawing stays visible but can't be used while the new text is parsed.
    host.inert = true;
    try {
      const lease = await this.#pool.parse(source, fileName, stage.abort.signal);
      if (!isLive()) {
        // `clear` releases only a lease that is stored in the stage, so one that comes too late is
        // given back here. True keeps the caller from reporting an unreadable text.
        lease.release();
        return true;
      }
      stage.lease = lease;
      if (!lease.model) {
        this.clear();
        return false;
      }
      host.inert = false;
      stage.presentation = new ApiSpecPresentation(lease.model, host, isLive, (error) => {
        if (!isLive()) return;
        this.clear();
        failure(error);
      });
      await stage.presentation.start();
      if (!isLive()) return true;
      host.ariaBusy = null;
      complete();
      return true;
    } catch (error) {
      if (this.#stage !== stage) return true;
      this.clear();
      throw error;
    }
  }

  clear(): void {
    const stage = this.#stage;
    if (!stage) return;
    // Unset before the abort, so whatever the abort sets off already finds this run ended.
    this.#stage = undefined;
    stage.abort.abort();
    stage.presentation?.dispose();
    stage.lease?.release();
    stage.host.inert = false;
    stage.host.ariaBusy = null;
  }
}
