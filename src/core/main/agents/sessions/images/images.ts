/** Images on their way to an agent: checked, kept as content of the task, and read again for the turn that sends them. */
import { AGENT_IMAGE_CONTENT_LIMITS as LIMITS } from '#contracts/plugin-api/media/agent-images.ts';
import { pluginVisualSniffMediaTypes } from '#contracts/plugin-api/media/sniffing.ts';
import type { UtilityRunner } from '#contracts/plugin-api/utility/protocol.ts';
import type { TaskContentRow } from '#contracts/shared/ai-tasks/content.ts';
import { AGENT_IMAGE_MEDIA_TYPES } from '#contracts/shared/ai-tasks/session-models.ts';
import type { ContentCurrency } from '../../content/currency.ts';
import type { ContentCaller } from '../../content/host.ts';
import { taskContentNamespace } from '../../content/namespace.ts';
import type { AgentTaskContentStore } from '../../content/store.ts';
import type { AgentSessionBinding } from '../contract.ts';
import type { SessionImageReference, SessionImages } from '../host/contract.ts';
import type { TurnImage } from '../providers/contract.ts';
import type { SessionAttachmentReader } from '../transport/contract.ts';

/** The calling plugin, as its resources and its content are kept. */
export interface ImageCaller extends ContentCaller {
  /**
   * Resources are looked up under this owner, while content is kept under the caller's `owner` and
   * `project`.
   */
  readonly windowOwnerId: string;
}

export interface SessionImagePorts {
  readonly resources: {
    read(ownerId: string, ref: unknown, installationId: string): Promise<Buffer>;
    recordOf(ownerId: string, ref: unknown, installationId: string): { readonly bytes: number; readonly name: string };
  };
  readonly decoder: UtilityRunner;
  readonly content: Pick<AgentTaskContentStore, 'stageTransferred' | 'readManyAsync'>;
  /** Throws once the session or its caller is another one. */
  readonly capture: (binding: AgentSessionBinding, current: () => void) => ImageCaller;
  /** At most so many bytes of a file in a root that the plugin holds. */
  readonly readProject: (
    binding: AgentSessionBinding,
    root: unknown,
    path: string,
    maxBytes: number,
    current: () => void,
  ) => Promise<Uint8Array>;
}

type ImageType = TurnImage['mediaType'];

const tooLarge = (): Error => new Error('agent_image_limit_exceeded');

/**
 * Goes by the bytes, not by a file name or a declared type. Only the first type that the sniffing
 * finds counts; when it finds none, nothing matches and this throws.
 */
function typeOf(bytes: Uint8Array): ImageType {
  const [found] = pluginVisualSniffMediaTypes(bytes);
  const type = AGENT_IMAGE_MEDIA_TYPES.find((known) => known === found);
  if (!type) throw new Error('agent_image_format_unsupported');
  return type;
}

/**
 * `stage` fetches an image, proves it and stores it; `verify` proves the stored bytes again;
 * `attachments.read` turns them into base64 for a turn. Each is handed a check of currency, which
 * goes along into the slow steps.
 */
