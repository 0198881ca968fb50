/*
 * Serves package and runtime installs, the machine's tools, diagnostics and problem reads, mostly
 * by building a facade for each call. The facades get the window's abilities as callbacks, so
 * dialogs, the browser and terminals pass through the same broker ports and action slots as other
 * calls. Package leases are adopted into the ref registry when they are made and released from it
 * when closed.
 */
import type { ToolRelinkResult } from '#contracts/shared/channels/plugins/relinks.ts';
import { refusing } from '../../../api/facades/contract.ts';
import { createDiagFacade } from '../../../api/facades/diagnostics.ts';
import {
  createManagedRuntimesFacade,
  createPackagesFacade,
  createToolsFacade,
  type InstallOptions,
} from '../../../api/facades/installs.ts';
import { adoptHostRef } from '../../bridges/adopted-refs.ts';
import { readWorkerProblems } from '../../bridges/problems-reader.ts';
import { askThroughHost, portOf, spendActionSlot, type BrokerCall, type BrokerHandlers } from '../contract.ts';
import { frameOf, runWorkerHostDialog } from './views/dialogs.ts';

function progressTo(
  tell: (requestId: string, progress: unknown) => void,
  requestId: string | undefined,
): InstallOptions {
  // Without a request id there is nobody to address progress to, so no listener is passed at all.
  return requestId === undefined ? {} : { onProgress: (progress) => tell(requestId, progress) };
}

function managedRuntimes({ api, principal }: BrokerCall) {
  const refuse = refusing('A managed runtime serves product-trusted packages only');
  return createManagedRuntimesFacade(api, principal, true, refuse);
}

/**
 * The lease comes back as the host made it. Tying it to the ref registry, and closing it there, is
 * left to the handler that calls this.
 */
function ensurePackage({ api, principal, host }: BrokerCall, packageId: string, requestId: string | undefined) {
  const refuse = refusing('Package installation serves product-trusted packages only');
  return createPackagesFacade(api, principal, true, refuse).ensure(
    packageId,
    progressTo(host.onPackageProgress, requestId),
  );
}

function toolsOf(call: BrokerCall) {
  const { api, host, invocation } = call;
  return createToolsFacade(api, {
    async confirm(title, options) {
      // The frame is spread last, so the plugin's name and the abort signal can't be replaced by
      // the given options.
      const run = () => host.internals.confirm(title, { ...options, ...frameOf(call) });
      // A dismissed dialog can answer null, and the comparison turns that into a plain no.
      return (await runWorkerHostDialog(call, { schema: { type: 'boolean' }, run })) === true;
    },
    openDocumentation(address) {
      // The browser opens in the dialog's place, and costs the same.
      spendActionSlot(host, 'dialog', invocation);
      portOf(call, 'openAddress')(address);
    },
    runInTerminal: (command) => portOf(call, 'openTerminal')({ run: command }).release(),
  });
}

function relinkValue<Value>(result: ToolRelinkResult<Value>): Value {
  // The host reports failure as a value. It becomes a thrown error here, with the code alone as
  // its message, so the handlers return the bare value.
  if (!result.ok) throw new Error(result.code);
  return result.value;
}

const diagnosticsOf = ({ api, manifest, principal }: BrokerCall) => createDiagFacade(api, manifest.id, principal);

/** Installs, the machine's tools, the plugin's diagnostics and the window's problems. */
export const tools: BrokerHandlers = {
  'packages.ensure': (call, [packageId, requestId]) =>
    adoptHostRef(
      call.host.refs,
      'PackageLeaseRef',
      call.effect?.signal,
      () => ensurePackage(call, packageId, requestId),
      (lease) => call.api.pkgClose(lease, call.principal),
    ),
  async 'packages.close'({ api, host, principal }, [lease]) {
    // The window's record goes once the host has closed the lease; a failed close keeps it.
    await api.pkgClose(lease, principal);
    host.refs.release('PackageLeaseRef', lease);
  },
  'managedRuntimes.inspectOpenCode': (call) => managedRuntimes(call).inspectOpenCode(),
  'managedRuntimes.ensureOpenCode': (call, [requestId]) =>
    managedRuntimes(call).ensureOpenCode(progressTo(call.host.onRuntimeProgress, requestId)),
  'tools.status': (call, args) => toolsOf(call).status(...args),
  'tools.offerInstall': (call, [id]) => toolsOf(call).offerInstall(id),
  async 'tools.relink'(call, [tool]) {
    // This check precedes the picker, so an invocation that may not wait for a person shows
    // nothing.
    call.host.scopes.assertInteractionWait(call.invocation);
    return relinkValue(await askThroughHost(call, 'picker', () => call.api.pluginToolRelink(call.principal, tool)));
  },
  'tools.relinkStatus': async ({ api, principal }, [tool]) =>
    relinkValue(await api.pluginToolRelinkStatus(principal, tool)),
  'tools.unlink': async ({ api, principal }, [tool]) => relinkValue(await api.pluginToolUnlink(principal, tool)),
  'diag.emit': (call, [event]) => diagnosticsOf(call).emit(event),
  'diag.snapshot': (call) => diagnosticsOf(call).snapshot(),
  'problems.all': ({ host, invocation, effect }) => readWorkerProblems(host, invocation, effect?.signal),
  'problems.for': ({ host, invocation, effect }, [path]) => readWorkerProblems(host, invocation, effect?.signal, path),
};
