/*
 * Holds the images that a plugin generates during a transform until the preview has read them. A
 * stage is opened under the transform's request id, filled through checked base64 uploads, and
 * closed by settling, after which its images stay readable for a short while. The preview looks
 * them up by revision and handle through the source object.
 */
import { mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { PLUGIN_MARKDOWN_STAGING_LIMITS as LIMITS } from '#contracts/plugin-api/views/markdown/limits.ts';
import { pluginMarkdownStagedResourceIssue } from '#contracts/plugin-api/views/markdown/staged-resource.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { MarkdownResourceSource } from '../../../workbench/editor/preview/rules/registry.ts';

/** The preview takes what it draws when the answer arrives. */
const SETTLED_STAGE_MS = 1000;

interface Stage {
  /**
   * Joins the rule id and the transform's number, as in "toc-3", so equal numbers of different
   * rules stay apart.
   */
  readonly revision: string;
  readonly images: Map<string, Blob>;
  /** Present once the transform has ended. */
  cancelExpiry?: CancelTimer;
}

/** The images that one plugin's rules generate, by the transform that they are for. */
export class MarkdownStages {
  readonly #clock: Clock;
  readonly #stages = new Map<string, Stage>();

  readonly source: MarkdownResourceSource = {
    // A reference carries the revision and not the request id, hence the search. An expired stage
    // or an unknown handle gives undefined.
    read: ({ handle, revision }) =>
      this.#stages
        .values()
        .find((stage) => stage.revision === revision)
        ?.images.get(handle),
  };

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  open(requestId: string, ruleId: string, revision: number): void {
    this.#stages.set(requestId, { revision: `${ruleId}-${revision}`, images: new Map() });
  }

  stage(requestId: string, mime: string, base64: string): PluginRef {
    const stage = this.#stages.get(requestId);
    // A pending expiry marks the stage as closed: images can still be read, but no more can be
    // added.
    if (!stage || stage.cancelExpiry) throw new Error('markdown_staging_closed: no transform waits for this image');
    const issue = pluginMarkdownStagedResourceIssue(mime, base64);
    if (issue) throw new Error(`markdown_staging_invalid_resource: ${issue}`);
    if (stage.images.size >= LIMITS.resources) {
      throw new Error(`markdown_staging_limit_exceeded: a stage may hold ${LIMITS.resources} resources`);
    }
    const image = new Blob([Uint8Array.fromBase64(base64)], { type: mime });
    // The sum starts with the new image, so the limit is tested before it is stored. Reaching the
    // limit exactly is allowed.
    if (stage.images.values().reduce((bytes, { size }) => bytes + size, image.size) > LIMITS.bytes) {
      throw new Error(`markdown_staging_capacity_exceeded: a stage may hold ${LIMITS.bytes} bytes`);
    }
    const handle = mintPluginRefHandle();
    stage.images.set(handle, image);
    return { handle, revision: stage.revision };
  }

  settle(requestId: string): void {
    const stage = this.#stages.get(requestId);
    // An empty stage has nothing left to read and goes at once. An unknown id takes the same
    // branch harmlessly.
    if (!stage?.images.size) this.#stages.delete(requestId);
    else stage.cancelExpiry = this.#clock.after(SETTLED_STAGE_MS, () => this.#stages.delete(requestId));
  }

  clear(): void {
    for (const { cancelExpiry } of this.#stages.values()) cancelExpiry?.();
    this.#stages.clear();
  }
}
