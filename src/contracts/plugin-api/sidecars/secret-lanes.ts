/** A sidecar call that carries secrets, as the window hands it to the host. */
import { isPluginOpaqueRef } from '../contracts/refs.ts';
import { bindingMapOf, isPluginSidecarSecretBindingWire } from '../secrets/binding-wires.ts';
import {
  matching,
  nonEmpty,
  optional,
  recordOf,
  shape,
  type AnyTest,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import { isSidecarNetworkEndpointBindings } from './network-endpoints.ts';
import { isSidecarRequest as isAnySidecarRequest, type SidecarRequest } from './requests.ts';

const MAX_PACKAGE_ROOTS_BESIDE_SECRETS = 4;

function packageRootLaneOf<Lease extends AnyTest>(lease: Lease) {
  return nonEmpty(recordOf(matching(/^[A-Za-z_$][\w$]{0,63}$/), shape({ lease }), MAX_PACKAGE_ROOTS_BESIDE_SECRETS));
}

/** Secrets go into a body, so there must be one. */
export function isSidecarRequest(value: unknown): value is SidecarRequest & { method: 'POST'; body: string } {
  return isAnySidecarRequest(value) && value.method === 'POST' && value.body !== undefined;
}

export const isPluginSidecarSecretLanesWire = shape({
  /** Empty when only an endpoint is bound. */
  secrets: bindingMapOf(isPluginSidecarSecretBindingWire),
  packageRoots: optional(packageRootLaneOf(isPluginOpaqueRef)),
  networkEndpoints: optional(isSidecarNetworkEndpointBindings),
});
export type PluginSidecarSecretLanesWire = Tested<typeof isPluginSidecarSecretLanesWire>;
