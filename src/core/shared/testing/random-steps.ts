/** Chance that repeats itself for one seed. */
export interface Random {
  /** A whole number from 0 up to, but without, the bound. */
  below(bound: number): number;
  pick<Item>(items: readonly Item[]): Item;
  chance(probability: number): boolean;
}

export function seededRandom(seed: number): Random {
  let state = seed;
  const next = (): number => {
    state = (state + 0x9e3779b9) | 0;
    let mixed = Math.imul(state ^ (state >>> 16), 0x21f0aaad);
    mixed = Math.imul(mixed ^ (mixed >>> 15), 0x735a2d97);
    return ((mixed ^ (mixed >>> 15)) >>> 0) / 2 ** 32;
  };
  const below = (bound: number): number => Math.floor(next() * bound);
  return {
    below,
    pick(items) {
      if (items.length === 0) throw new RangeError('There is nothing to pick from');
      return items[below(items.length)]!;
    },
    chance: (probability) => next() < probability,
  };
}

export interface RandomTrial<World> {
  /** One run for each; to look into a failure, give the seed that it names. */
  readonly seeds?: readonly number[];
  readonly stepsPerRun?: number;
  /** The real thing and its naive model, both new. */
  readonly start: (random: Random) => World | Promise<World>;
  /** Each does one thing to both. A text that it answers stands beside its name in the story of a failure. */
  readonly steps: Readonly<Record<string, (world: World, random: Random) => unknown>>;
  /** After every step: throws where the two differ. */
  readonly check: (world: World) => unknown;
  readonly end?: (world: World) => unknown;
}

/** The steps before a failure that its message tells; the seed brings back the rest. */
const TOLD_STEPS = 20;

/** Runs random steps against a naive model. A failure names its seed and the last steps. */
export async function runRandomSteps<World>(trial: RandomTrial<World>): Promise<void> {
  const { seeds = [1, 2, 3, 4], stepsPerRun = 200 } = trial;
  const steps = Object.entries(trial.steps);
  for (const seed of seeds) {
    const random = seededRandom(seed);
    const world = await trial.start(random);
    const story: string[] = [];
    try {
      while (story.length < stepsPerRun) {
        const [name, step] = random.pick(steps);
        story.push(name);
        const detail = await step(world, random);
        if (typeof detail === 'string') story[story.length - 1] = `${name} ${detail}`;
        await trial.check(world);
      }
    } catch (error) {
      const told = story.slice(-TOLD_STEPS).join('; ');
      throw new Error(`Seed ${seed} failed at step ${story.length}, the last of: ${told}`, { cause: error });
    } finally {
      await trial.end?.(world);
    }
  }
}
