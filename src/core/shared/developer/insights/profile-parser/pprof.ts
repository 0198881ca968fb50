/*
 * Turns a pprof message into weighted stacks. Samples name locations, locations name functions,
 * and functions name strings, all by number, so these are resolved in the opposite order: strings,
 * then functions, then locations, then samples. The top message is split into fields once, and
 * each step picks its own by tag, so the order of the parts in the file doesn't matter. One
 * `FrameTable` gives the numbers that the stacks and the finished profile share.
 */
import { PROFILE_VIEW_LIMITS as LIMITS } from '../limits.ts';
import type { ProfileFrame, SampledProfile } from '../profile-document.ts';
import { FrameTable, profileLimit } from './fields.ts';
import { type ProtoField, ProtoReader, repeated } from './protobuf.ts';
import { SampleList } from './sample-list.ts';

// The field numbers of the format's messages.
const PROFILE = { sampleType: 1, sample: 2, location: 4, function: 5, string: 6, defaultSampleType: 14 };
const VALUE_TYPE = { type: 1, unit: 2 };
const SAMPLE = { location: 1, value: 2 };
const LOCATION = { id: 1, address: 3, line: 4 };
const LINE = { function: 1, line: 2 };
const FUNCTION = { id: 1, name: 2, file: 4, startLine: 5 };

type Message = readonly ProtoField[];

/**
 * A plain number under the same tag is passed over, since only bytes can hold a text or a nested
 * message.
 */
function slices(message: Message, tag: number): Uint8Array[] {
  return message.flatMap((field) => (field.tag === tag && typeof field.value !== 'bigint' ? [field.value] : []));
}

function* messages(message: Message, tag: number): Generator<Message> {
  for (const bytes of slices(message, tag)) yield new ProtoReader(bytes).fields();
}

/**
 * When a field is repeated the last value counts, and an absent one reads as zero, as protocol
 * buffers have it.
 */
function scalar(message: Message, tag: number): bigint {
  return repeated(message, tag).at(-1) ?? 0n;
}

/** Each location's frames, the outermost first: calls that were inlined share one. */
function readLocations(profile: Message, textAt: (index: bigint) => string, table: FrameTable): Map<bigint, number[]> {
  const functions = new Map<bigint, ProfileFrame>();
  for (const entry of messages(profile, PROFILE.function)) {
    functions.set(scalar(entry, FUNCTION.id), {
      name: textAt(scalar(entry, FUNCTION.name)),
      file: textAt(scalar(entry, FUNCTION.file)),
      line: Number(scalar(entry, FUNCTION.startLine)),
      column: 0,
    });
  }
  const frameOf = (line: Message): number => {
    const id = scalar(line, LINE.function);
    const known = functions.get(id);
    profileLimit(known !== undefined, 'unknown pprof function');
    // One frame for a function, however many of its lines were sampled.
    const frame = known.line > 0 ? known : { ...known, line: Number(scalar(line, LINE.line)) };
    functions.set(id, frame);
    return table.indexOf(frame);
  };
  const locations = new Map<bigint, number[]>();
  for (const entry of messages(profile, PROFILE.location)) {
    // pprof lists the innermost inlined call first, so the list is turned round to put the caller
    // in front.
    const frames = Array.from(messages(entry, LOCATION.line), frameOf).reverse();
    // Stands in for a function when the location has no lines: address 127 becomes `0x7f`.
    const name = `0x${scalar(entry, LOCATION.address).toString(16)}`;
    if (frames.length === 0) frames.push(table.indexOf({ name, file: '', line: 0, column: 0 }));
    locations.set(scalar(entry, LOCATION.id), frames);
  }
  return locations;
}

/** The weight is the value that the profile names as its default, else its last one, as in pprof itself. */
export function parsePprof(bytes: Uint8Array): SampledProfile {
  const profile = new ProtoReader(bytes).fields();
  const decoder = new TextDecoder();
  const texts = slices(profile, PROFILE.string).map((slice) => decoder.decode(slice));
  const textAt = (index: bigint): string => {
    const text = texts[Number(index)];
    profileLimit(text !== undefined, 'unknown pprof string');
    return text;
  };
  const types = [...messages(profile, PROFILE.sampleType)];
  const preferred = scalar(profile, PROFILE.defaultSampleType);
  // Types are matched by the number of their string, not by its text. Zero also means that the
  // field is absent, so it can't choose a type.
  const type = types.find((each) => preferred !== 0n && scalar(each, VALUE_TYPE.type) === preferred) ?? types.at(-1);
  profileLimit(type !== undefined, 'pprof without a sample type');
  // A sample's values stand in the order of the types, so the type's place is the place of the
  // value to read.
  const column = types.indexOf(type);
  const unit = textAt(scalar(type, VALUE_TYPE.unit));
  // Only this unit is converted: 2,500,000 nanoseconds become 2.5 ms. Others keep their number and
  // their name.
  const isTime = unit === 'nanoseconds';

  const table = new FrameTable();
  const locations = readLocations(profile, textAt, table);
  const samples = new SampleList('pprof');
  for (const sample of messages(profile, PROFILE.sample)) {
    const stack: number[] = [];
    // Locations come with the leaf first, while stacks here begin with the outermost caller.
    // `repeated` returns a new array, so reversing it in place changes nothing else.
    for (const id of repeated(sample, SAMPLE.location).reverse()) {
      const frames = locations.get(id);
      profileLimit(frames !== undefined, 'unknown pprof location');
      // Checked before the frames are copied: a short list of ids can name a location with many
      // frames again and again, and `SampleList` sees the stack only once it is built.
      profileLimit(stack.length + frames.length <= LIMITS.stackEntries, 'pprof stack depth');
      for (const frame of frames) stack.push(frame);
    }
    const value = repeated(sample, SAMPLE.value)[column];
    // A negative number arrives as a huge unsigned one, -1 as 2^64 - 1. Reading it as signed
    // reveals it, and a sample with too few values is refused too.
    profileLimit(value !== undefined && BigInt.asIntN(64, value) >= 0n, 'pprof sample value');
    samples.add(stack, isTime ? Number(value) / 1e6 : Number(value));
  }
  return samples.profile(isTime ? 'ms' : unit, table.frames);
}