export function createSessionImageComposition(ports: SessionImagePorts): SessionImages & {
  readonly attachments: SessionAttachmentReader;
} {
  const { resources, decoder, content, capture, readProject } = ports;

  /** Answers what the bytes are, once they are known to decode. */
  async function proven(bytes: Uint8Array, current: () => void): Promise<ImageType> {
    // Size and type are checked first, so the decoder gets no bytes that are over the limit or of
    // an unsupported type.
    if (bytes.length > LIMITS.bytes) throw tooLarge();
    const type = typeOf(bytes);
    const answer = await decoder.run({ operation: 'image.decode', bytes, options: {} });
    // The session may have changed during the decoding, so this is asked again before the answer
    // is used.
    current();
    if (!answer.ok) throw new Error('agent_image_unreadable');
    // A small file can unfold into a huge picture, so the pixels have a limit of their own: 4000
    // by 3000 counts as 12,000,000.
    if (Number(answer.facts['width']) * Number(answer.facts['height']) > LIMITS.pixels) throw tooLarge();
    return type;
  }

  async function bytesOf(
    reference: SessionImageReference,
    binding: AgentSessionBinding,
    { windowOwnerId, installationId }: ImageCaller,
    current: () => void,
  ): Promise<{ readonly bytes: Uint8Array; readonly name: string }> {
    if (reference.kind === 'project') {
      const { root, path } = reference;
      const bytes = await readProject(binding, root, path, LIMITS.bytes, current);
      // `art/logo.png` gives `logo.png`. A path that ends in a slash gives an empty name, which
      // `stage` stores as null.
      return { bytes, name: path.split('/').at(-1) ?? 'image' };
    }
    // The recorded size is looked at before the read, so a resource that is too large is refused
    // without being loaded. `proven` measures the real bytes afterwards.
    const { bytes: size, name } = resources.recordOf(windowOwnerId, reference.resource, installationId);
    if (size > LIMITS.bytes) throw tooLarge();
    return { bytes: await resources.read(windowOwnerId, reference.resource, installationId), name };
  }

  // The store takes a function that also carries a `signal`. The new arrow function keeps
  // `Object.assign` from writing that property onto the caller's own function.
  const currencyOf = (current: () => void): ContentCurrency => Object.assign(() => current(), { signal: undefined });

  // Reads all rows in one call. `verify` pairs the buffers with the rows by index, so the order
  // has to stay the same.
  async function readAttachments(
    binding: AgentSessionBinding,
    attachments: readonly TaskContentRow[],
    current: () => void,
  ): Promise<readonly Buffer[]> {
    const { ownerId, taskId, projectKey } = binding;
    const namespace = taskContentNamespace(ownerId, taskId, projectKey);
    return await content.readManyAsync(namespace, attachments, currencyOf(current));
  }

  return {
    stager: (binding, current) => ({
      async stage(reference) {
        // Comes first, so that a changed session or caller throws before anything is read.
        const caller = capture(binding, current);
        const { bytes, name } = await bytesOf(reference, binding, caller, current);
        const mediaType = await proven(bytes, current);
        // `typeOf` knows which formats are supported at all; this asks whether the session's
        // binding takes the one that was found.
        if (!binding.imageCapabilities.imageMediaTypes.includes(mediaType)) {
          throw new Error('agent_image_format_unsupported');
        }
        const namespace = taskContentNamespace(caller.owner, binding.taskId, caller.project);
        // Slashes, control characters and unpaired surrogates become spaces, so `a/b.png` is shown
        // as `a b.png`. The name is cut to 256 UTF-16 units, and an empty one becomes null.
        const displayName = name.replace(/[/\\\p{Cc}\p{Cs}]/gu, ' ').slice(0, 256) || null;
        const facts = await content.stageTransferred(namespace, bytes, { mediaType, displayName }, currencyOf(current));
        // These two stand after the spread, so they win over fields of the same name in `facts`.
        return { ...facts, slot: 'image', trust: 'user' };
      },
    }),
    async verify(binding, attachments, current) {
      // Proves one image after another; the first that fails ends the check.
      for (const [index, bytes] of (await readAttachments(binding, attachments, current)).entries()) {
        const mediaType = await proven(bytes, current);
        if (mediaType !== attachments[index]!.mediaType) throw new Error('agent_image_format_unsupported');
      }
    },
    attachments: {
      // Nothing is decoded here. The type is read from the bytes again and held against the
      // capabilities that come with this call, so an image that was staged under wider ones is
      // refused.
      async read({ binding, capabilities, attachments, assertCurrent }) {
        const images = await readAttachments(binding, attachments, assertCurrent);
        return images.map((bytes) => {
          const mediaType = typeOf(bytes);
          if (!capabilities.imageMediaTypes.includes(mediaType)) throw new Error('agent_image_format_unsupported');
          return { mediaType, base64: bytes.toString('base64') };
        });
      },
    },
  };
}
