/** Decodes the files that a plugin may read. What it holds for one plugin in one window, no other can name. */
import { randomBytes } from 'node:crypto';
import { basename } from 'node:path';
import { PLUGIN_DECODER_IMAGE_LIMITS, PLUGIN_DECODER_STORE_LIMITS } from '#contracts/plugin-api/decoder/limits.ts';
import {
  isDecoderToken,
  type DecodedImageAnswer,
  type DecodedPdfAnswer,
  type DecodedPdfVerb,
  type DecoderFailure,
  type ImageDecodeRequest,
  type OpenedPdf,
} from '#contracts/plugin-api/decoder/records.ts';
import { NO_BYTES } from '#contracts/plugin-api/utility/program.ts';
import {
  MAX_PLUGIN_UTILITY_DEADLINE_MS,
  MAX_PLUGIN_UTILITY_OPTION_LENGTH,
  utilityRefusal,
  type UtilityOptions,
  type UtilityOutcome,
  type UtilityRunner,
  type UtilityTask,
} from '#contracts/plugin-api/utility/protocol.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  listOf,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import type { ShellWindow } from '#contracts/shared/shell/index.ts';
import type { FileAccess } from '../../../filesystem/access/file-access.ts';
import { assertPathFileCurrent, authorizeFor, controlOf } from '../../../filesystem/effects/actor.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { withAuthorizedFileChunks } from '../../../filesystem/reads/authorized-read.ts';
import type { PluginFileActor } from '../../resources/contract.ts';
import type { PluginDecoderContainers } from './container.ts';
import { pdfLinkItems, pdfOutlineTree, pdfTextItems } from './pdf-answers.ts';

export interface PluginDecoderPorts {
  readonly access: FileAccess;
  readonly lanes: UtilityRunner;
  readonly containers: Pick<PluginDecoderContainers, 'printPluginDecoderContainer'>;
}

type Holder = Pick<PluginFileActor, 'ownerId' | 'installationId'>;

/** Far more than the page keeps. The oldest names are forgotten, as the page has forgotten what they named. */
const MAX_HELD_NAMES = 256;
const { maxStagedBytes, storeBytes, partBytes } = PLUGIN_DECODER_STORE_LIMITS;
const BUSY = utilityRefusal('decoder_capacity_exceeded', 'The decoder holds as much as it may; try again');
const INVALID = utilityRefusal('utility_reply_invalid', 'The decoder sent an invalid answer');
const UNKNOWN_DOCUMENT = utilityRefusal('pdf_document_unknown', 'That document is not open');
const LISTS = { text: pdfTextItems, links: pdfLinkItems, outline: pdfOutlineTree };

const areImageFacts = shape({
  mediaType: text(1, 64),
  alpha: optional(oneOf(true, false)),
  color: text(0, 64),
  width: wholeNumber(),
  height: wholeNumber(),
  rasterWidth: wholeNumber(1),
  rasterHeight: wholeNumber(1),
  frames: wholeNumber(1, PLUGIN_DECODER_IMAGE_LIMITS.maxFrames),
  durationMs: wholeNumber(),
  delays: optional(listOf(wholeNumber(1), 1, PLUGIN_DECODER_IMAGE_LIMITS.maxFrames)),
  plays: optional(wholeNumber()),
  vector: oneOf(true, false),
  outputBytes: wholeNumber(1),
  parts: wholeNumber(1, PLUGIN_DECODER_IMAGE_LIMITS.maxOutputBytes / partBytes),
  token: text(0, 32),
});

function newName(): string {
  return randomBytes(16).toString('hex');
}

/** What the page holds for plugins, under names of the host's own. */
class Holdings<Value> {
  readonly #held = new Map<string, Holder & { readonly value: Value }>();

