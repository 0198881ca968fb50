/** The native programs beside one sidecar. They talk only through the host, which ends all at the first breach. */
import { randomBytes } from 'node:crypto';
import {
  encodeNativeChildContentLength,
  isPluginNativeChildCallTerminal,
  PLUGIN_NATIVE_CHILD_ENVELOPE_KEY as ENVELOPE_KEY,
  PLUGIN_NATIVE_CHILD_OPEN_KEY,
  pluginNativeChildEnvelope,
  type PluginNativeChildCall,
} from '#contracts/plugin-api/native/child-frames.ts';
import {
  createPluginNativeChildProtocolState,
  type PluginNativeChildProtocolState,
} from '#contracts/plugin-api/native/child-protocol-state.ts';
import { PLUGIN_NATIVE_CHILD_LIMITS, type PluginNativeChildSlot } from '#contracts/plugin-api/native/children.ts';
import { parseJsonObject } from '#contracts/plugin-api/sidecars/json-object.ts';
import { childEnd, closeChildPipes, endProcessTree } from '../../../../platform/process/child-end.ts';
import { resolveProcessLaunch } from '../../../../platform/process/launch.ts';
import {
  spawnDirectly,
  type SpawnProcess,
  type SupervisedChild,
} from '../../../../platform/process/supervised-child.ts';
import type { NativeChildLaunch } from '../../native/contract.ts';
import { spawnPluginProgram } from '../launch/spawn.ts';
import { KILL_CONFIRM_MS } from '../limits.ts';
import { createNativeChildContentLengthReader } from './content-length.ts';

/**
 * Each launch that `prepare` returns belongs to the group, which runs its `cleanup` whether or not
 * the program starts. A slot that lives for one call needs `admit`, as without it the start is
 * refused for capacity.
 */
export interface NativeChildPorts {
  readonly prepare: (slot: PluginNativeChildSlot) => NativeChildLaunch;
  readonly spawn?: SpawnProcess;
  /** The release of a place for a child that serves a call; null when the slot is full. */
  readonly admit?: (slot: PluginNativeChildSlot) => (() => void) | null;
  readonly report?: (reason: string) => void;
}

/**
 * The way back to the sidecar and the window. `done` tells the protocol state that a frame has
 * been delivered, so it has to be called for relayed frames.
 */
export interface SidecarLeg {
  write(text: string, done: () => void): void;
  /** Sends a frame that was held on to the window. */
  release(frame: string): void;
  stop(reason: string): void;
}

/**
 * One running program, kept under its slot id, so a slot has at most one child in a group. The
 * nonce ties envelopes to this child and not merely to its slot.
 */
interface LiveChild {
  readonly slot: PluginNativeChildSlot;
  readonly nonce: string;
  readonly state: PluginNativeChildProtocolState;
  readonly process: SupervisedChild;
  readonly launch: NativeChildLaunch;
  readonly releaseAdmission: (() => void) | undefined;
  /** There from the moment when the host begins to stop it. */
  joined?: Promise<void>;
}

export class PluginNativeChildGroup {
  readonly #slots: readonly PluginNativeChildSlot[];
  readonly #ports: NativeChildPorts;
  readonly #children = new Map<string, LiveChild>();
  /**
   * Cleanups of launches that never became a child. `dispose` waits for them too, as they have no
   * entry in the map.
   */
  readonly #failedLaunches: Promise<void>[] = [];
  #leg: SidecarLeg | undefined;
  #hasFailed = false;
  /**
   * Set while a call with its own child awaits its last answer, and cleared as soon as that answer
   * is held.
   */
  #call: PluginNativeChildCall | undefined;
  #held: string[] | undefined;
  #settled = Promise.resolve();

  constructor(slots: readonly PluginNativeChildSlot[], ports: NativeChildPorts) {
    this.#slots = slots;
    this.#ports = ports;
  }

  get needsStdin(): boolean {
    return this.#slots.length > 0;
  }

  /**
   * Stays true without a gap from the start of a call's child until the held frames are dealt
   * with, since `holdTerminal` swaps one field for the other in a single turn.
   */
  get holdsTerminal(): boolean {
    return this.#call !== undefined || this.holding;
  }

  get holding(): boolean {
    return this.#held !== undefined;
  }

  get size(): number {
    return this.#children.size;
  }

  /** Settles once every held frame was released or dropped. */
  settled(): Promise<void> {
    return this.#settled;
  }

  /** Starts the children. When it throws, those that had started are being stopped. */
  attach(leg: SidecarLeg, call: PluginNativeChildCall | null): void {
    // Must be set before any start, because each start writes its opening line through the leg.
    this.#leg = leg;
    try {
      for (const slot of this.#slots) {
        if (slot.lifetime === 'sidecar') this.#start(slot);
        else if (call && slot.sidecarOperationIds.includes(call.operation)) this.#startForCall(slot, call);
      }
    } catch (error) {
      void this.dispose();
      throw error;
    }
  }

