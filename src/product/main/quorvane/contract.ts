/** The provider package's description of the service, held for one call or question. */
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { compileServiceValueSchema } from '#contracts/plugin-api/services/wire/schema.ts';
import { parseStrictJson } from '#contracts/shared/json/index.ts';
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import type { HostServiceGrant } from '#core/main/plugin-host/services/authority/host-service-broker.ts';
import {
  codedError,
  type HostCodec,
  type HostCodecPool,
  type HostDescriptorAddress,
  type HostPackageCaptures,
} from '#core/main/plugin-host/services/contract.ts';
import { guardedCodec } from '#core/main/plugin-host/services/host-sources.ts';
import { HOST_CODEC_DEADLINE_MS, PRODUCT_HOST_SOURCE_PARSE_LIMITS } from '#core/main/plugin-host/services/limits.ts';
import type { PluginHostDeploymentLock } from './deployment-lock.ts';
import {
  admittedContractDigests,
  compileProductHostContract,
  type DeploymentBinding,
  PRODUCT_HOST_CONTRACT_SCHEMA,
  type ProductHostAdapter,
  type ProductHostContract,
  type QuorvaneOperation,
} from './descriptor.ts';

/**
 * What the two later steps need of a captured contract: projectHostBinding reads project, and
 * dispatchProductDeploymentLease reads deployment.
 */
export interface ProductBindingRecipe {
  readonly provider: HostDescriptorAddress;
  readonly project: ProductHostAdapter['project'];
  readonly deployment: DeploymentBinding;
}

/**
 * Everything here comes from one reading of the descriptor, so binding, adapter and contract agree
 * with each other. Code that waits in between calls assertCurrent again before it relies on them.
 */
export interface CapturedProductHostContract {
  readonly binding: ProductBindingRecipe;
  readonly adapter: ProductHostAdapter;
  readonly contract: ProductHostContract;
  readonly codec: HostCodec;
  /** Throws once the provider package is no longer the one that was read. */
  readonly assertCurrent: () => void;
  /**
   * True for a grant of this coordinate that pins the current contract's digest or one of the
   * former digests the asset lists.
   */
  readonly admits: (grant: Pick<HostServiceGrant, 'catalog' | 'contractDigest'>) => boolean;
  /**
   * Null for an id that the contract does not have. An id finds one operation at most, since
   * compileProductHostContract refuses duplicates.
   */
  readonly policy: (operationId: string) => QuorvaneOperation | null;
}

/** The storages that a project's calls address. */
export interface ProjectBinding {
  /** Empty when the project has none. */
  readonly primary: string;
  /**
   * Holds neither the primary storage, a name twice, nor a name that is absent from the person's
   * setting, and is empty whenever primary is.
   */
  readonly references: readonly string[];
}

export type ReadPluginConfig = (pluginId: string) => Readonly<Record<string, unknown>>;

function refused(): Error {
  return codedError('product_host_contract_refused');
}

/** Null for a host service of another kind. */
export function captureProductHostContract(
  grant: Pick<HostServiceGrant, 'catalog' | 'contractDigest'>,
  packages: HostPackageCaptures,
  pool: HostCodecPool,
): CapturedProductHostContract | null {
  const { productHost } = packages.composition;
  // A catalogue name that is not ours is an ordinary answer of null. Past this line the grant is
  // for this product, so each mismatch throws instead.
  if (!productHost?.identities.some(({ coordinate }) => coordinate === grant.catalog)) return null;
  const { pluginId, descriptorId } = productHost.provider;
  const source = packages.captureHostDescriptor(pluginId, descriptorId);
  if (source?.descriptor.schema !== PRODUCT_HOST_CONTRACT_SCHEMA) throw refused();
  const assertCurrent = (): void => source.assertCurrent();
  // Checked before the bytes are parsed and once more after the codec is obtained, so that a
  // package replaced in between yields no mixed capture.
  assertCurrent();
  const asset = compileProductHostContract(parseStrictJson(source.bytes, PRODUCT_HOST_SOURCE_PARSE_LIMITS));
  const { provider, adapter, contract } = asset;
  const digests = admittedContractDigests(asset);
  const admits: CapturedProductHostContract['admits'] = ({ catalog, contractDigest }) =>
    catalog === contract.coordinate && digests.includes(contractDigest);
  // The document has to name the same plugin and descriptor that it was fetched under. The grant
  // must also pin a digest that this document admits, or a plugin would run against a contract
  // other than the one it was granted.
  if (provider.pluginId !== pluginId || provider.descriptorId !== descriptorId || !admits(grant)) throw refused();
  const { project, deployment } = adapter;
  const codec = guardedCodec(pool(pluginId, source.descriptor.codecId ?? ''), assertCurrent);
  assertCurrent();
  return Object.freeze({
    binding: Object.freeze({ provider, project, deployment }),
    adapter,
    contract,
    codec,
    assertCurrent,
    admits,
    policy: (operationId: string) => contract.operations.find(({ id }) => id === operationId) ?? null,
  });
}

