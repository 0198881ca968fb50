/*
 * Reads both kinds of speedscope profile into one list of weighted stacks. A sampled profile
 * brings its stacks ready-made; an evented one is replayed, and each stretch of time between two
 * events becomes a sample of the frames then open. Both use indexes into the file's shared frames,
 * which `Samples` checks before a stack is stored. The profiles must agree on their unit, since
 * their weights end up in one total.
 */
import { MAX_SPEEDSCOPE_PROFILES, PROFILE_VIEW_LIMITS as LIMITS } from '../limits.ts';
import type { SampledProfile } from '../profile-document.ts';
import {
  profileAmount,
  profileArray,
  profileFrame,
  profileLimit,
  profileNumber,
  profileRecord,
  profileText,
} from './fields.ts';
import { SampleList } from './sample-list.ts';

type Fields = Readonly<Record<string, unknown>>;

class Samples extends SampleList {
  readonly #frameCount: number;

  constructor(frameCount: number) {
    super('speedscope');
    this.#frameCount = frameCount;
  }

  /**
   * Indexes are used as they stand to look up frames, so a fraction, a negative or one past the
   * end must stop here.
   */
  checkFrame(frame: number): void {
    profileLimit(Number.isSafeInteger(frame) && frame >= 0 && frame < this.#frameCount, 'unknown speedscope frame');
  }

  override add(stack: readonly number[], weight: number): void {
    for (const frame of stack) this.checkFrame(frame);
    super.add(stack, weight);
  }
}

function readSampled(profile: Fields, samples: Samples): void {
  const stacks = profileArray(profile['samples'], LIMITS.samples);
  // Without weights each stack counts as 1. An empty list isn't the same as none: it fails the
  // length check below unless there are no stacks.
  const weights = profileArray(profile['weights'] ?? stacks.map(() => 1), LIMITS.samples);
  profileLimit(stacks.length === weights.length, 'speedscope weight mismatch');
  for (const [index, stack] of stacks.entries()) {
    samples.add(profileArray(stack, LIMITS.stackEntries).map(profileNumber), profileAmount(weights[index]));
  }
}

function readEvented(profile: Fields, samples: Samples): void {
  const open: number[] = [];
  // Starting from `startValue` gives the time before the first event to an empty stack.
  let clock = profileNumber(profile['startValue']);
  for (const value of profileArray(profile['events'], LIMITS.samples)) {
    const event = profileRecord(value);
    const [at, frame] = [profileNumber(event['at']), profileNumber(event['frame'])];
    // Needed besides the check in `add`: a frame that opens and closes at the same moment never
    // reaches a sample.
    samples.checkFrame(frame);
    profileLimit(at >= clock, 'non-monotonic speedscope events');
    // The stack is copied because `open` goes on changing while the list keeps the sample. Events
    // at the same time give no sample.
    if (at > clock) samples.add([...open], at - clock);
    clock = at;
    // Calls must close in the reverse order of their opening: with 0 and then 1 open, closing 0 is
    // refused.
    if (event['type'] === 'O') open.push(frame);
    else profileLimit(event['type'] === 'C' && open.pop() === frame, 'unbalanced speedscope event');
  }
  // Time between the last event and `endValue` adds no sample, as nothing is open by then.
  profileLimit(open.length === 0 && profileNumber(profile['endValue']) >= clock, 'unclosed speedscope event');
}

/** All profiles of the file, which are its threads, become one. */
export function parseSpeedscope(value: unknown): SampledProfile {
  const file = profileRecord(value);
  // The frames keep their places, even equal ones, because the stacks refer to them by position.
  const frames = profileArray(profileRecord(file['shared'])['frames'], LIMITS.nodes).map(profileFrame);
  const samples = new Samples(frames.length);
  let unit: string | undefined;
  for (const entry of profileArray(file['profiles'], MAX_SPEEDSCOPE_PROFILES)) {
    const profile = profileRecord(entry);
    const ownUnit = profileText(profile['unit'] ?? 'none');
    // The first profile sets the unit, and one that names none counts as `none`. So `s` followed
    // by a profile without a unit is refused, even if the first has no samples.
    unit ??= ownUnit;
    profileLimit(unit === ownUnit, 'mixed speedscope units');
    if (profile['type'] === 'sampled') {
      readSampled(profile, samples);
    } else {
      profileLimit(profile['type'] === 'evented', 'unknown speedscope profile type');
      readEvented(profile, samples);
    }
  }
  return samples.profile(unit ?? 'none', frames);
}