  /** Whether that line of the sidecar was meant for a child, and so is not for the window. */
  fromSidecar(line: string): boolean {
    const envelope = pluginNativeChildEnvelope(line);
    if (!envelope) {
      // The text search spares most lines a parse. Only the key at the top level counts, so an
      // ordinary message that merely quotes it still goes to the window.
      const isAddressed =
        line.includes(`"${ENVELOPE_KEY}"`) && Object.hasOwn(parseJsonObject(line) ?? {}, ENVELOPE_KEY);
      if (isAddressed) this.#fail('the sidecar sent a malformed native-child envelope');
      return isAddressed;
    }
    const child = this.#children.get(envelope.slot);
    // A child that is being stopped no longer takes frames; addressing it is a breach, just like a
    // wrong nonce or an unknown slot.
    if (child?.nonce === envelope.nonce && !child.joined) this.#toChild(child, envelope.frame);
    else this.#fail('the sidecar addressed a native-child channel it does not hold');
    return true;
  }

  /** Keeps a call's last answer, and all after it, until the children of that call are gone. */
  holdTerminal(frame: string): boolean {
    // While frames are held, later ones join the queue whatever they are, so the window gets them
    // in the order they were sent.
    if (this.#held) {
      this.#held.push(frame);
      return true;
    }
    if (!this.#call || !isPluginNativeChildCallTerminal(frame, this.#call.correlationId)) return false;
    const held = [frame];
    this.#call = undefined;
    this.#held = held;
    // Children that live as long as the sidecar keep running; only those of the call are stopped.
    const serving = [...this.#children.values()].filter(({ slot }) => slot.lifetime === 'call');
    this.#settled = Promise.all(serving.map((child) => this.#stopChild(child))).then(() => {
      // Cleared before the release, so a frame that came through here again would not be held a
      // second time. `held` is the same list, with all that was added meanwhile. After a failure
      // the frames are dropped.
      this.#held = undefined;
      if (!this.#hasFailed) for (const one of held) this.#leg?.release(one);
    });
    return true;
  }

  /**
   * Can be called repeatedly: each child has one stop, whose promise is shared.
   */
  async dispose(): Promise<void> {
    await Promise.all([
      ...Array.from(this.#children.values(), (child) => this.#stopChild(child)),
      ...this.#failedLaunches,
    ]);
  }

  #startForCall(slot: PluginNativeChildSlot, call: PluginNativeChildCall): void {
    const release = this.#ports.admit?.(slot);
    if (!release)
      throw new Error(`native_child_capacity: native-child ${slot.id} has ${slot.maxInstances} live call(s)`);
    this.#call = call;
    try {
      this.#start(slot, call.correlationId, release);
    } catch (error) {
      // A failed launch leaves no child whose `#join` could give the place back, so it is given
      // back here.
      release();
      throw error;
    }
  }

  /**
   * Prepares, spawns and registers one child, then tells the sidecar its slot and nonce. If
   * resolving or spawning throws, the prepared launch still has to be cleaned up, and the error
   * goes on to `attach`, which stops the others.
   */
  #start(slot: PluginNativeChildSlot, call?: string, releaseAdmission?: () => void): void {
    const launch = this.#ports.prepare(slot);
    let process: SupervisedChild;
    try {
      const program = resolveProcessLaunch(launch.command, launch.argv, { env: launch.launch.env });
      process = spawnPluginProgram(this.#ports.spawn ?? spawnDirectly, program, launch.launch, true);
    } catch (error) {
      this.#failedLaunches.push(this.#cleanUp(launch));
      throw error;
    }
    const nonce = randomBytes(18).toString('base64url');
    const state = createPluginNativeChildProtocolState(slot.protocol);
    const child: LiveChild = { slot, nonce, state, process, launch, releaseAdmission };
    this.#children.set(slot.id, child);
    // The host decides when a child ends, so an exit before the host began to stop it is a fault,
    // even with code 0.
    void childEnd(process).then(({ error }) =>
      this.#blame(child, error ? ' could not run' : ` ended before its ${slot.lifetime}`),
    );
    process.stdin?.on('error', () => this.#blame(child, ": the child's input is closed"));
    // Thrown away, but it must be read: a full pipe would block the child.
    process.stderr?.on('error', () => undefined).resume();
    this.#read(child);
    // For a child of the sidecar's own lifetime `call` is undefined, and JSON leaves it out. The
    // child's output events come in a later turn, so this line goes before its first frame.
    const open = { [PLUGIN_NATIVE_CHILD_OPEN_KEY]: { slot: slot.id, nonce, call } };
    this.#leg?.write(`${JSON.stringify(open)}\n`, () => undefined);
  }

  /**
   * Reads frames in one of two framings, by length header or by line, and passes both to `#relay`.
   * An output that ends while the child should be serving is a fault.
   */
  #read(child: LiveChild): void {
    const output = child.process.stdout;
    if (!output) return this.#blame(child, ' has no output channel');
    const closedEarly = (): void => this.#blame(child, ' closed its output early');
    output.on('end', closedEarly).on('error', closedEarly);
    if (child.slot.protocol.framing === 'content-length-rpc') {
      const reader = createNativeChildContentLengthReader(
        (text) => this.#relay(child, text),
        () => this.#blame(child, ': invalid Content-Length frame'),
      );
      output.on('data', reader.push).on('close', reader.dispose);
      return;
    }
    const { frameBytes } = PLUGIN_NATIVE_CHILD_LIMITS;
    let pending = '';
    output.setEncoding('utf8').on('data', (text: string) => {
      if (child.joined) return;
      const lines = (pending + text).split(/\r?\n/);
      // The last piece has no line break yet and waits for more text; it is empty when the text
      // ended with one.
      pending = lines.pop()!;
      for (const line of lines) if (line !== '') this.#relay(child, line);
      // The extra byte leaves room for a `\r` whose `\n` has not arrived, so a frame of exactly
      // the limit still passes.
      if (Buffer.byteLength(pending) > frameBytes + 1) this.#blame(child, `: a frame is at most ${frameBytes} bytes`);
    });
  }

  #relay(child: LiveChild, frame: string): void {
    // Tested for each frame, since a fault in one line stops the child while later lines of the
    // same chunk are still in the loop.
    if (child.joined) return;
    const violation = child.state.fromChild(frame);
    if (violation !== null) return this.#blame(child, `: ${violation}`);
    const address = JSON.stringify({ slot: child.slot.id, nonce: child.nonce });
    // As it was written, so that no number is rounded. In valid JSON a line break is only ever blank space.
    this.#leg?.write(`{"${ENVELOPE_KEY}":${address},"frame":${frame.replaceAll(/[\r\n]/g, ' ')}}\n`, () =>
      child.state.delivered('toSidecar', Buffer.byteLength(frame)),
    );
  }

  #toChild(child: LiveChild, frame: string): void {
    // The state judges the frame before it is written, and hears of its delivery in the same
    // measure, the UTF-8 bytes of the bare frame without its framing.
    const violation = child.state.fromSidecar(frame);
    if (violation !== null) return this.#blame(child, `: ${violation}`);
    const input = child.process.stdin;
    if (!input || input.destroyed) return this.#blame(child, ": the child's input is closed");
    const text =
      child.slot.protocol.framing === 'content-length-rpc' ? encodeNativeChildContentLength(frame) : `${frame}\n`;
    input.write(text, () => child.state.delivered('toChild', Buffer.byteLength(frame)));
  }

  #stopChild(child: LiveChild): Promise<void> {
    return (child.joined ??= this.#join(child));
  }

  /**
   * The order matters. The protocol is closed and the input ended first, so the child can finish
   * by itself within its grace time. Its files are cleaned up after the process tree was ended,
   * and the place is freed and the entry removed last, so `size` counts a child until then.
   */
  async #join({ slot, state, process, launch, releaseAdmission }: LiveChild): Promise<void> {
    state.close();
    process.stdin?.end();
    await endProcessTree(process, { graceMs: launch.stopGraceMs, confirmMs: KILL_CONFIRM_MS, label: launch.command });
    closeChildPipes(process);
    await this.#cleanUp(launch);
    releaseAdmission?.();
    this.#children.delete(slot.id);
  }

  async #cleanUp(launch: NativeChildLaunch): Promise<void> {
    await launch.cleanup().catch((error: unknown) => {
      console.error('[native-child] launch cleanup failed', error);
      // The disposal that this starts is not awaited here, because it may wait for this very
      // cleanup. As the error is caught, a failed cleanup does not keep `#join` from freeing the
      // place.
      this.#fail('native-child private launch cleanup failed');
    });
  }

  /** A child that the host is stopping can do nothing wrong any more. */
  #blame(child: LiveChild, fault: string): void {
    if (!child.joined) this.#fail(`native-child ${child.slot.id}${fault}`);
  }

  /**
   * Only the first fault is reported. The flag is set before anything else, so faults that follow
   * from the stopping change nothing.
   */
  #fail(reason: string): void {
    if (this.#hasFailed) return;
    this.#hasFailed = true;
    this.#ports.report?.(reason);
    void this.dispose();
    this.#leg?.stop(reason);
  }
}
