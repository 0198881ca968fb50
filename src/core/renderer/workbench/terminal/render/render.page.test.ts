import { describe, expect, it } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { TerminalRenderer } from './terminal-renderer.ts';
import { terminalWebglBudget } from './webgl-budget.ts';
import { TerminalWebglPool } from './webgl-pool.ts';

// The smaller of the two figures decides, and one that is unknown or above 8 counts as the cap. So
// 4 GB with 12 processors gives min(4, 8) = 4, and 8 GB with 16 gives min(6, 8) = 6.
it.each([
  [{}, 8],
  [{ deviceMemoryGB: 4, hardwareConcurrency: 12 }, 4],
  [{ deviceMemoryGB: 16, hardwareConcurrency: 1 }, 2],
  [{ deviceMemoryGB: 8, hardwareConcurrency: 16 }, 6],
  [{ deviceMemoryGB: 0.25, hardwareConcurrency: 64 }, 2],
])('a machine with %o gets %i contexts', (capabilities, budget) => {
  expect(terminalWebglBudget(capabilities)).toBe(budget);
});

class TestAddon {
  readonly listeners = new Set<() => void>();
  disposed = false;
  onContextLoss = (listener: () => void) => {
    this.listeners.add(listener);
    return { dispose: () => void this.listeners.delete(listener) };
  };
  activate(): void {}
  dispose(): void {
    this.disposed = true;
  }
  lose(): void {
    // The pool's answer to a loss deletes the listener during this loop, which a Set allows.
    for (const listener of this.listeners) listener();
  }
}

function createPool(budget: number) {
  const clock = createTestClock();
  const pool = new TerminalWebglPool({ budget: () => budget, clock });
  const addons: TestAddon[] = [];
  const open = (isInPage = true) => {
    const term = { element: isInPage ? document.createElement('div') : undefined, loadAddon: () => {} };
    const renderer = new TerminalRenderer(term, pool, () => {
      const addon = new TestAddon();
      addons.push(addon);
      return addon;
    });
    // The renderer holds this same object, so an element set on it later is seen by hasElement.
    return Object.assign(renderer, { term });
  };
  return { clock, open, addons, held: () => addons.filter(({ disposed }) => !disposed).length };
}

describe('the graphics card', () => {
  it('serves the terminals shown last, and never more than it can', () => {
    const { open, held } = createPool(4);
    const renderers = Array.from({ length: 10 }, () => open());
    for (const renderer of renderers) {
      renderer.acquire();
      expect(held()).toBeLessThanOrEqual(4);
    }
    expect(renderers.map(({ accelerated }) => accelerated)).toEqual([...Array(6).fill(false), ...Array(4).fill(true)]);
    renderers[9]!.release();
    renderers[0]!.acquire();
    // Without 9, the order of showing is 1 to 8 and then 0. The last four are 6, 7, 8 and 0, so 5
    // has to give back the context it got when 9 left.
    expect(renderers.map(({ accelerated }) => Number(accelerated)).join('')).toBe('1000001110');
    for (const renderer of renderers) renderer.dispose();
    expect(held()).toBe(0);
    renderers[3]!.acquire();
    expect(renderers[3]!.attachContext()).toBe(false);
  });

  it('gets a terminal once that is in the page', () => {
    const { open } = createPool(1);
    const renderer = open(false);
    renderer.acquire();
    expect(renderer.accelerated).toBe(false);
    renderer.term.element = document.createElement('div');
    // acquire() already put the renderer among those in sight, so this only has to share again.
    renderer.ready();
    expect(renderer.accelerated).toBe(true);
  });

  it('is tried again after a loss, each time a while later', async () => {
    const { open, addons, clock } = createPool(1);
    const renderer = open();
    renderer.acquire();
    // The wait is 1000 ms times 2 to the power of earlier losses. Getting a context back doesn't
    // reset that count; hiding the terminal does.
    for (const wait of [1000, 2000, 4000]) {
      const lost = addons.at(-1)!;
      // Copied first, since the loss unsubscribes them.
      const listeners = [...lost.listeners];
      lost.lose();
      expect(renderer.accelerated).toBe(false);
      await clock.advance(wait - 1);
      expect(renderer.accelerated).toBe(false);
      await clock.advance(1);
      expect(renderer.accelerated).toBe(true);
      // A late word of an add-on that was replaced means nothing.
      for (const listener of listeners) listener();
      expect(renderer.accelerated).toBe(true);
    }
  });
});
