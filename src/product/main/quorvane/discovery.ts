/** Finding the service: by what it announces in the home directory, or at the address that the person has set. */
import { createHash } from 'node:crypto';
import path from 'node:path';
import {
  type ProductHostRemotePolicy,
  productHostRemoteOrigin,
} from '#contracts/plugin-api/services/product-host-remote.ts';
import { errorCode, fileError } from '#core/main/filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '#core/main/filesystem/reads/authorized-read.ts';
import type { HostCodec } from '#core/main/plugin-host/services/contract.ts';
import { HOST_CODEC_DEADLINE_MS } from '#core/main/plugin-host/services/limits.ts';
import type { CapturedProductHostContract, ReadPluginConfig } from './contract.ts';
import { DISCOVERY_MAX_BYTES, PORT_FROM, PORT_TO } from './limits.ts';

export interface QuorvaneDiscovery {
  /**
   * Within the range that the contract, or failing that the limits, allows.
   */
  readonly port: number;
  /** Whoever asked overwrites it. */
  readonly token: Uint8Array;
  /**
   * A digest over what was found, token included, so a new token gives a new revision without the
   * token being shown.
   */
  readonly sourceRevision: string;
}

export interface RemoteQuorvaneDiscovery extends Omit<QuorvaneDiscovery, 'port'> {
  readonly origin: string;
}

export type DiscoveryState =
  | { readonly state: 'ready'; readonly sourceRevision: string }
  | { readonly state: 'malformed' | 'not-running' | 'unavailable' };

export type DiscoveryRecipe = Pick<CapturedProductHostContract, 'adapter' | 'contract' | 'assertCurrent'>;

/** For a service that no package describes. */
export const PRODUCT_HOST_TRANSPORT = Object.freeze({
  discoveryFile: '.quorvane/service.json',
  discoveryDomain: 'vorn.quorvane.discovery.v1',
  discoveryOperation: 'quorvane.discovery',
  tokenPattern: '^[A-Za-z0-9_-]+$',
});

/**
 * Holds for local and remote tokens alike. A descriptor's tokenPattern can narrow it for local
 * ones but not widen it.
 */
const TOKEN = /^[A-Za-z0-9_-]{43,128}$/;

type FileStatus = { readonly nlink: number; readonly uid: number; readonly mode: number };

/**
 * Judges the file by the status that came with its bytes. The first failing rule names the issue,
 * and null means that the file may be used.
 */
export function quorvaneDiscoveryFileIssue(
  { nlink, uid, mode }: FileStatus,
  platform: NodeJS.Platform = process.platform,
  ownUid: number | undefined = process.getuid?.(),
): string | null {
  // A second hard link would make the same file reachable under another name. This is tested on
  // Windows too, unlike owner and mode.
  if (nlink !== 1) return 'discovery_not_single_link';
  if (platform === 'win32') return null;
  if (ownUid !== undefined && uid !== ownUid) return 'discovery_wrong_owner';
  // No bit for group or others may be set. Mode 0o600 leaves 0 and passes, while 0o640 leaves
  // 0o040 and is refused.
  return (mode & 0o077) === 0 ? null : 'discovery_permissions_too_open';
}

export async function readDiscoveryFile(homeDir: string, recipe?: DiscoveryRecipe): Promise<Buffer> {
  const { discoveryFile } = recipe?.adapter.transport ?? PRODUCT_HOST_TRANSPORT;
  const target = path.join(homeDir, discoveryFile);
  const authorize = (candidate: string): string => {
    // The reader may ask about a path other than the one it was given. Only the exact target is
    // granted.
    if (candidate !== target) throw new Error('Quorvane discovery path changed');
    return candidate;
  };
  const { bytes, stat } = await readAuthorizedFileBounded(target, authorize, DISCOVERY_MAX_BYTES);
  const issue = quorvaneDiscoveryFileIssue(stat);
  if (issue === null) return bytes;
  // The content was read before its status could be judged, so a refused token is wiped before the
  // error leaves.
  bytes.fill(0);
  throw fileError(issue, 'Quorvane discovery file policy refused');
}

