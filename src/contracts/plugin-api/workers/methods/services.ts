import { isPluginServiceHandleRef } from '../../contracts/refs.ts';
import {
  isPluginServiceName,
  isPluginServiceVersion,
  PLUGIN_SERVICE_CALL_TOTAL_MS,
} from '../../contracts/service-names.ts';
import { bound } from '../argument-bindings/binding.ts';
import { validateHostserviceCall, validateSecretsDraftHostService } from '../argument-bindings/host.ts';
import { isIdentifier } from '../argument-primitives/primitives.ts';
import {
  isPluginServiceRequirementKey,
  isServiceCallArgs,
  isServiceProvideArgs,
} from '../argument-primitives/services.ts';
import { argumentList, optional } from '../argument-primitives/shapes.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { DEFAULT_BROKER_DEADLINE_MS, method } from './row.ts';

/** Some operations of a host service ask the person. */
const hostService = { capability: 'host-service', deadlineMs: DIALOG_DEADLINE_MS } as const;

/** The provider may have to start first. */
const startsProvider = { deadlineMs: PLUGIN_SERVICE_CALL_TOTAL_MS + DEFAULT_BROKER_DEADLINE_MS } as const;

export const services = {
  // All of these reach only what the manifest's "services" block declares.
  'services.call': method({
    args: isServiceCallArgs,
    refs: ['ServiceHandleRef'],
    detachable: true,
    ...startsProvider,
  }),
  /** Whether the service can be used, and the revisions of the choice. */
  'services.status': method({
    args: argumentList(isPluginServiceRequirementKey, optional(isPluginServiceVersion)),
    detachable: true,
  }),
  /** Starts the provider, and answers whether the service can then be used. */
  'services.pull': method({ args: argumentList(isPluginServiceRequirementKey), detachable: true, ...startsProvider }),
  'services.closeHandle': method({
    args: argumentList(isPluginServiceHandleRef),
    refs: ['ServiceHandleRef'],
    detachable: true,
  }),
  'services.provide': method({ args: isServiceProvideArgs }),
  /** Without a version, every one of that name. */
  'services.revoke': method({ args: argumentList(isPluginServiceName, optional(isPluginServiceVersion)) }),

  'hostservice.call': method({
    ...hostService,
    args: bound('hostservice.call', validateHostserviceCall),
    detachable: true,
  }),
  'secrets.draftHostService': method({
    ...hostService,
    args: bound('secrets.draftHostService', validateSecretsDraftHostService),
    also: ['secrets'],
    refs: ['SecretDraftRef'],
  }),

  /** The id that the child scope is to have. The one to close is the call's own invocation. */
  'scope.detach.open': method({ args: argumentList(isIdentifier) }),
  'scope.detach.close': method({ args: argumentList(), detachable: true }),
};
