/** A new build may bring another catalogue of the product's services. The installed packages meet it as an update. */
import path from 'node:path';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  pluginServiceCatalogueDigest,
  pluginServiceCatalogueIssue,
  type PluginServiceCataloguePlan as Plan,
} from '#core/shared/plugin-api/services/catalogue.ts';
import { VersionedDocumentStore } from '../../../filesystem/durable/versioned-document-store.ts';
import type { ProductCatalogueTransition } from '../installation/graph/contract.ts';
import { taggedFormatVersion } from './format-tag.ts';
import { MAX_CATALOGUE_HISTORY_BYTES } from './limits.ts';
import { type InstallationRow, PRODUCT_UPDATE_ROW_ID, productUpdateOffers } from './rules/candidates.ts';

export const PRODUCT_CATALOGUE_HISTORY_FILENAME = 'plugin-product-catalogue.json';
const FORMAT = 'plugin-product-catalogue@1';
/** The new build runs already: what it no longer offers is gone, and each call of it is refused. Nothing else stops. */
const LOSSES: readonly unknown[] = ['update_consumer_broken', 'compatibility_impact'];
/**
 * Two to 81 characters: a small letter, then 1 to 80 small letters, digits or underscores.
 * `update_refused` passes, a sentence with spaces doesn't.
 */
const REASON = /^[a-z][a-z0-9_]{1,80}$/;

/** The catalogue that the installed packages last ran with. */
export interface ProductCatalogueHistory {
  readonly format: string;
  readonly plan: Plan;
  readonly digest: string;
}

export class ProductCatalogueTransitionError extends Error {
  override readonly name = 'ProductCatalogueTransitionError';
  readonly code: string;
  readonly phase: string;
  readonly reason: string;

  /**
   * The reason may be any value. What doesn't match `REASON` becomes `update_refused`, so no free
   * text gets into the message or into `reason`.
   */
  constructor(code: string, phase: string, reason: unknown) {
    const told = typeof reason === 'string' && REASON.test(reason) ? reason : 'update_refused';
    super(`${code}: ${phase}: ${told}`);
    this.code = code;
    this.phase = phase;
    this.reason = told;
  }
}

export function historicalDocument(file: string): VersionedDocumentStore<ProductCatalogueHistory> {
  return new VersionedDocumentStore({
    file,
    maxBytes: MAX_CATALOGUE_HISTORY_BYTES,
    mode: 0o600,
    schema: { version: 1, storedVersion: taggedFormatVersion('plugin-product-catalogue'), parse: parseHistory },
  });
}

/**
 * Answers the store's value when the file is absent or current. For any other status the text is
 * parsed again just to name the failure: what isn't JSON is unreadable, the rest is invalid.
 */
export function readHistorical(file: string): ProductCatalogueHistory | null {
  const { status, text, value } = historicalDocument(file).read();
  if (status === 'absent' || status === 'current') return value;
  try {
    JSON.parse(text ?? '');
  } catch {
    throw new Error('product_catalogue_history_unreadable');
  }
  throw new Error('product_catalogue_history_invalid');
}

/** Whether every service that a package has pinned is offered again as it was. */
export function unchangedPins(
  previous: Pick<Plan, 'entries'>,
  next: Pick<Plan, 'entries'>,
  installed: readonly Pick<InstallationRow, 'pluginId' | 'needs'>[],
): boolean {
  // The digest covers this one entry, so changes elsewhere in the catalogue don't count. Undefined
  // when the plan has no entry with exactly this coordinate and contract digest.
  const offered = ({ entries }: Pick<Plan, 'entries'>, id: string): string | undefined => {
    const entry = entries.find(({ coordinate, contractDigest }) => `${coordinate}@${contractDigest}` === id);
    return entry && pluginServiceCatalogueDigest([entry]);
  };
  // A pin passes if the previous plan didn't offer it either, as nothing is lost then, or if both
  // plans give its entry the same digest. One that was offered and is absent from `next` fails.
  return installed
    .filter(({ pluginId }) => pluginId !== PRODUCT_UPDATE_ROW_ID)
    .flatMap(({ needs = [] }) => needs.filter(({ kind }) => kind === 'product'))
    .every(({ id }) => [undefined, offered(next, id)].includes(offered(previous, id)));
}

