/** The generated images of one rule's answer: planned before the answer is kept, adopted all or none when it wins. */
import { isRecord, isWholeNumber, membersOf } from '../../workers/argument-primitives/primitives.ts';
import { text } from '../../workers/argument-primitives/shapes.ts';
import { unknownMember } from '../closed.ts';
import { PLUGIN_MARKDOWN_STAGING_LIMITS } from './limits.ts';
import { refusal, unrefused, type PluginMarkdownRefusal, type Unrefused } from './refusal.ts';
import { pluginMarkdownAstIssue } from './tree.ts';

/**
 * Generated images pass through two steps. Planning checks the rows and adds up their sizes
 * without touching a scope; adoption reserves each entry of the plan, publishes the set and hands
 * back a release function. A refused plan may be passed on to adoption, which returns its reason
 * unchanged. Until release is called, the adoption's private list of reserved entries is the
 * record of what has to be closed.
 */
type StagingLimits = Readonly<Record<keyof typeof PLUGIN_MARKDOWN_STAGING_LIMITS, number>>;

export interface PluginMarkdownStagedResource {
  readonly handle: string;
  readonly revision: string;
  /**
   * The size that the row states; planning adds it up and measures nothing.
   */
  readonly bytes: number;
  readonly mime: string | null;
}

export type PluginMarkdownStagePlan =
  | Unrefused<{ staged: readonly PluginMarkdownStagedResource[]; bytes: number }>
  | PluginMarkdownRefusal;

/** `reserve` and `publish` refuse by answering false or by throwing. */
export interface PluginMarkdownStagingScope {
  reserve(entry: PluginMarkdownStagedResource): unknown;
  publish(staged: readonly PluginMarkdownStagedResource[]): unknown;
  /**
   * The answer is ignored, and a throw does not keep the other entries from being closed.
   */
  close(entry: PluginMarkdownStagedResource): unknown;
}

export type PluginMarkdownAdoption =
  | Unrefused<{ adopted: readonly PluginMarkdownStagedResource[]; release(): number }>
  | PluginMarkdownRefusal;

export function planPluginMarkdownStaging(request: {
  readonly generated: unknown;
  readonly limits?: StagingLimits;
}): PluginMarkdownStagePlan {
  const { generated, limits = PLUGIN_MARKDOWN_STAGING_LIMITS } = request;
  if (!Array.isArray(generated)) return refusal('markdown_staging_invalid_resource', 'a stage is a list');
  if (generated.length > limits.resources) {
    return refusal('markdown_staging_limit_exceeded', `a stage may hold ${limits.resources} resources`);
  }
  const staged: PluginMarkdownStagedResource[] = [];
  let total = 0;
  for (const row of generated) {
    const issue = resourceIssue(row, limits);
    if (issue) return refusal('markdown_staging_invalid_resource', issue);
    const { handle, revision, bytes, mime } = row as PluginMarkdownStagedResource;
    // The handle alone must be unique; another revision does not make it a second resource. The
    // scan stays short because the list's length was limited above.
    if (staged.some((entry) => entry.handle === handle)) {
      return refusal('markdown_staging_duplicate_handle', `${handle} is staged twice`);
    }
    total += bytes;
    // A total equal to the limit still fits: under a limit of 100, rows of 60 and 40 pass, and a
    // further 1 is refused.
    if (total > limits.bytes) {
      return refusal('markdown_staging_capacity_exceeded', `a stage may hold ${limits.bytes} bytes`);
    }
    // A frozen copy, so later changes to the generated row do not reach the plan.
    staged.push(Object.freeze({ handle, revision, bytes, mime: mime ?? null }));
  }
  return unrefused({ staged: Object.freeze(staged), bytes: total });
}

function resourceIssue(row: unknown, limits: StagingLimits): string | null {
  if (!isRecord(row)) return 'every staged resource is an object';
  const stranger = unknownMember(row, ['handle', 'revision', 'bytes', 'mime']);
  if (stranger !== undefined) return `a staged resource has no field ${stranger}`;
  const { handle, revision, bytes, mime } = row;
  // Wraps the pair in an image node, so that a staged resource obeys the same rules as an image in
  // the tree.
  const nodeIssue = pluginMarkdownAstIssue({ type: 'image', resource: { handle, revision } });
  if (nodeIssue) return nodeIssue;
  if (!text(1, limits.handleLength)(handle)) return `a handle is 1 to ${limits.handleLength} long`;
  if (typeof revision !== 'string' || revision === '') return 'a staged resource carries the revision it was made for';
  if (!isWholeNumber(bytes)) return 'a staged resource must say how large it is';
  return mime === undefined || text(1, 255)(mime) ? null : 'a media type is short text';
}

/** A failed adoption leaves nothing reserved. */
export function adoptPluginMarkdownStaging(
  plan: PluginMarkdownStagePlan,
  options: { readonly scope: PluginMarkdownStagingScope },
): PluginMarkdownAdoption {
  const { reason, detail, staged: planned } = membersOf(plan);
  // Covers a refused plan and a malformed one; only the latter gets the default reason and
  // sentence.
  if (reason || !Array.isArray(planned)) {
    return refusal(
      typeof reason === 'string' ? reason : 'markdown_staging_invalid_resource',
      typeof detail === 'string' ? detail : 'a refused stage adopts nothing',
    );
  }
  const staged: readonly PluginMarkdownStagedResource[] = planned;
  const scope = options?.scope;
  const reserved: PluginMarkdownStagedResource[] = [];

  function release(): number {
    // Emptying the list first makes release repeatable: after three reservations the first call
    // closes the third, second and first and returns 3, the next returns 0. The count includes
    // entries whose close failed.
    const entries = reserved.splice(0).reverse();
    for (const entry of entries) succeeds(() => scope.close(entry));
    return entries.length;
  }

  function fail(sentence: string): PluginMarkdownRefusal {
    release();
    return refusal('markdown_staging_adoption_failed', sentence);
  }

  // Tested before the first reservation, `close` included, so nothing is reserved that could not
  // be given back.
  if (!(['reserve', 'publish', 'close'] as const).every((name) => typeof scope?.[name] === 'function')) {
    return fail('a preview scope reserves, publishes and closes');
  }
  for (const entry of staged) {
    if (!succeeds(() => scope.reserve(entry))) return fail(`${entry.handle} could not be reserved`);
    // Recorded only after success, so an entry that the scope refused is not closed.
    reserved.push(entry);
  }
  if (!succeeds(() => scope.publish(staged))) return fail('the preview scope refused the set');
  return unrefused({ adopted: staged, release });
}

function succeeds(step: () => unknown): boolean {
  try {
    // Only false is a refusal; a step that returns nothing has succeeded. The result is not
    // awaited, so a scope has to answer synchronously.
    return step() !== false;
  } catch {
    return false;
  }
}