  add({ ownerId, installationId }: Holder, value: Value): string {
    const name = newName();
    this.#held.set(name, { ownerId, installationId, value });
    if (this.#held.size > MAX_HELD_NAMES) this.#held.delete(this.#held.keys().next().value!);
    return name;
  }

  find({ ownerId, installationId }: Holder, name: string): Value | undefined {
    const held = this.#held.get(name);
    return held?.ownerId === ownerId && held.installationId === installationId ? held.value : undefined;
  }

  delete(name: string): void {
    this.#held.delete(name);
  }

  /** Of one installation in a window, or of all there. */
  take(ownerId: string, installationId?: string): Value[] {
    return [...this.#held]
      .filter(([, held]) => held.ownerId === ownerId && (installationId ?? held.installationId) === held.installationId)
      .map(([name, { value }]) => (this.#held.delete(name), value));
  }
}

export class PluginDecoderService {
  readonly #ports: PluginDecoderPorts;
  readonly #images = new Holdings<{ readonly token: string; readonly parts: number }>();
  readonly #documents = new Holdings<{ readonly doc: string; readonly title: string }>();
  /** Of the files that are in the host's memory on their way to the page. */
  #travellingBytes = 0;
  #isPrinting = false;

  constructor(ports: PluginDecoderPorts) {
    this.#ports = ports;
  }

  async renderImage(
    actor: PluginFileActor,
    path: string,
    request: ImageDecodeRequest,
  ): Promise<DecodedImageAnswer | DecoderFailure> {
    const task = { operation: 'image.render', options: { maxPixels: request.maxPixels } };
    const { outcome, size } = await this.#decodeFile(actor, path, request.maxBytes, task);
    assertPathFileCurrent(actor);
    if (!outcome.ok) return outcome;
    const facts: unknown = outcome.facts;
    if (!areImageFacts(facts)) return INVALID;
    const { outputBytes: _length, alpha = null, delays = [0], plays = 0, ...rest } = facts;
    const token = facts.parts > 1 ? this.#images.add(actor, facts) : '';
    return { ok: true, ...rest, alpha, delays, plays, token, bytes: size, first: outcome.bytes };
  }

  async imagePart(actor: PluginFileActor, name: string, index: number): Promise<Uint8Array | DecoderFailure> {
    const image = this.#images.find(actor, name);
    if (!image) return utilityRefusal('decoder_token_unknown', 'That decoder token is unknown or expired');
    const outcome = await this.#run('blob.part', { token: image.token, index });
    if (outcome.ok && index === image.parts - 1) this.#images.delete(name);
    assertPathFileCurrent(actor);
    return outcome.ok ? outcome.bytes : outcome;
  }

  async openPdf(
    actor: PluginFileActor,
    path: string,
    password: string | null | undefined,
  ): Promise<OpenedPdf | DecoderFailure> {
    // No revision of the format reads more than 127 bytes of a password.
    const options = password ? { password: password.slice(0, MAX_PLUGIN_UTILITY_OPTION_LENGTH) } : {};
    const { outcome, size, mtime } = await this.#decodeFile(actor, path, maxStagedBytes, {
      operation: 'pdf.open',
      options,
    });
    if (!outcome.ok) return outcome;
    const { doc, pages } = outcome.facts;
    if (!isDecoderToken(doc) || !isWholeNumber(pages)) return INVALID;
    try {
      assertPathFileCurrent(actor);
    } catch (error) {
      void this.#run('pdf.close', { doc });
      throw error;
    }
    return { ok: true, handle: this.#documents.add(actor, { doc, title: basename(path) }), pages, bytes: size, mtime };
  }

  async callPdf(
    actor: PluginFileActor,
    handle: string,
    verb: DecodedPdfVerb,
    options: UtilityOptions = {},
  ): Promise<DecodedPdfAnswer | DecoderFailure> {
    const held = this.#documents.find(actor, handle);
    if (!held) return UNKNOWN_DOCUMENT;
    const outcome = await this.#run(`pdf.${verb}`, { ...options, doc: held.doc });
    if (!outcome.ok && outcome.code === UNKNOWN_DOCUMENT.code) this.#documents.delete(handle);
    assertPathFileCurrent(actor);
    if (!outcome.ok || verb === 'render') return outcome;
    if (verb === 'page' || verb === 'meta') return { ok: true, facts: outcome.facts };
    const data = LISTS[verb](outcome.bytes);
    return data ? { ok: true, facts: outcome.facts, data } : INVALID;
  }

  /** One at a time: the page holds the pictures of one print. */
  async printPdf(
    actor: PluginFileActor,
    handle: string,
    window: ShellWindow | undefined,
  ): Promise<{ readonly ok: true } | DecoderFailure> {
    const held = this.#documents.find(actor, handle);
    if (!held) return UNKNOWN_DOCUMENT;
    if (this.#isPrinting) return utilityRefusal(BUSY.code, 'Another document is being printed');
    const printId = newName();
    this.#isPrinting = true;
    try {
      const prepared = await this.#run('pdf.print', { doc: held.doc, printId }, MAX_PLUGIN_UTILITY_DEADLINE_MS);
      assertPathFileCurrent(actor);
      if (!prepared.ok) return prepared;
      const printed = await this.#ports.containers.printPluginDecoderContainer(printId, { title: held.title, window });
      return printed.ok ? printed : utilityRefusal('pdf_print_not_done', printed.reason);
    } finally {
      await this.#run('pdf.print-release', {});
      this.#isPrinting = false;
    }
  }

  async closePdf(holder: Holder, handle: string): Promise<void> {
    const held = this.#documents.find(holder, handle);
    if (!held) return;
    this.#documents.delete(handle);
    await this.#run('pdf.close', { doc: held.doc });
  }

  /** Gives up what is held for a window, or for one installation in it. */
  async forget(ownerId: string, installationId?: string): Promise<void> {
    this.#images.take(ownerId, installationId);
    for (const { doc } of this.#documents.take(ownerId, installationId)) await this.#run('pdf.close', { doc });
  }

  #run(operation: string, options: UtilityOptions, deadlineMs?: number): Promise<UtilityOutcome> {
    return this.#ports.lanes.run({ operation, bytes: NO_BYTES, options, ...(deadlineMs && { deadlineMs }) });
  }

  /** A file that the plugin may not read, or that is not there, rejects as in any other read. */
  async #decodeFile(actor: PluginFileActor, path: string, maxBytes: number, task: Omit<UtilityTask, 'bytes'>) {
    const authorize = authorizeFor(this.#ports.access, actor, 'read');
    const refused = (outcome: UtilityOutcome) => ({ outcome, size: 0, mtime: 0 });
    let reserved = 0;
    try {
      const limit = Math.min(maxBytes, maxStagedBytes);
      const { value: chunks, stat } = await withAuthorizedFileChunks(
        path,
        authorize,
        limit,
        controlOf(actor),
        async (read, size) => {
          if (this.#travellingBytes + size > storeBytes) return null;
          this.#travellingBytes += reserved = size;
          return read(size);
        },
      );
      if (!chunks) return refused(BUSY);
      const outcome = await this.#ports.lanes.run({ ...task, bytes: Buffer.concat(chunks) });
      return { outcome, size: reserved, mtime: stat.mtimeMs };
    } catch (error) {
      if (errorCode(error) !== 'EFBIG') throw error;
      return refused(utilityRefusal('resource_decode_limit', 'The file is over the size limit'));
    } finally {
      this.#travellingBytes -= reserved;
    }
  }
}
