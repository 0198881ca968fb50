import { PROFILE_VIEW_LIMITS as LIMITS } from '../limits.ts';
import type { ProfileFrame, ProfileSample, SampledProfile } from '../profile-document.ts';
import { profileLimit } from './fields.ts';

const KEPT_AT_EACH_END = LIMITS.depth / 2;

/** What every parser of samples adds to. It keeps the limits of all, and says which one a file broke. */
export class SampleList {
  readonly #format: string;
  readonly #samples: ProfileSample[] = [];
  #entries = 0;
  #cutStacks = 0;

  constructor(format: string) {
    this.#format = format;
  }

  /** Of a stack that is too deep the middle is left out: who began it and what ran both stay. */
  add(stack: readonly number[], weight: number): void {
    this.#entries += stack.length;
    profileLimit(this.#entries <= LIMITS.stackEntries, `${this.#format} cumulative stack limit`);
    profileLimit(this.#samples.length < LIMITS.samples, `${this.#format} sample limit`);
    const isCut = stack.length > LIMITS.depth;
    if (isCut) this.#cutStacks += 1;
    const kept = isCut ? [...stack.slice(0, KEPT_AT_EACH_END), ...stack.slice(-KEPT_AT_EACH_END)] : stack;
    this.#samples.push({ stack: kept, weight });
  }

  profile(unit: string, frames: readonly ProfileFrame[]): SampledProfile {
    const [samples, cutStacks] = [this.#samples, this.#cutStacks];
    return { kind: 'samples', unit, frames, samples, ...(cutStacks > 0 && { cutStacks }) };
  }
}
