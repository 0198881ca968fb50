import { PLUGIN_SERVICE_CALL_TOTAL_MS } from '../../contracts/service-names.ts';
import { bound } from '../argument-bindings/binding.ts';
import { validateHostserviceCall, validateSecretsDraftHostService } from '../argument-bindings/host.ts';
import { isIdentifier } from '../argument-primitives/primitives.ts';
import { isServiceCallArgs, isServiceProvideArgs } from '../argument-primitives/services.ts';
import { argumentList } from '../argument-primitives/shapes.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { DEFAULT_BROKER_DEADLINE_MS, method } from './row.ts';

/** Some operations of a host service ask the person. */
const hostService = { capability: 'host-service', deadlineMs: DIALOG_DEADLINE_MS } as const;

export const services = {
  /** These two reach only what the manifest's "services" block declares. */
  'services.call': method({
    args: isServiceCallArgs,
    refs: ['ServiceHandleRef'],
    detachable: true,
    deadlineMs: PLUGIN_SERVICE_CALL_TOTAL_MS + DEFAULT_BROKER_DEADLINE_MS,
  }),
  'services.provide': method({ args: isServiceProvideArgs }),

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
