import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { type BodySteps, renderApiSpecSteps } from './api-drawing.ts';
import type { ApiModel } from './api-types.ts';
import { API_STEPS_PER_SLICE } from './limits.ts';

/**
 * Puts a model's drawing in the place of the one before, with the same blocks open and the same height meanwhile, so
 * that an edit does not move what a person is reading. The drawing stays, and can be opened, after `dispose`.
 */
export class ApiSpecPresentation {
  readonly #model: ApiModel;
  readonly #host: HTMLElement;
  readonly #isLive: () => boolean;
  readonly #failure: (error: unknown) => void;
  #isDisposed = false;

  constructor(model: ApiModel, host: HTMLElement, isLive: () => boolean, failure: (error: unknown) => void) {
    this.#model = model;
    this.#host = host;
    this.#isLive = () => !this.#isDisposed && isLive();
    this.#failure = failure;
  }

  async start(): Promise<void> {
    const host = this.#host;
    const wereOpen = new Set(Array.from(host.querySelectorAll<HTMLElement>('[open]'), ({ dataset }) => dataset['key']));
    const lazy = (block: HTMLDetailsElement, body: BodySteps): void => {
      const fill = (): Promise<void> =>
        runWhile(
          body((made) => block.append(made)),
          () => host.contains(block),
        );
      block.addEventListener('toggle', () => void fill().catch(this.#failure), { once: true });
      block.open = wereOpen.has(block.dataset['key']);
    };
    host.style.minHeight = `${host.offsetHeight}px`;
    await runWhile(
      renderApiSpecSteps(this.#model, lazy, (root) => host.replaceChildren(root)),
      this.#isLive,
    );
    // The open blocks get their bodies in the tasks that come next.
    await new Promise((resolve) => setTimeout(resolve));
    if (this.#isLive()) host.style.minHeight = '';
  }

  dispose(): void {
    this.#isDisposed = true;
  }
}

async function runWhile(steps: Steps<unknown>, isWanted: () => boolean): Promise<void> {
  const task = new CooperativeTask(API_STEPS_PER_SLICE, MessageChannel);
  try {
    while (!steps.next().done) {
      const pause = task.checkpoint();
      if (!pause) continue;
      await pause;
      if (!isWanted()) return;
    }
  } finally {
    task.close();
  }
}