function isName(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}

/** The names that the person has written into the setting; none when it is no list of names. */
function declaredReferences(source: string | null, recipe: ProductBindingRecipe['project']): readonly string[] {
  // The length is tested before parsing, so the cost of JSON.parse stays bounded by
  // maxSourceChars. An absent setting counts as no references.
  if (source === null || source.length > recipe.maxSourceChars) return [];
  let declared: unknown;
  try {
    declared = JSON.parse(source);
  } catch {
    return [];
  }
  const pattern = new RegExp(recipe.namePattern, 'u');
  if (!Array.isArray(declared) || declared.length > recipe.maxReferences) return [];
  // All or nothing: a single entry that is no string or breaks namePattern empties the whole list.
  // With ["shed", 7] the result is [], not ["shed"].
  return declared.every((name) => isName(name, pattern)) ? (declared as string[]) : [];
}

/** The provider's program reads the settings; nothing that it adds to them is taken. */
export async function projectHostBinding(
  captured: Pick<CapturedProductHostContract, 'binding' | 'codec' | 'assertCurrent'>,
  readConfig: () => Readonly<Record<string, unknown>>,
): Promise<ProjectBinding> {
  const recipe = captured.binding.project;
  const { primarySetting, referencesSetting, codecOperation, maxReferences } = recipe;
  const unproved = (): Error => codedError('product_project_binding_refused');
  const rawOf = (): [unknown, unknown] => {
    const config = readConfig();
    return [config[primarySetting], config[referencesSetting]];
  };
  // The raw values are kept, not the cleaned ones below, so that the comparison after the wait
  // notices a change even between two values that both count as unset.
  const raw = rawOf();
  const primary = typeof raw[0] === 'string' ? raw[0] : '';
  const source = typeof raw[1] === 'string' ? raw[1] : null;
  const bytes = new TextEncoder().encode(JSON.stringify({ primary, references: source }));
  captured.assertCurrent();
  // The input holds the person's settings and is overwritten whether the run succeeds or fails.
  const reply = await captured.codec
    .run({ operation: codecOperation, bytes, deadlineMs: HOST_CODEC_DEADLINE_MS })
    .finally(() => bytes.fill(0));
  if (!reply.ok) throw unproved();
  try {
    captured.assertCurrent();
    const now = rawOf();
    // Settings may change while the codec runs. An answer computed from the old ones would address
    // a storage that the project no longer names, so it is refused instead of used.
    if (now[0] !== raw[0] || now[1] !== raw[1]) throw unproved();
    const answer: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(reply.bytes));
    const { references } = isRecord(answer) ? answer : {};
    // The reply may hold exactly the two members and no facts, and it must repeat primary
    // unchanged. Sorting the keys makes their order irrelevant.
    const isWhole =
      isRecord(answer) &&
      Object.keys(reply.facts).length === 0 &&
      Object.keys(answer).toSorted().join() === 'primary,references' &&
      answer['primary'] === primary;
    if (!isWhole || !Array.isArray(references) || references.length > maxReferences) throw unproved();
    // A set smaller than the list means a duplicate. References without a primary storage are
    // refused too.
    if (new Set(references).size < references.length || (primary === '' && references.length > 0)) throw unproved();
    const declared = declaredReferences(source, recipe);
    // The codec may leave names out but not add any. For primary "garden" and the setting
    // ["shed","garden"], the answer ["shed"] passes, while ["garden"] or ["house"] is refused. The
    // cast is harmless, because a value that is no string is not found among the declared names.
    if (!references.every((name) => name !== primary && declared.includes(name as string))) throw unproved();
    return Object.freeze({ primary, references: Object.freeze(references as string[]) });
  } finally {
    reply.bytes.fill(0);
  }
}

/**
 * Serves an operation that the contract binds to the lease. The input has to fit the package's own
 * request schema, and the lock then answers by itself.
 */
export async function dispatchProductDeploymentLease(
  lock: Pick<PluginHostDeploymentLock, 'acquire' | 'release'>,
  captured: Pick<CapturedProductHostContract, 'binding' | 'assertCurrent'>,
  action: string,
  input: unknown,
  installationId: string,
): Promise<HostServiceCallOutcome> {
  const { binding, assertCurrent } = captured;
  assertCurrent();
  const { deployment } = binding;
  if (!compileServiceValueSchema(deployment.request).validate(input)) {
    throw new TypeError('Product deployment lease input is invalid');
  }
  // Each action other than 'acquire' releases. The descriptor allows just these two words, so
  // callers should pass an action taken from it.
  return action === 'acquire'
    ? await lock.acquire(installationId, deployment, assertCurrent)
    : await lock.release(installationId);
}
