import { isWholeNumber } from '../argument-primitives/primitives.ts';
import { PLUGIN_LANE_LIMITS } from './limits.ts';

const { controlFrameBytes, controlFrames, controlBytes, controlFramesPerSecond, controlBytesPerSecond } =
  PLUGIN_LANE_LIMITS;

export type PluginControlVerdict = 'ok' | 'flood' | 'frame-too-large';

/** Keeps one side from flooding a control lane, which has no credit: two buckets that refill when they are asked. */
export class PluginControlMeter {
  readonly #now: () => number;
  #frames: number = controlFrames;
  #bytes = controlBytes;
  #last: number;

  constructor(now: () => number) {
    this.#now = now;
    this.#last = now();
  }

  /** The ceiling of every control frame, also of one that passes unmetered. */
  fits(bytes: number): boolean {
    return isWholeNumber(bytes, 0, controlFrameBytes);
  }

  admit(bytes: number): PluginControlVerdict {
    if (!this.fits(bytes)) return 'frame-too-large';
    const now = this.#now();
    const seconds = Math.max(0, now - this.#last) / 1000;
    this.#last = now;
    this.#frames = Math.min(controlFrames, this.#frames + seconds * controlFramesPerSecond);
    this.#bytes = Math.min(controlBytes, this.#bytes + seconds * controlBytesPerSecond);
    if (this.#frames < 1 || this.#bytes < bytes) return 'flood';
    this.#frames -= 1;
    this.#bytes -= bytes;
    return 'ok';
  }
}
