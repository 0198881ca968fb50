/** The remote mode of the product's companion service: which settings choose it, and which endpoints it accepts. */
import { isString } from '../workers/argument-primitives/primitives.ts';
import { oneOf, shape, textLike, type Tested } from '../workers/argument-primitives/shapes.ts';

const MAX_ENDPOINT_LENGTH = 4096;

const isName = textLike(/^[A-Za-z][A-Za-z0-9-]*$/, 64);
const isRemotePolicy = shape({
  modeSetting: isName,
  endpointSetting: isName,
  credentialKey: isName,
  originScopeId: isName,
  protocol: oneOf('https'),
  auth: oneOf('principal-bearer'),
});
export type ProductHostRemotePolicy = Tested<typeof isRemotePolicy>;

export function assertProductHostRemotePolicy(row: unknown): asserts row is ProductHostRemotePolicy {
  if (!isRemotePolicy(row)) throw new TypeError('product_host_contract_invalid');
}

/** The origin that a setting names. It must name nothing else: a credential is bound to the answer. */
export function productHostRemoteOrigin(value: unknown): string {
  const url = isString(value, MAX_ENDPOINT_LENGTH) && URL.canParse(value) ? new URL(value) : null;
  if (url?.protocol !== 'https:' || url.pathname !== '/' || url.username || url.password || url.search || url.hash) {
    throw new TypeError('remote_endpoint_invalid');
  }
  return url.origin;
}