/** Null for an announcement that is not one. */
export async function runtimeDiscovery(
  bytes: Uint8Array,
  parser: HostCodec,
  recipe?: DiscoveryRecipe,
): Promise<QuorvaneDiscovery | null> {
  const { discoveryDomain, discoveryOperation, tokenPattern } = recipe?.adapter.transport ?? PRODUCT_HOST_TRANSPORT;
  const { portFrom, portTo } = recipe?.contract.discovery ?? { portFrom: PORT_FROM, portTo: PORT_TO };
  // Covers the whole file, so a change to any byte of the announcement gives another revision.
  const sourceRevision = createHash('sha256').update(discoveryDomain).update(bytes).digest('base64url');
  recipe?.assertCurrent();
  const reply = await parser.run({ operation: discoveryOperation, bytes, deadlineMs: HOST_CODEC_DEADLINE_MS });
  if (!reply.ok) return null;
  const { facts, bytes: token } = reply;
  let isGood = false;
  try {
    recipe?.assertCurrent();
    const { port, tokenBytes } = facts;
    const isPort = typeof port === 'number' && Number.isInteger(port) && port >= portFrom && port <= portTo;
    // The facts must be exactly port and tokenBytes, and tokenBytes has to match the length of the
    // bytes that came back. An extra fact or a shortened token makes the announcement malformed.
    if (!isPort || Object.keys(facts).length !== 2 || tokenBytes !== token.length) return null;
    const text = new TextDecoder('utf-8', { fatal: true }).decode(token);
    // Both patterns must match: the fixed one bounds length and alphabet, the descriptor's adds
    // its own rule.
    if (!TOKEN.test(text) || !new RegExp(tokenPattern, 'u').test(text)) return null;
    isGood = true;
    return Object.freeze({ port, token, sourceRevision });
  } finally {
    // On each way out that does not hand the token over, a throw included, it is wiped here. After
    // success the caller owns it.
    if (!isGood) token.fill(0);
  }
}

/** Never throws. */
export async function inspectQuorvaneDiscovery(
  homeDir: string,
  parser: HostCodec,
  recipe?: DiscoveryRecipe,
): Promise<DiscoveryState> {
  let bytes: Buffer | undefined;
  try {
    bytes = await readDiscoveryFile(homeDir, recipe);
    const discovery = await runtimeDiscovery(bytes, parser, recipe);
    // Only the revision is reported, so the token ends here.
    discovery?.token.fill(0);
    return discovery ? { state: 'ready', sourceRevision: discovery.sourceRevision } : { state: 'malformed' };
  } catch (error) {
    // A missing file means that nothing was announced. Other failures, such as a refused file
    // policy or a retired package, are 'unavailable'.
    return { state: errorCode(error) === 'ENOENT' ? 'not-running' : 'unavailable' };
  } finally {
    bytes?.fill(0);
  }
}

export type ReadProductRemoteCredential = (
  pluginId: string,
  key: string,
  scopeId: string,
  origin: string,
) => Uint8Array | null;

export type DiscoverRemote = () => Promise<RemoteQuorvaneDiscovery | null>;

/** Nothing while the person has set no remote service. What it answers reads settings and token anew each time. */
export function remoteQuorvaneDiscovery(
  recipe: Pick<CapturedProductHostContract, 'adapter' | 'binding' | 'assertCurrent'>,
  readConfig: ReadPluginConfig,
  readCredential: ReadProductRemoteCredential,
): DiscoverRemote | undefined {
  const remote = recipe.adapter.remote as ProductHostRemotePolicy | undefined;
  const { pluginId } = recipe.binding.provider;
  // Asks the settings on each call, because the person may leave remote mode after the function
  // below was handed out.
  const isRemote = (): boolean => remote !== undefined && readConfig(pluginId)[remote.modeSetting] === 'remote';
  if (!remote || !isRemote()) return undefined;
  return async () => {
    recipe.assertCurrent();
    // Null here means that remote mode was switched off since, or further down that no usable
    // token exists. Undefined above means that there is no remote way at all.
    if (!isRemote()) return null;
    const origin = productHostRemoteOrigin(readConfig(pluginId)[remote.endpointSetting]);
    // The lookup is given the current origin, so the token is asked for the address it will be
    // sent to.
    const token = readCredential(pluginId, remote.credentialKey, remote.originScopeId, origin);
    if (!token) return null;
    let isGood = false;
    try {
      recipe.assertCurrent();
      if (!TOKEN.test(new TextDecoder('utf-8', { fatal: true }).decode(token))) return null;
      // Origin and token both enter the digest, so changing either one gives a new revision.
      const sourceRevision = createHash('sha256')
        .update('vorn.quorvane.remote.v1\0')
        .update(origin)
        .update(token)
        .digest('base64url');
      isGood = true;
      return Object.freeze({ origin, token, sourceRevision });
    } finally {
      if (!isGood) token.fill(0);
    }
  };
}