/** The history moves on only when the transition is through; a refused one is tried again from the same plan. */
export async function revalidateProductServiceCatalogue(input: ProductCatalogueTransition): Promise<void> {
  const { next, bootstrapPrevious, trustedHistoricalPlans } = input;
  if (!isSignedPlan(next)) throw refused('plan', 'product_catalogue_invalid');
  const file = path.join(input.userDataDir, PRODUCT_CATALOGUE_HISTORY_FILENAME);
  // `readHistorical` throws synchronously; `Promise.try` makes a rejection of it, so that an
  // unreadable history counts as none.
  const history = await Promise.try(readHistorical, file).catch(goOnWithoutHistory);
  const digest = pluginServiceCatalogueDigest(next);
  // Both must match: the same digest under another generation still goes on, so that the new plan
  // gets recorded.
  if (history?.digest === digest && history.plan.generation === next.generation) return;

  const trusted = [bootstrapPrevious, ...trustedHistoricalPlans].filter((plan) => plan !== next);
  // Where the input has a plan of the stored generation, that one is preferred to the copy in the
  // file. Without a history the bootstrap plan is the previous one.
  const stored = history && (trusted.find((plan) => plan.generation === history.plan.generation) ?? history.plan);
  const previous = stored ?? bootstrapPrevious;
  const record = async (): Promise<void> => {
    const result = await historicalDocument(file).publish(
      `${JSON.stringify({ format: FORMAT, plan: next, digest })}\n`,
    );
    // `publish` answers a failure instead of throwing it; the throw lets the callers' `catch`
    // treat both alike.
    if (!result.ok) throw new Error(result.code);
  };
  if (previous === next || unchangedPins(previous, next, input.installations()))
    await record().catch(goOnWithoutHistory);
  else await passBarrier(input, previous, record);
}

/**
 * Takes the product's row through one operation: admit, barrier, record, commit, release. The
 * previous plan is in use from before admission until the `finally`. A refusal abandons the
 * operation and leaves the history as it was.
 */
async function passBarrier(
  input: ProductCatalogueTransition,
  previous: Plan,
  record: () => Promise<void>,
): Promise<void> {
  const { opId, next, coordinator } = input;
  const pluginId = PRODUCT_UPDATE_ROW_ID;
  input.usePrevious(previous);
  try {
    const offers = productUpdateOffers({ hostServices: next.entries });
    const refusal = coordinator.admit(opId, pluginId, { pluginId, offers });
    if (refusal || !(await coordinator.barrier(opId))) {
      const reason = refusal?.code ?? coordinator.refusalOf(opId)?.code;
      if (!LOSSES.includes(reason)) throw refused(refusal ? 'admission' : 'barrier', reason);
      console.error('[plugins] installed plugins lose services that this version no longer offers');
      // A mere loss of services doesn't stop the new build. The operation is dropped, yet the plan
      // is recorded, or the next start would meet the same loss again.
      coordinator.abandon(opId);
      await record().catch(goOnWithoutHistory);
      return;
    }
    await record().catch(goOnWithoutHistory);
    coordinator.committing(opId);
  } catch (error) {
    coordinator.abandon(opId);
    throw error;
  } finally {
    input.usePrevious(null);
  }
  // Runs after the `finally`, so the previous plan is out of use by now. The early return for
  // losses doesn't get here.
  await coordinator.released(opId);
}

/** A history that can't be read or written must not keep every plugin from running. Its file is left as it is. */
function goOnWithoutHistory(error: unknown): null {
  console.error('[plugins] the history of the product catalogue is not available:', error);
  return null;
}

function refused(phase: string, reason: unknown): Error {
  return new ProductCatalogueTransitionError('product_catalogue_transition_refused', phase, reason);
}

function isSignedPlan(plan: unknown): plan is Plan {
  return membersOf(plan)['signed'] === true && pluginServiceCatalogueIssue(plan) === null;
}

/**
 * Text that isn't JSON throws. Another format, a plan that fails its check or a digest that
 * doesn't match the recomputed one gives null.
 */
function parseHistory(text: string): ProductCatalogueHistory | null {
  const { format, plan, digest } = membersOf(JSON.parse(text));
  if (format !== FORMAT || !isSignedPlan(plan)) return null;
  return digest === pluginServiceCatalogueDigest(plan) ? { format, plan, digest } : null;
}
